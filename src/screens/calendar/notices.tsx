/*
 * Draws the notices of the calendar page: entries that still wait on the phone, the outcome of a
 * resend, gaps in the server's list and gaps in the phone's own. The rules in calendarRules decide
 * on the first and third; the components here only lay them out, and render nothing when there is
 * nothing to tell. A tap hands the action name back to the caller, except in PhoneNotice, which
 * calls the history's own functions.
 */
import type { ReactNode } from 'react';
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { look } from '@/components/hours/look';
import { Icon, type IconName } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { TextLink } from '@/components/TextLink';
import { CopyText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, TONES, withOpacity } from '@/theme/ink';
import { type CalendarAction, type NoticeButton, type PendingNotice, serverNotice } from './calendarRules';
import type { CalendarMonthView } from './useCalendarMonth';

interface NoticeProps {
  icon: IconName;
  /** A source text for the lookup. */
  title: string;
  isUrgent?: boolean;
  children: ReactNode;
}

/**
 * The shared card. It is a polite live region, so a screen reader tells of a change without
 * cutting off what it is saying. isUrgent changes the colours only.
 */
function Notice({ icon, title, isUrgent = false, children }: NoticeProps) {
  return (
    <View aria-live="polite" style={[look.card, styles.notice, isUrgent && styles.urgent]}>
      <Icon name={icon} size={22} color={TONES[isUrgent ? 'amber' : 'neutral'].base} />
      <View style={[layout.grow, styles.lines]}>
        <CopyText style={type.strong}>{title}</CopyText>
        {children}
      </View>
    </View>
  );
}

/**
 * The label is translated here because TextLink gets finished text, while the rules hand out
 * source texts.
 */
function ActionLink({ label, action, isDisabled, onAct }: NoticeButton & { onAct(action: CalendarAction): void }) {
  const { copy } = useMobileCopy();
  return <TextLink isDisabled={isDisabled} label={copy(label)} onPress={() => onAct(action)} />;
}

/** What has not reached the server, of a month or of a day. */
export function PendingPanel({ notice, onAct }: { notice: PendingNotice | null; onAct(action: CalendarAction): void }) {
  if (!notice) return null;
  return (
    <Notice isUrgent icon={notice.icon} title={notice.title}>
      {notice.lines.map((line) => (
        <CopyText key={line} style={type.small}>
          {line}
        </CopyText>
      ))}
      <ActionLink {...notice.button} onAct={onAct} />
    </Notice>
  );
}

export function ResendMessage({ resendMessage }: CalendarMonthView) {
  if (!resendMessage) return null;
  return (
    <CopyText aria-live="polite" style={type.small}>
      {resendMessage}
    </CopyText>
  );
}

/**
 * A notice without a button means the answer is on its way, so a spinner takes the link's place.
 * The icon follows the connection and not the kind of notice.
 */
export function ServerNotice({ feed, connection, act }: CalendarMonthView) {
  const notice = serverNotice(feed, connection);
  if (!notice) return null;
  return (
    <Notice icon={connection.isOffline ? 'cloud-offline-outline' : 'cloud-outline'} title={notice.title}>
      {notice.button ? (
        <ActionLink {...notice.button} onAct={act} />
      ) : (
        <ActivityIndicator color={GN_ACCENTS.lime} style={styles.busy} />
      )}
    </Notice>
  );
}

export function PhoneNotice({ history }: CalendarMonthView) {
  const { copy } = useMobileCopy();
  // Loading hides the notice only when the history is available. An unavailable one is shown even
  // while loading, with its link disabled.
  if (history.coverage === 'complete' || (history.available && history.state === 'loading')) return null;
  const isUnreadable = history.state === 'error' || !history.available;
  // A cursor means there is a next page to load; without one, the link reads the history again
  // from the start. This is independent of the title, so an unreadable history with a cursor still
  // offers to load more.
  const hasMore = history.nextCursor !== null;
  return (
    <Notice
      icon="phone-portrait-outline"
      title={isUnreadable ? 'Orele de pe telefon nu pot fi citite.' : 'Ore locale · listă incompletă'}
    >
      <TextLink
        isDisabled={history.isLoading || !history.available}
        label={copy(hasMore ? 'Mai multe înregistrări locale' : 'Recitește orele de pe telefon')}
        onPress={hasMore ? history.loadMore : history.refresh}
      />
    </Notice>
  );
}

const styles = StyleSheet.create({
  notice: { flexDirection: 'row', padding: 14, paddingBottom: 2, borderRadius: 20 },
  urgent: { backgroundColor: TONES.amber.tint, borderColor: withOpacity(TONES.amber.base, 0.35) },
  lines: { gap: 2 },
  busy: { height: 48, alignSelf: 'flex-start' },
});
