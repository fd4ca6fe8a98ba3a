/*
 * Holds the state and actions of the leave screen. It joins the draft, the queue on the phone and
 * two live queries, for the balance and the absences. Submitting and withdrawing follow the same
 * path: the item is stored on the phone first, then sent without waiting for the result. Failures
 * to store or to retry end in tell, which sets the message and brings the notices into view.
 */
import { useRef, useState } from 'react';
import { goBack } from '@/components/goBack';
import { useLeaveDraft } from '@/hooks/leave/useLeaveDraft';
import { usePendingLeaveSubmissions } from '@/hooks/leave/usePendingLeaveSubmissions';
import { useLivePages } from '@/hooks/useLivePages';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useReportedRefusal } from '@/hooks/useReportedRefusal';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { isRead } from '@/services/foundation/readState';
import { drainPendingSubmissions, pendingSubmissionsService, sendAtOnce } from '@/services/submissions';
import { periodOf } from '@/services/submissions/leaveDraftService';
import { isCompleteOwner } from '@/store/authStore';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import type { AbsenceRow, AnnualLeaveBalance, PeriodEnd } from './leaveRules';

const PAGE_SIZE = 20;
/**
 * Also compared by value in the returned message, so the check and the display must share this
 * constant.
 */
const NO_PERIOD = 'Alege prima și ultima zi, în ordine.';

export type LeaveScreenState = ReturnType<typeof useLeaveScreen>;

/** Lives as long as its worker is signed in. `showNotices` brings into view the place where the screen says what has happened. */
export function useLeaveScreen(showNotices: () => void) {
  const { session: worker, isCurrent } = useWorkerSession();
  const { companyId, workerId } = worker;
  const draft = useLeaveDraft(companyId, workerId);
  const queued = usePendingLeaveSubmissions(companyId, workerId);
  // Taken from the date in Romania, not the phone's, so around New Year the balance follows the
  // Romanian calendar.
  const year = Number(toRomaniaDateKey(officeTime.now()).slice(0, 4));
  const balance = useWorkerQuery<AnnualLeaveBalance>('leaveEntitlements:getWorkerSessionAnnualBalance', { year });
  const absences = useLivePages<AbsenceRow>('absences:listForWorkerSessionPage', {}, PAGE_SIZE);
  useReportedRefusal(balance.error, 'ConcediiScreen');
  useReportedRefusal(absences.error?.cause, 'ConcediiScreen');

  const [message, setMessage] = useState<string | null>(null);
  const { isBusy, isRunning, run } = useOneAtATime();
  const [wasSent, setSent] = useState(false);
  const [confirmingId, setConfirmingId] = useState<string | null>(null);
  const [savingIds, setSavingIds] = useState<readonly string[]>([]);
  const [pickedEnd, setPickedEnd] = useState<PeriodEnd | null>(null);
  // A ref, because the callback of a slow send must see the latest request and not the one from
  // its own render.
  const lastRequestId = useRef<string | null>(null);
  const [madeId, setMadeId] = useState<string | null>(null);

  function tell(text: string): void {
    setMessage(text);
    showNotices();
  }

  // The failure is caught before run sees it, so the work it is given does not reject.
  const whileBusy = (work: () => Promise<void>, failure: string) => run(() => work().catch(() => tell(failure)));

  async function submit(): Promise<void> {
    const { value, editor } = draft;
    // Nothing is said here because the button is disabled under the same two conditions.
    if (!value || !isRead(queued.state)) return;
    if (!periodOf(value)) return tell(NO_PERIOD);
    if (!isCurrent()) return tell('Intră din nou în cont pentru a trimite cererea.');
    await whileBusy(async () => {
      setMessage(null);
      setSent(false);
      // Compared with the item's id after sending, so the queued item has to carry the operation
      // id as its own. If A is still being sent when B is submitted, this holds B and the result
      // for A is ignored, so it cannot mark B as sent.
      lastRequestId.current = value.operationId;
      const item = await editor.queueRequest(value.operationId);
      setMadeId(item.id);
      showNotices();
      // Not waited for: meanwhile the worker may make another request.
      void sendAtOnce(item).then((isSent) => lastRequestId.current === item.id && setSent(isSent));
    }, 'Cererea nu a fost salvată. Verifică spațiul telefonului și încearcă din nou.');
  }

  const withdrawalOf = ({ _id }: AbsenceRow) => queued.withdrawals.find(({ payload }) => payload.absenceId === _id);
  // The queue must have been read, or an earlier withdrawal could go unnoticed and be stored
  // twice. The saving ids cover the time before the queue lists a new one.
  const canWithdraw = (row: AbsenceRow) =>
    row.status === 'pending' && isRead(queued.state) && !withdrawalOf(row) && !savingIds.includes(row._id);

  async function withdraw(row: AbsenceRow): Promise<void> {
    setConfirmingId(null);
    // Checked again on confirming, as the request or the session may have changed since the
    // question was opened.
    if (!isCompleteOwner(worker) || !isCurrent() || !canWithdraw(row)) return;
    // The revision the worker saw is stored with the withdrawal; isInConflict later compares it
    // with the row's.
    const { _id: absenceId, revision: expectedRevision, type, startDate, endDate } = row;
    // Withdrawals do not go through run, so two rows can be saving at once. Updating from the
    // previous list keeps the other row's id.
    setSavingIds((ids) => [...ids, absenceId]);
    setMessage(null);
    try {
      const item = await pendingSubmissionsService.enqueue(
        'leave_withdrawal',
        { absenceId, expectedRevision },
        { companyId: worker.companyId, workerId: worker.workerId },
        { type, startDate, endDate },
      );
      void sendAtOnce(item);
    } catch {
      tell('Retragerea nu a fost salvată. Verifică spațiul telefonului și încearcă din nou.');
    }
    // Reached after success and failure alike, because the catch does not rethrow. After a failure
    // the row can offer withdrawal again.
    setSavingIds((ids) => ids.filter((id) => id !== absenceId));
  }

  async function retrySending(): Promise<void> {
    // The error is caught here so that the refresh still runs and the list shows what the queue
    // now holds.
    await drainPendingSubmissions().catch(() => tell('Trimiterea nu s-a încheiat. Cererile rămân salvate pe telefon.'));
    await queued.refresh();
  }

  const hasPeriod = draft.value !== null && periodOf(draft.value) !== null;
  const isUnsaved = draft.value !== null && draft.status !== 'saved';
  // A ref changes at once, so a second press before the next render is stopped as well.
  const isLeaving = useRef(false);
  async function leave(): Promise<void> {
    if (isRunning.current || isLeaving.current) return;
    isLeaving.current = true;
    try {
      // A failed flush jumps to the catch and skips goBack, so the last changes are not left
      // behind.
      if (isUnsaved) await draft.editor.flush();
      // Asked after the wait, since the session may have ended while the draft was being saved.
      if (isCurrent()) goBack();
    } catch {
      // The worker stays, and the form says that it is not saved.
    }
    isLeaving.current = false;
  }

  // The period message is hidden, not cleared, once both days fit. If the period becomes
  // incomplete again before another message replaces it, it shows again.
  return {
    year,
    balance,
    absences,
    // Without an answer a request can be written and stored all the same.
    cannotBeRead: balance.state === 'error' || absences.state === 'error',
    draft,
    queued,
    message: message === NO_PERIOD && hasPeriod ? null : message,
    isBusy,
    wasSent,
    madeId,
    confirmingId,
    savingIds,
    pickedEnd,
    setConfirmingId,
    setPickedEnd,
    withdrawalOf,
    canWithdraw,
    submit,
    withdraw,
    retrySending,
    leave,
    // Goes through whileBusy like submit, so the form is locked while the draft is being deleted.
    discard: () => whileBusy(() => draft.editor.discard(), 'Formularul nu a fost șters. Încearcă din nou.'),
  };
}
