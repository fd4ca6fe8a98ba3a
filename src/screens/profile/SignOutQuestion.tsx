/*
 * Asks before a sign-out and, where a visit is still open, offers to end the shift first. `finish`
 * checks out, reads the waiting attendance again and starts sending it. Once the step is `ended`
 * and nothing is unsent, the effect signs out without another tap. The dialog's own confirmation
 * goes straight to `onConfirm` and waits for none of this.
 */
import { useEffect, useState } from 'react';
import { Button } from '@/components/Button';
import { ConfirmDialog } from '@/components/ConfirmDialog';
import { useLatest } from '@/hooks/useLatest';
import { useTimeTracking } from '@/hooks/useTimeTracking';
import { useMobileCopy } from '@/i18n';
import { readSignedInWorker } from '@/store/signedIn';
import { formatWorkerTime } from '@/utils/workerDate';
import { explainRefusal } from '../pontaj/rules/refusals';
import { explainPendingManualResult, tellFailure } from '../pontaj/state/alerts';
import { SendWaitingButton } from '../session/SendWaitingButton';
import { useWaitingAttendance } from '../session/useWaitingAttendance';

interface SignOutQuestionProps {
  onClose: () => void;
  onConfirm: () => void;
}

/** Whoever signs out at work is still at work. He may never sign in again, so his departure reaches the office first. */
export function SignOutQuestion({ onClose, onConfirm }: SignOutQuestionProps) {
  const { copy } = useMobileCopy();
  const [worker] = useState(readSignedInWorker);
  const waiting = useWaitingAttendance(worker);
  const { checkOut } = useTimeTracking();
  const [step, setStep] = useState<'asked' | 'ending' | 'ended'>('asked');
  // The effect calls `.current`, so it gets the newest callbacks without having them among its
  // dependencies.
  const signOut = useLatest(() => {
    onClose();
    onConfirm();
  });
  // A departure may need several passes until it has arrived.
  const hasArrived = step === 'ended' && waiting.isUnsent === false;
  // `hasArrived` compares with `false` exactly: an `isUnsent` that is null or undefined signs
  // nobody out.
  useEffect(() => {
    if (hasArrived) signOut.current();
  }, [hasArrived, signOut]);

  const finish = async () => {
    setStep('ending');
    const result = await checkOut();
    // An explained pending result is neither a success nor a failure here: no error is told, and
    // the step goes back to `asked`.
    const isKnown = !explainPendingManualResult(result);
    if (isKnown && !result.success) tellFailure('Eroare', explainRefusal(result, 'Nu s-a putut înregistra ieșirea'));
    if (!isKnown || !result.success) return setStep('asked');
    // The reading comes before `ended`. Otherwise an `isUnsent` of false from before the departure
    // could satisfy `hasArrived` and sign him out too early.
    await waiting.read();
    setStep('ended');
    await waiting.send();
  };

  const { visit } = waiting;
  const running =
    visit &&
    step !== 'ended' &&
    copy(
      'Ești încă pontat la {{site}}, din {{time}}. „Am terminat” încheie tura, o trimite la firmă și te scoate din cont. Altfel tura merge mai departe.',
      { site: visit.projectName, time: formatWorkerTime(visit.since) },
    );
  const unsent =
    !running &&
    (step === 'ended' || waiting.isUnsent) &&
    copy(
      'Plecarea e salvată pe telefon, dar firma nu a primit-o încă. Dacă nu te mai întorci la firmă, așteaptă să ai internet și să se trimită.',
    );
  const kept = copy('Pontajele nesincronizate rămân salvate pe telefon și se trimit la următoarea conectare.');
  return (
    <ConfirmDialog
      visible
      destructive
      title={copy('Ieși din cont?')}
      message={[running, unsent, kept].filter(Boolean).join('\n\n')}
      confirmLabel={copy('Ies din cont')}
      onClose={onClose}
      onConfirm={onConfirm}
    >
      {step === 'ending' || running ? (
        <Button isDisabled={step === 'ending'} label={copy('Am terminat')} onPress={finish} />
      ) : (
        <SendWaitingButton {...waiting} />
      )}
    </ConfirmDialog>
  );
}
