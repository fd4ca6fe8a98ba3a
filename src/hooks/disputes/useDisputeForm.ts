/*
 * Runs the form in which a worker disputes a recorded day, from the choice of a type to the
 * receipt. What he enters is held by `useEnteredForm` under a subject made of the day and time
 * entry, or of the refused dispute. `submit` checks the fields, may ask once about missing hours,
 * and hands the dispute to the queue, which keeps it before anything is sent. After each wait the
 * session is checked again, so that nothing is shown to whoever has signed in since.
 */
import { useMemo, useRef, useState } from 'react';
import { feedback, hapticService } from '@/services/feedback';
import { type AlertRequest, alertService } from '@/services/feedback/alertService';
import { askToGiveUp } from '@/services/feedback/askToGiveUp';
import {
  type DisputeSubmission,
  type DisputeType,
  type PendingSubmission,
  pendingSubmissionsService,
  sendAtOnce,
} from '@/services/submissions';
import {
  areHoursLeftOut,
  buildDispute,
  type DisputedEntry,
  type DisputeFields,
  type DisputeProblem,
  dayChoices,
  emptyDisputeFields,
  hasEnteredSomething,
  isDurationInvalid,
  isSameDay,
  readTypedDay,
  recordedHoursOf,
  recordedSiteOf,
} from '@/services/submissions/disputeForm';
import { noonOfDay } from '@/utils/calendarMonth';
import { isRecord, trimmedOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { useEnteredForm } from '../useEntered';
import { useOfficeToday } from '../useTicking';
import { useWorkerPrivateSessionCurrent } from '../useWorkerSession';

/** What the screen that opens the form knows of the disputed day. */
export interface DisputeOpening {
  projectId?: string | null;
  projectName?: string | null;
  timeEntryId?: string | null;
  weekEntries?: readonly DisputedEntry[];
  initialDate?: number | string | null;
  /** The day that a form begins with which was opened for none. */
  presentDay?: number;
  initialMessage?: string | null;
  /** Sent anew in place of this one, whose content is in the form. */
  refused?: PendingSubmission<'dispute'> | null;
  /** The dispute is kept on the phone, sent or not. */
  onSuccess?: () => void;
  onClose: () => void;
}

/**
 * A problem without an entry here opens no dialog; a wrong day is marked at its field instead.
 */
const ALERTS: Partial<Record<DisputeProblem, AlertRequest>> = {
  project: {
    title: 'Alege locația',
    message: 'Te rugăm să alegi locația corectă înainte de a trimite contestația.',
  },
  message: {
    title: 'Descriere prea scurtă',
    message: 'Te rugăm să descrii problema în cel puțin 10 caractere pentru a putea înțelege situația.',
  },
};

const HOURS_QUESTION: AlertRequest = {
  title: 'Cât ai lucrat în total?',
  message: 'Pontajul nu are ora plecării. Doar tu știi câte ore ai lucrat în acea zi.',
  buttons: ['Scriu orele', 'Trimite așa'],
  destructive: true,
};

/**
 * `new Date(null)` would be the first day of 1970, so a missing time becomes NaN first and ends as
 * null. A time of 0 stays 0.
 */
function instantOrNull(time: DisputeOpening['initialDate']): number | null {
  const instant = new Date(time ?? Number.NaN).getTime();
  return Number.isNaN(instant) ? null : instant;
}

export type DisputeFormState = ReturnType<typeof useDisputeForm>;

/** Lives for one opening under one session, and takes one dispute at most. */
export function useDisputeForm(owner: { companyId: string; workerId: string }, opening: DisputeOpening) {
  const { weekEntries = [], initialMessage, onClose } = opening;
  const refused = opening.refused?.payload;
  const openedFor = instantOrNull(refused?.date ?? opening.initialDate);
  // The dialog may stand open overnight.
  const today = useOfficeToday();
  const presentDay = opening.presentDay ?? noonOfDay(today);
  const isCurrent = useWorkerPrivateSessionCurrent();
  const initial = useMemo(
    () => emptyDisputeFields(openedFor ?? presentDay, initialMessage ?? ''),
    [openedFor, presentDay, initialMessage],
  );
  // Begun for no certain day, it is found again on any.
  const day = openedFor === null ? '' : toRomaniaDateKey(openedFor);
  // A refused dispute has its own id as subject. Otherwise two time entries of the same day keep
  // separate drafts.
  const subject = opening.refused?.id ?? [day, opening.timeEntryId ?? ''].join(' ');
  const entered = useEnteredForm('dispute', subject, initial, hasEnteredSomething);
  /** The receipt names the day and the type that were queued. */
  const [queued, setQueued] = useState<DisputeFields | null>(null);
  const fields = queued ?? entered.value;
  const [chosenStep, setStep] = useState<'type' | 'details' | 'success' | null>(null);
  // Without a type there is no other step. With one, a draft that was found again opens at its
  // details, until a step has been chosen.
  const step = fields.type ? (chosenStep ?? (hasEnteredSomething(fields) ? 'details' : 'type')) : 'type';
  const [hasDayError, setDayError] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [outcome, setOutcome] = useState<'sent' | 'kept' | 'refused'>('kept');
  // A ref and not state: a second press before the next render must already see it.
  const isTaken = useRef(false);
  /** Who does not remember must not invent them. */
  const isAskedForHours = useRef(false);

  const days = useMemo(() => dayChoices(today, initial.day), [today, initial]);
  // What the opener knows is of the day for which it was opened.
  const isOpenedDay = isSameDay(fields.day, initial.day);
  // For the opened day the refused dispute's values win over the opener's. For another day only
  // the week's entries can tell the site.
  const known = isOpenedDay ? { ...opening, ...refused } : recordedSiteOf(weekEntries, fields.day);
  const recordedHours = (isOpenedDay ? refused?.recordedHours : null) ?? recordedHoursOf(weekEntries, fields.day);

  // Once a dispute is on its way, its fields must stay as they were when it was built.
  function change(patch: Partial<DisputeFields>): void {
    if (isTaken.current) return;
    // He may take the last word out to write another.
    setStep(step);
    entered.edit(patch);
  }

  function choose(patch: Partial<DisputeFields>): void {
    void hapticService.light();
    change(patch);
  }

  async function queueAndSend(dispute: DisputeSubmission): Promise<void> {
    const queueing = pendingSubmissionsService.enqueue(
      'dispute',
      dispute,
      owner,
      undefined,
      undefined,
      opening.refused?.id,
    );
    // When queueing fails the form is freed, with its draft untouched, so that he can try again.
    // The result is then undefined and the next line stops.
    const item = await queueing.catch((error: unknown) => {
      if (!isCurrent()) return;
      isTaken.current = false;
      setBusy(false);
      const reason = isRecord(error) ? trimmedOrNull(error.message) : null;
      void alertService.show({
        title: 'Contestația nu a fost salvată',
        message: reason ?? 'Verifică spațiul telefonului și încearcă din nou.',
      });
    });
    if (!item) return;
    // Set before the draft is cleared, as `fields` would otherwise fall back to the emptied form.
    setQueued(fields);
    entered.clear();
    // The queue holds the dispute by now, so the draft is cleared also for a session that has
    // ended; only the sending and the receipt are left out.
    if (!isCurrent()) return;
    const isSent = await sendAtOnce(item);
    if (!isCurrent()) return;
    setBusy(false);
    const isRefused = pendingSubmissionsService.wasRefused(item);
    setOutcome(isSent ? 'sent' : isRefused ? 'refused' : 'kept');
    setStep('success');
    feedback(isSent ? 'send' : isRefused ? 'error' : 'success');
    opening.onSuccess?.();
  }

  async function submit(): Promise<void> {
    if (isTaken.current || !isCurrent()) return;
    const timeEntryId = known && 'timeEntryId' in known ? known.timeEntryId : null;
    const about = { projectId: known?.projectId ?? undefined, timeEntryId: timeEntryId ?? undefined };
    // Answers either the finished dispute or, as a string, the problem that stands in its way.
    const dispute = buildDispute(fields, { ...about, recordedHours }, weekEntries);
    setDayError(dispute === 'day');
    if (typeof dispute === 'string') {
      const alert = ALERTS[dispute];
      if (!alert) return;
      void hapticService.error();
      void alertService.show(alert);
      return;
    }
    // Taken before the question is asked, so that neither a second press nor an edit gets in while
    // it is open.
    isTaken.current = true;
    if (!isAskedForHours.current && areHoursLeftOut(dispute, weekEntries, today)) {
      // Noted before the answer: who goes back and still leaves the hours out is not asked again
      // at the next press.
      isAskedForHours.current = true;
      const answer = await alertService.show(HOURS_QUESTION);
      if (!isCurrent()) return;
      // Counted from 0, 1 is the button 'Trimite așa'. With any other answer the form is free
      // again for the hours to be written.
      isTaken.current = answer === 1;
      if (!isTaken.current) return;
    }
    setBusy(true);
    void hapticService.medium();
    await queueAndSend(dispute);
  }

  function close(): void {
    entered.clear();
    onClose();
  }

  return {
    fields,
    step,
    days,
    recordedHours,
    siteName: known?.projectName,
    hasDayError,
    isDurationInvalid: isDurationInvalid(fields),
    isBusy,
    outcome,
    change,
    submit,
    chooseDay(day: number) {
      choose({ day, typedDay: '' });
      setDayError(false);
    },
    // While the typed text is no readable day yet, the day chosen last stays.
    typeDay(typedDay: string) {
      change({ typedDay, day: readTypedDay(typedDay, officeTime.now()) ?? fields.day });
      setDayError(false);
    },
    chooseType(type: DisputeType) {
      choose({ type });
      // Has to follow `choose`, which sets the present step again through `change`.
      setStep('details');
    },
    chooseProject: (claimedProjectId: string) => choose({ claimedProjectId }),
    backToType() {
      void hapticService.light();
      setStep('type');
    },
    // Ignored while a dispute is being queued or sent. Entered content is given up only after a
    // question, but on the receipt nothing is left to lose.
    dismiss(): void {
      if (isBusy) return;
      const isUnsent = step !== 'success' && hasEnteredSomething(fields);
      if (isUnsent) return void askToGiveUp(isCurrent, close);
      entered.untap();
      onClose();
    },
  };
}
