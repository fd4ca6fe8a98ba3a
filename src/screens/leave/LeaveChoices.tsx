/*
 * Draws the two choices of the leave form: a radio group of leave types and a pair of tiles for
 * the first and last day. Neither keeps the selection itself. What is chosen comes in through
 * props and presses go out through callbacks, so a tile looks different only after the owner
 * passes a new value. A date tile does not edit its day; it reports which end was pressed, and the
 * owner opens the picker.
 */
import { StyleSheet, View } from 'react-native';
import { Icon, type IconName } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { useIsNarrow } from '@/hooks/useIsNarrow';
import { useTranslation } from '@/i18n';
import { LEAVE_TYPES, type LeaveType } from '@/services/submissions';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { parseLeaveDate } from '@/utils/leaveDisplay';
import { formatWorkerDate } from '@/utils/workerDate';
import { LEAVE_LABELS, PERIOD_END_LABELS, type PeriodEnd } from './leaveRules';

/**
 * The Record type makes the compiler ask for an icon when a leave type is added.
 */
const ICONS: Readonly<Record<LeaveType, IconName>> = {
  CO: 'sunny-outline',
  CM: 'medical-outline',
  CFP: 'calendar-outline',
  CIC: 'people-outline',
};

/**
 * Formatting in UTC keeps the phone's own time zone from moving the date to the day before or
 * after.
 */
const SHOWN_DAY = { day: 'numeric', month: 'short', year: 'numeric', timeZone: 'UTC' } as const;
/**
 * The spread has to come first, so that the long month replaces the short one. This form is for
 * the spoken label, where there is room for the weekday.
 */
const SPOKEN_DAY = { ...SHOWN_DAY, weekday: 'long', month: 'long' } as const;

interface LeaveTypesProps {
  chosen: LeaveType | undefined;
  isDisabled: boolean;
  onChoose: (type: LeaveType) => void;
}

export function LeaveTypes({ chosen, isDisabled, onChoose }: LeaveTypesProps) {
  const isNarrow = useIsNarrow(48);
  // A basis of 40% puts two tiles on a row, since a third would need 120%, and flexGrow then fills
  // what is left. On a narrow screen 100% gives each tile its own row. The chosen tile swaps its
  // icon for a checkmark, so the choice does not rest on colour alone.
  return (
    <View accessibilityRole="radiogroup" style={[styles.types, isDisabled && styles.disabled]}>
      {LEAVE_TYPES.map((code) => (
        <Pressable
          key={code}
          accessibilityRole="radio"
          aria-checked={code === chosen}
          disabled={isDisabled}
          onPress={() => onChoose(code)}
          style={({ pressed }) => [
            styles.tile,
            styles.line,
            { flexGrow: 1, flexBasis: isNarrow ? '100%' : '40%' },
            code === chosen && styles.chosen,
            pressed && layout.pressed,
          ]}
        >
          <Icon
            name={code === chosen ? 'checkmark-circle' : ICONS[code]}
            size={22}
            color={code === chosen ? GN_ACCENTS.lime : INK_SURFACES.textMuted}
          />
          <CopyText style={[styles.value, layout.grow]}>{LEAVE_LABELS[code]}</CopyText>
        </Pressable>
      ))}
    </View>
  );
}

interface PeriodTilesProps {
  period: Record<PeriodEnd, string> | null;
  isDisabled: boolean;
  onPress: (end: PeriodEnd) => void;
}

export function PeriodTiles({ period, isDisabled, onPress }: PeriodTilesProps) {
  const isNarrow = useIsNarrow(48);
  // A plain function, not a component, so a new render does not remount the tiles. With no period
  // yet, the day is passed as an empty string.
  const tile = (end: PeriodEnd) => (
    <View style={isNarrow ? styles.stretched : layout.grow}>
      <DateTile end={end} day={period?.[end] ?? ''} isDisabled={isDisabled} onPress={() => onPress(end)} />
    </View>
  );
  return (
    <View style={[styles.period, { flexDirection: isNarrow ? 'column' : 'row' }, isDisabled && styles.disabled]}>
      {tile('startDate')}
      <Icon name={isNarrow ? 'arrow-down' : 'arrow-forward'} size={16} color={INK_SURFACES.textMuted} />
      {tile('endDate')}
    </View>
  );
}

function DateTile(props: { end: PeriodEnd; day: string; isDisabled: boolean; onPress: () => void }) {
  const { t } = useTranslation();
  const label = t(PERIOD_END_LABELS[props.end]);
  const noon = parseLeaveDate(props.day);
  // The visible and the spoken text share this fallback, so both ask for a date when the day
  // cannot be parsed.
  const dayAs = (fields: Intl.DateTimeFormatOptions) =>
    noon === null ? t('workerScreens.chooseDate') : formatWorkerDate(noon, fields);
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={`${label}: ${dayAs(SPOKEN_DAY)}`}
      disabled={props.isDisabled}
      onPress={props.onPress}
      style={({ pressed }) => [styles.tile, pressed && layout.pressed]}
    >
      <FontScaleText style={type.small}>{label}</FontScaleText>
      <View style={styles.line}>
        <Icon name="calendar-outline" size={16} color={GN_ACCENTS.steel} />
        <FontScaleText style={[styles.value, layout.grow]}>{dayAs(SHOWN_DAY)}</FontScaleText>
      </View>
    </Pressable>
  );
}

/**
 * Order in the style arrays matters: in the type tiles line follows tile, so its gap of 8 replaces
 * 4, and chosen comes later still, so its border colour wins. The stretched style is needed in the
 * column layout, where the centred period would otherwise shrink the tiles to their content.
 */
const styles = StyleSheet.create({
  types: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  period: { alignItems: 'center', gap: 4 },
  stretched: { alignSelf: 'stretch' },
  tile: {
    gap: 4,
    minHeight: 64,
    padding: 12,
    borderRadius: 18,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surface,
  },
  line: { flexDirection: 'row', alignItems: 'center', gap: 8 },
  value: { ...type.strong, fontSize: 14.5, lineHeight: 20 },
  chosen: { borderColor: GN_ACCENTS.lime },
  disabled: { opacity: 0.5 },
});
