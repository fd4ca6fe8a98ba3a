/*
 * Draws one day in the list of hours, either from a time entry or from payroll alone. Both
 * exported rows only prepare the texts, the badge and the spoken label, and hand them to one
 * private row that does the drawing and takes the press. The spoken label is built apart from the
 * visible text, so a change to one has to be made in the other as well.
 */
import { StyleSheet, View } from 'react-native';
import { DateBlock, dateBlock } from '@/components/hours/DateBlock';
import { look } from '@/components/hours/look';
import { StatusBadge } from '@/components/hours/StatusBadge';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { describeLeave, describeRecentEntry } from '@/services/hours/entryWording';
import { minutesAsHours } from '@/services/hours/monthLedger';
import type { DisplayTimeEntry } from '@/services/hours/timeEntryDisplay';
import type { PayrollDay } from '@/services/workerSession/mobileSessionBootstrap';
import { TONES, type ToneName, withOpacity } from '@/theme/ink';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { entryBadge } from './hoursRows';

interface RowProps {
  dateKey: string;
  todayKey: string;
  onPress(): void;
}

export function EntryRow({ entry, dateKey, todayKey, onPress }: RowProps & { entry: DisplayTimeEntry }) {
  const { copy } = useMobileCopy();
  const date = dateBlock(dateKey, todayKey);
  const { isOpen, isStaleOpen, timeLabel, hoursLabel } = describeRecentEntry(entry);
  const found = entryBadge(entry, isOpen, isStaleOpen);
  // An entry may have no badge, and then null is passed on. Otherwise only the label is translated
  // and the tone stays as found.
  const badge = found && { ...found, label: copy(found.label) };
  const title = entry.projectName || copy('Proiect');
  // The badge's text is undefined when there is no badge; the drawing row leaves such gaps out.
  const spoken = [title, timeLabel, hoursLabel, badge?.label, copy('Apasă pentru detalii')];
  return (
    <Row {...{ date, title, badge, spoken, onPress }} detail={timeLabel} hours={hoursLabel} isLit={date.isToday} />
  );
}

export function PayrollDayRow({ payrollDay, dateKey, todayKey, onPress }: RowProps & { payrollDay: PayrollDay }) {
  const { copy } = useMobileCopy();
  const { leaveType, workedMinutes } = payrollDay;
  const date = dateBlock(dateKey, todayKey);
  // A leave day is spoken with this general word, while its visible title describes the type of
  // leave.
  const kind = copy(leaveType ? 'Concediu' : 'Zi lucrată');
  const title = leaveType ? describeLeave(leaveType) : kind;
  // The minutes are turned into hours for the formatter, so 450 reads 7h 30m; a day without a
  // usable number of minutes counts as 0.
  const hours = formatHoursMinutes(minutesAsHours(workedMinutes) ?? 0);
  // The const assertion keeps the tones as literal types, which the badge of the row requires; as
  // plain strings they would not fit.
  const badge = { label: copy(leaveType ? 'concediu' : 'neverificată'), tone: leaveType ? 'blue' : 'amber' } as const;
  // The date is spoken first, as 'LUN 15', since nothing else in this label tells which day it is.
  const spoken = [`${date.wd} ${date.num}`, kind, hours, badge.label, copy('Contestă ziua')];
  // Payroll gives no times of day, so no detail is passed; nor is the row lit, even when its day
  // is today.
  return <Row {...{ date, title, hours, badge, spoken, onPress }} />;
}

interface DrawnRowProps {
  date: ReturnType<typeof dateBlock>;
  title: string;
  detail?: string;
  hours: string;
  badge: { label: string; tone: ToneName } | null;
  /**
   * In the order in which it is read out; undefined and empty parts are allowed.
   */
  spoken: (string | undefined)[];
  isLit?: boolean;
  onPress(): void;
}

function Row({ date, title, detail, hours, badge, spoken, isLit = false, onPress }: DrawnRowProps) {
  // The label replaces the texts inside for a screen reader, so the parts are joined with full
  // stops to be heard as short sentences. Empty parts are removed first, or there would be stops
  // with nothing between them. The pressed style comes last and so wins over the lit one where
  // both set the same property.
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={spoken.filter(Boolean).join('. ')}
      onPress={onPress}
      style={({ pressed }) => [layout.row, look.listRow, isLit && styles.lit, pressed && layout.pressed]}
      testID="hours-row"
    >
      <DateBlock {...date} />
      <View style={[layout.grow, styles.lines]}>
        <View style={layout.row}>
          <FontScaleText numberOfLines={1} style={[look.label, layout.grow]}>
            {title}
          </FontScaleText>
          <FontScaleText style={type.strong}>{hours}</FontScaleText>
        </View>
        <View style={[look.tightRow, styles.lower]}>
          <FontScaleText style={type.small}>{detail}</FontScaleText>
          {badge && <StatusBadge {...badge} />}
        </View>
      </View>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  lit: { backgroundColor: withOpacity(TONES.green.base, 0.1) },
  lines: { gap: 3 },
  lower: { flexWrap: 'wrap', justifyContent: 'space-between' },
});
