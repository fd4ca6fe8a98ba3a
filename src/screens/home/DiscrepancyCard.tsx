/*
 * Warns the worker about days whose recorded hours look incomplete and lets him complain about the
 * first of them or put it off. The suspects come from the recorded visits, less the days already
 * put off; the card shows how many remain but names and acts on one. Putting that day off lets the
 * next one take its place, and with none left the card renders nothing.
 */
import { memo } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { look } from '@/components/hours/look';
import { Icon } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import type { AttendanceHistoryRow } from '@/database/offlineV2';
import { useUnsnoozedSuspects } from '@/hooks/hours/useDayDiscrepancies';
import { useMobileCopy } from '@/i18n';
import type { SuspectDay } from '@/services/hours/suspectDays';
import { GN_ACCENTS, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { formatRomaniaDay } from '@/utils/workerDate';

interface DiscrepancyCardProps {
  /** What the phone has recorded; null while that is not known. */
  visits: readonly AttendanceHistoryRow[] | null;
  /** Once he has complained, the day is put off. */
  onVerify(suspect: SuspectDay, putOff: () => void): void;
  style?: StyleProp<ViewStyle>;
}

/** The newest day on which the phone saw more work than it and the server have recorded. */
export const DiscrepancyCard = memo(({ visits, onVerify, style }: DiscrepancyCardProps) => {
  const { copy } = useMobileCopy();
  const { suspects, snooze } = useUnsnoozedSuspects(visits);
  // An empty list leaves this undefined, and the card then takes up no room at all.
  const [subject] = suspects;
  if (!subject) return null;
  // The same function serves the close button and the caller of onVerify. Tapping the card does
  // not put the day off by itself; the caller does so once the complaint is made.
  const putOff = () => snooze(subject.dayKey);
  const count = suspects.length;
  // The count covers all the waiting days while the date beside it is that of the first one: with
  // three suspects the title says 3 and the date is the first day's.
  const title = count === 1 ? copy('Zi incompletă') : copy('{{count}} zile incomplete', { count });
  const date = formatRomaniaDay(subject.dayKey);
  // The close button is a sibling of the card and not its child, so a tap on it does not also
  // start a complaint. The key makes React build the view anew when another day moves up.
  return (
    <View key={subject.dayKey} style={style}>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={`${title}: ${date}. ${copy('Apasă pentru a reclama orele')}`}
        onPress={() => onVerify(subject, putOff)}
        style={({ pressed }) => [look.card, layout.row, styles.card, pressed && layout.pressed]}
      >
        <View style={styles.badge}>
          <FontScaleText allowFontScaling={false} style={[look.figure, { color: GN_ACCENTS.ink }]}>
            {count}
          </FontScaleText>
        </View>
        <View style={layout.grow}>
          <FontScaleText style={[type.strong, { color: TONES.amber.base }]}>{title}</FontScaleText>
          <FontScaleText style={[type.small, { color: INK_SURFACES.text }]}>
            {`${date} · ${copy('reclamă orele')}`}
          </FontScaleText>
        </View>
        <View style={styles.arrow}>
          <Icon name="arrow-forward" size={20} color={TONES.amber.base} />
        </View>
      </Pressable>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={copy('Nu acum')}
        onPress={putOff}
        style={({ pressed }) => [styles.close, pressed && layout.pressed]}
      >
        <Icon name="close" size={18} color={INK_SURFACES.textMuted} />
      </Pressable>
    </View>
  );
});

/**
 * The close button lies over the top right corner, with a touch area of 48 by 44 around an icon of
 * 18. The arrow is pushed to the bottom of the row to stay clear of it.
 */
const styles = StyleSheet.create({
  card: {
    minHeight: 88,
    padding: 14,
    backgroundColor: TONES.amber.tint,
    borderColor: withOpacity(TONES.amber.base, 0.35),
  },
  badge: {
    width: 42,
    height: 42,
    borderRadius: 14,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: TONES.amber.base,
  },
  arrow: { alignSelf: 'flex-end' },
  close: {
    position: 'absolute',
    top: 0,
    right: 0,
    width: 48,
    height: 44,
    alignItems: 'center',
    justifyContent: 'center',
  },
});
