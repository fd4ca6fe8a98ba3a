/*
 * Offers two number fields, for hours and litres, and a choice of task. The values belong to the
 * caller: an edit goes out through onEdit as a change of one field, to be merged into the usage
 * that comes back in.
 */
import { View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { Choices } from '../fieldWork/pieces';
import { layout } from '../pageStyles';
import { TextField } from '../TextField';

interface Usage {
  /**
   * Both amounts stay text as typed, so a half-written number such as "2," survives; nothing is
   * parsed here.
   */
  hours: string;
  litres: string;
  taskId: string | null;
}

interface UsageFieldsProps {
  usage: Usage;
  onEdit(change: Partial<Usage>): void;
  tasks: readonly { id: string; title: string }[];
  isDisabled?: boolean;
  /** Begins at the hours. */
  autoFocus?: boolean;
}

/** A machine's hours and fuel, and the task that they went into. */
export function UsageFields({ usage, onEdit, tasks, isDisabled, autoFocus = false }: UsageFieldsProps) {
  const { copy } = useMobileCopy();
  // A function that returns elements, not a component. A component defined in here would be a new
  // type at each render, and its field would be mounted again and lose the focus while typing.
  const amount = (field: 'hours' | 'litres', label: string, maxLength: number) => (
    <View style={layout.grow}>
      <TextField
        autoFocus={autoFocus && field === 'hours'}
        isDisabled={isDisabled}
        keyboardType="decimal-pad"
        label={label}
        maxLength={maxLength}
        onChangeText={(text) => onEdit({ [field]: text })}
        value={usage[field]}
      />
    </View>
  );
  // The choice also appears without tasks if one is already set. A set task that is not in the
  // list gets an option with a general name, so that the choice stays visible: with "b" set and
  // just "a" listed, the options are none, "b", "a".
  return (
    <>
      <View style={layout.row}>
        {amount('hours', copy('Ore'), 6)}
        {amount('litres', copy('Litri'), 8)}
      </View>
      {(tasks.length > 0 || usage.taskId) && (
        <Choices
          chosen={usage.taskId}
          isDisabled={isDisabled}
          label={copy('Pentru ce lucrare? (opțional)')}
          onChoose={(taskId) => onEdit({ taskId })}
          options={[
            { value: null, text: copy('Nicio lucrare anume') },
            ...(usage.taskId && !tasks.some(({ id }) => id === usage.taskId)
              ? [{ value: usage.taskId, text: copy('Lucrare') }]
              : []),
            ...tasks.map(({ id, title }) => ({ value: id, text: title })),
          ]}
        />
      )}
    </>
  );
}
