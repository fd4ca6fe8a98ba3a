/*
 * Draws the field for the hours worked on a task, with a sentence about the day's hours above it
 * when those are known. The presence of `hours` switches the label, keyboard and example together,
 * between a clock-like entry such as 7:30 and a decimal such as 4.5. The text is held by the
 * parent and is neither parsed nor checked here.
 */
import { StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import type { TaskHours } from '@/services/fieldWork/tasks/taskContext';
import { lucrareHoursSentence } from '@/services/fieldWork/tasks/workHours';
import { layout, type } from '../../pageStyles';
import { TextField } from '../../TextField';
import { FontScaleText } from '../../text';
import { fieldLayout } from '../pieces';

interface LucrareHoursFieldProps {
  /** Without the day's hours it is a free field for a decimal number. */
  hours: TaskHours | null;
  /**
   * Used only in the sentence above the field, never in the input.
   */
  projectName: string | null;
  value: string;
  isDisabled: boolean;
  autoFocus?: boolean;
  onChangeText(text: string): void;
}

/**
 * `hours` with null `pontajMinutes` drops the sentence but keeps the clock-like field. The limit
 * of 5 characters just fits an entry such as "12:30".
 */
export function LucrareHoursField({ hours, projectName, ...field }: LucrareHoursFieldProps) {
  const { copy } = useMobileCopy();
  return (
    <View style={fieldLayout.group}>
      {hours && hours.pontajMinutes !== null && (
        <FontScaleText style={type.muted}>{lucrareHoursSentence(hours, projectName)}</FontScaleText>
      )}
      <View style={styles.row}>
        <View style={layout.grow}>
          <TextField
            {...field}
            keyboardType={hours ? 'numbers-and-punctuation' : 'decimal-pad'}
            label={copy(hours ? 'Ore la lucrarea asta' : 'Ore lucrate (opțional)')}
            maxLength={5}
            placeholder={copy(hours ? 'ex: 7:30' : 'ex: 4.5')}
          />
        </View>
        <FontScaleText style={[type.muted, styles.unit]}>{copy('ore')}</FontScaleText>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({ row: { ...layout.row, alignItems: 'flex-end' }, unit: { paddingBottom: 14 } });
