import { StyleSheet, View } from 'react-native';
import { DisputeButton } from '@/components/hours/DisputeButton';
import { look } from '@/components/hours/look';
import { Icon } from '@/components/Icon';
import { IconBadge } from '@/components/list/ListRow';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { WorkerSheet } from '@/components/WorkerSheet';
import { useMobileCopy } from '@/i18n';
import {
  describeEntryTransport,
  describeLeave,
  describeRecentEntry,
  IN_REVIEW,
  type WordedEntry,
} from '@/services/hours/entryWording';
import type { WorkerCalendarDay } from '@/services/hours/workerCalendar';
import { GN_ACCENTS, TONES } from '@/theme/ink';
import { areHoursRefused } from '@/utils/officeDecision';
import { formatRomaniaDay } from '@/utils/workerDate';
import { isDayOff, pendingNoticeOfDay } from './calendarRules';
import { HoursHelp, HoursReadout, Readouts } from './hoursPieces';
import { PendingPanel, ResendMessage } from './notices';
import type { CalendarMonthView } from './useCalendarMonth';

export function DaySheet({ day, ...month }: CalendarMonthView & { day: WorkerCalendarDay }) {
  const { copy } = useMobileCopy();
  const { feed, connection, now } = month;
  const isStale = !feed.complete || connection.isOffline;
  return (
    <WorkerSheet dark scrollable visible onClose={month.close} title={formatRomaniaDay(day.dayKey)}>
      <View style={styles.body}>
        {day.leaveType && <FontScaleText style={type.strong}>{describeLeave(day.leaveType)}</FontScaleText>}
        {!isDayOff(day) && (
          <Readouts>
            <HoursReadout hours={day.localHours} icon="phone-portrait-outline" label={copy('Telefon')} />
            <HoursReadout hours={day.serverHours} icon="cloud-outline" label={copy('Server')} />
            <HoursReadout
              hours={day.approvedHours}
              icon="shield-checkmark-outline"
              label={copy('Aprobate')}
              spokenLabel={copy('Aprobate pentru plată')}
            />
          </Readouts>
        )}
        {isStale && (
          <View aria-live="polite" style={look.tightRow}>
            <Icon name="cloud-offline-outline" size={18} color={TONES.amber.base} />
            <CopyText style={[type.warning, layout.grow]}>Istoric server neactualizat</CopyText>
          </View>
        )}
        {day.payrollReview && (
          <CopyText style={type.warning}>
            {day.approvedHours ? 'Aprobate parțial · mai sunt clarificări' : IN_REVIEW}
          </CopyText>
        )}
        <PendingPanel notice={pendingNoticeOfDay(day, connection)} onAct={month.act} />
        <ResendMessage {...month} />
        {day.localEntries.length + day.serverEntries.length > 0 && (
          <CopyText accessibilityRole="header" style={[type.strong, styles.heading]}>
            Intervalele zilei
          </CopyText>
        )}
        {day.localEntries.map((entry) => (
          <CalendarInterval key={entry.localEntryId} isOfPhone isRefused={entry.isRefused} entry={entry} now={now} />
        ))}
        {day.serverEntries.map((entry) => (
          <CalendarInterval key={entry._id} entry={entry} now={now} />
        ))}
        <HoursHelp />
        {isStale && <CopyText style={type.small}>Contestația necesită istoricul serverului actualizat.</CopyText>}
        <DisputeButton
          isDisabled={isStale || connection.needsSignIn}
          label={copy('Ceva nu e corect? Contestă ziua')}
          onPress={month.dispute}
        />
      </View>
    </WorkerSheet>
  );
}

interface CalendarIntervalProps {
  entry: WordedEntry;
  now: number;
  isOfPhone?: boolean;
  isRefused?: boolean;
}

function CalendarInterval({ entry, now, isOfPhone = false, isRefused = false }: CalendarIntervalProps) {
  const { copy } = useMobileCopy();
  const { timeLabel, hoursLabel } = describeRecentEntry(entry, now);
  const transport = isOfPhone ? describeEntryTransport(entry) : null;
  const isRejected = isRefused || areHoursRefused(entry);
  const source = copy(isOfPhone ? 'Telefon' : 'Server') + (isRejected ? ` · ${copy('Respins')}` : '');
  const spoken = [source, timeLabel, hoursLabel, transport && copy(transport.label)].filter(Boolean).join('. ');
  return (
    <View accessible accessibilityLabel={spoken} role="group" style={layout.row}>
      <IconBadge ion={isOfPhone ? 'phone-portrait-outline' : 'cloud-outline'} tone="ink" />
      <View style={layout.grow}>
        <FontScaleText style={look.note}>{source}</FontScaleText>
        <FontScaleText style={look.label}>{timeLabel}</FontScaleText>
      </View>
      <FontScaleText style={type.strong}>{hoursLabel}</FontScaleText>
      {isRejected && <Icon name="close-circle-outline" size={20} color={TONES.neutral.base} />}
      {!isRejected && transport?.confirmed === false && (
        <Icon name="cloud-upload-outline" size={20} color={TONES.amber.base} />
      )}
      {!isRejected && transport?.confirmed !== false && (
        <Icon name="checkmark-done" size={20} color={GN_ACCENTS.lime} />
      )}
    </View>
  );
}

const styles = StyleSheet.create({ body: { gap: 12 }, heading: { marginTop: 8 } });
