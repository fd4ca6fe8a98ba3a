import { Fragment } from 'react';
import { StyleSheet, View } from 'react-native';
import { DateBlock, dateBlock } from '@/components/hours/DateBlock';
import { look } from '@/components/hours/look';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { copy, useMobileCopy } from '@/i18n';
import { describeLeave, formatKnownHours } from '@/services/hours/entryWording';
import type { WorkerCalendarDay } from '@/services/hours/workerCalendar';
import { TONES } from '@/theme/ink';
import { formatRomaniaDay } from '@/utils/workerDate';
import { approvalLabel, currentLabel, isCounting, isDayOff, shownHours, transportLabel } from './calendarRules';
import { useIsStacked } from './hoursPieces';

export function describeCalendarDay(day: WorkerCalendarDay, todayKey: string, onPhone = ''): string {
  const kind = copy(isCounting(day, todayKey) ? 'Înregistrat pe telefon' : approvalLabel(day));
  const work = [kind, formatKnownHours(shownHours(day, todayKey)), onPhone, copy(transportLabel(day))];
  const leave = day.leaveType && describeLeave(day.leaveType);
  return [formatRomaniaDay(day.dayKey), leave, ...(isDayOff(day) ? [] : work)].filter(Boolean).join('. ');
}

interface ListProps {
  todayKey: string;
  onChoose(dayKey: string): void;
}

export function DayList({ days, ...list }: ListProps & { days: WorkerCalendarDay[] }) {
  return (
    <>
      <CopyText accessibilityRole="header" style={[type.strong, look.section]}>
        Zilele tale
      </CopyText>
      <View style={[look.card, look.list]}>
        {days.map((day, place) => (
          <Fragment key={day.dayKey}>
            {place > 0 && <View style={look.rule} />}
            <DayRow {...list} day={day} />
          </Fragment>
        ))}
      </View>
    </>
  );
}

function DayRow({ day, todayKey, onChoose }: ListProps & { day: WorkerCalendarDay }) {
  useMobileCopy();
  const isStacked = useIsStacked();
  const isToday = day.dayKey === todayKey;
  const isCounted = isCounting(day, todayKey);
  const showsPhone = !isCounted && day.localEntries.length > 0;
  const onPhone = showsPhone ? copy('Pe telefon: {{hours}}', { hours: formatKnownHours(day.localHours) }) : '';
  const isOff = isDayOff(day);
  const label = isCounted ? currentLabel(day, todayKey) : approvalLabel(day);
  const needsAttention = day.pendingCount > 0 || day.serverMissingCount > 0;
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={describeCalendarDay(day, todayKey, onPhone)}
      onPress={() => onChoose(day.dayKey)}
      style={({ pressed }) => [isStacked ? styles.stacked : layout.row, look.listRow, pressed && layout.pressed]}
    >
      <DateBlock {...dateBlock(day.dayKey)} isToday={isToday} />
      <View style={!isStacked && layout.grow}>
        {day.leaveType && <FontScaleText style={look.label}>{describeLeave(day.leaveType)}</FontScaleText>}
        {!isOff && (
          <>
            <CopyText style={look.label}>{label}</CopyText>
            <CopyText style={[look.note, needsAttention && { color: TONES.amber.base }]}>
              {transportLabel(day)}
            </CopyText>
          </>
        )}
      </View>
      {!isOff && (
        <View style={!isStacked && styles.figures}>
          <FontScaleText style={type.strong}>{formatKnownHours(shownHours(day, todayKey))}</FontScaleText>
          {showsPhone && <FontScaleText style={look.note}>{onPhone}</FontScaleText>}
        </View>
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  stacked: { alignItems: 'flex-start', gap: 4 },
  figures: { alignItems: 'flex-end' },
});
