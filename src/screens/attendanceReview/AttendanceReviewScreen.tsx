/*
 * Shows the attendance records that are stuck on the phone and lets the worker send again those
 * that allow it. One call of useAttendanceReview feeds both the list and the outcome of the last
 * retry, so the two agree. Outside a kiosk the content sits within a session boundary.
 */
import { StyleSheet } from 'react-native';
import { Button } from '@/components/Button';
import { BusyNotice, CentredNotice } from '@/components/hours/CentredNotice';
import { Page } from '@/components/Page';
import { type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { WorkerHistorySessionBoundary } from '@/components/WorkerHistorySessionBoundary';
import { useIsKioskOpen } from '@/hooks/kiosk/useIsKioskOpen';
import { useMobileCopy } from '@/i18n';
import { countRecords } from '@/services/offlineSync/reviewItems';
import { TONES } from '@/theme/ink';
import { ReviewCard } from './ReviewCard';
import { READ_LIMIT, useAttendanceReview } from './useAttendanceReview';

type Review = ReturnType<typeof useAttendanceReview>;

export function AttendanceReviewScreen() {
  // A kiosk opens the list itself, and nobody can sign in there.
  if (useIsKioskOpen()) return <OwnReview />;
  return (
    <WorkerHistorySessionBoundary title="Pontaje de verificat">
      <OwnReview />
    </WorkerHistorySessionBoundary>
  );
}

/**
 * The outcome stands outside Body because a successful retry may empty the list. Body then returns
 * its empty notice, and the worker must still read what was resent.
 */
function OwnReview() {
  const { copy } = useMobileCopy();
  const review = useAttendanceReview();
  return (
    <Page
      testID="attendance-review-screen"
      title={copy('Pontaje de verificat')}
      subtitle={copy('Verifică înregistrările care au nevoie de atenție înainte de trimitere sau confirmare.')}
    >
      <Body {...review} />
      <RetryOutcome {...review.retry} />
    </Page>
  );
}

/**
 * The order of the checks matters. The hook withholds the items when a read fails, so missing
 * items after loading mean an unreadable list, which must not be presented as an empty one.
 */
function Body({ state, items, retry, canResend, refresh, resend }: Review) {
  const { copy } = useMobileCopy();
  if (state === 'loading') return <BusyNotice text={copy('Se verifică pontajele locale…')} />;
  if (!items) {
    return (
      <CentredNotice
        body={copy('Nu putem confirma starea lor acum. Nu am modificat înregistrările salvate.')}
        icon="warning-outline"
        title={copy('Nu am putut verifica pontajele')}
        tone="amber"
      >
        <Button label={copy('Încearcă din nou')} onPress={refresh} />
      </CentredNotice>
    );
  }
  if (state === 'empty') {
    return (
      <CentredNotice
        body={copy('Nu apar înregistrări blocate în lista disponibilă. Starea trimiterii se vede în Ore.')}
        icon="checkmark-done"
        title={copy('Nu sunt pontaje blocate')}
        tone="green"
      />
    );
  }
  // Counts records, not cards: an arrival and a departure of the same record are two items but one
  // attendance.
  const count = countRecords(items);
  // The read asks for at most READ_LIMIT items, so a full list may have been cut. The notice
  // spells out the number 50 and has to change together with that limit. The button needs only one
  // resendable item, and resend leaves the others alone.
  return (
    <>
      <FontScaleText style={[type.strong, styles.box, styles.amber]}>
        {count === 1
          ? copy('1 pontaj are nevoie de verificare.')
          : copy('{{count}} pontaje au nevoie de verificare.', { count })}
      </FontScaleText>
      {items.length >= READ_LIMIT && (
        <CopyText style={type.small}>
          Sunt afișate primele 50 de pontaje. Pot exista mai multe în coada locală.
        </CopyText>
      )}
      {canResend && (
        <Button
          isDisabled={retry.isRunning}
          label={copy(retry.isRunning ? 'Se reia sincronizarea…' : 'Încearcă sincronizarea din nou')}
          onPress={() => void resend()}
        />
      )}
      {items.map((item) => (
        <ReviewCard key={item.id} item={item} />
      ))}
    </>
  );
}

/** Queued again, which without a network sends nothing. */
const STILL_WAITING = 'Fără internet. Trimiterea reîncepe automat.';

/**
 * Nothing is shown before the first retry or while one runs, since both states have a count of
 * zero and no failure.
 */
function RetryOutcome({ hasFailed, resentCount: count, isOnline }: Review['retry']) {
  const { copy } = useMobileCopy();
  if (!hasFailed && count === 0) return null;
  // Romanian changes the noun, the verb and the pronoun with the number, so one has a text of its
  // own.
  const resent =
    count === 1
      ? copy('Am retrimis 1 pontaj. Dacă rămâne aici, îl rezolvă firma.')
      : copy('Am retrimis {{count}} pontaje. Dacă rămân aici, le rezolvă firma.', { count });
  // Failure comes first, then the network: two requeued and one failed reads as a failure, and
  // three requeued while offline reads as still waiting.
  return (
    <FontScaleText aria-live="polite" style={[type.body, styles.box, hasFailed ? styles.red : styles.green]}>
      {hasFailed ? copy('Sincronizarea nu a putut fi reluată.') : isOnline ? resent : copy(STILL_WAITING)}
    </FontScaleText>
  );
}

const styles = StyleSheet.create({
  box: { padding: 14, borderRadius: 16 },
  amber: { backgroundColor: TONES.amber.tint, color: TONES.amber.base },
  green: { backgroundColor: TONES.green.tint, color: TONES.green.base },
  red: { backgroundColor: TONES.red.tint, color: TONES.red.base },
});
