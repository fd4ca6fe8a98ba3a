/*
 * Reads one subject and its actions from the phone and gives its screen the shared means to act: a
 * message, a busy state, a reload and the recording of actions. The hooks for tasks, machines and
 * issues take this result as `detail` and build on it. A subject that is missing on the phone
 * makes the agent wake once, after which it is read again. A recorded action is followed by a
 * reload at once, and by another after a wake.
 */
import { useRef, useState } from 'react';
import type { DetailMessage } from '@/components/fieldWork/pieces';
import type { FieldAction, FieldActionType, FieldSubjectType } from '@/database/mobileAgentV1';
import { AGENT_STATES } from '@/database/mobileAgentV1/states';
import { isOneOf } from '@/database/mobileAgentV1/typeLists';
import { useFieldStoreRead, wakeThen } from '@/hooks/fieldWork/useFieldStoreRead';
import { useStoppedEntries } from '@/hooks/fieldWork/useStoppedEntries';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { useMobileCopy } from '@/i18n';
import { recordEntry } from '@/services/fieldWork/recordEntry';
import { readTaskBase } from '@/services/fieldWork/tasks/taskChanges';
import type { Meant } from '@/services/foundation/drafts/meant';
import { ANSWER_LIMIT_MS } from '@/services/foundation/silence';
import {
  getMobileAgentRelease1FieldSubject,
  getMobileAgentRelease1VerifiedEvidence,
  handleMobileAgentRelease1Wake,
  listMobileAgentRelease1FieldActions,
  retryMobileAgentRelease1FieldAction,
} from '@/services/mobileAgent/bridge';
import { timedId } from '@/services/mobileAgent/ids';
import { describeEntry } from '@/services/refusals';
import { isCompleteOwner, isSameOwner } from '@/store/authStore';
import { dropUndefined } from '@/utils/plainData';
import type { OfficePayload } from '@/utils/time';
import { answerWithin } from '@/utils/timeLimit';

export interface AskedSubject {
  subjectType: FieldSubjectType;
  subjectId: string;
}

interface RecordOptions {
  collectEvidence?: boolean;
  /** Of a form. Without one it is about this moment. */
  meant?: Meant;
  /** Runs while the screen is still busy. */
  onRecorded?(): unknown;
}

const NOT_RECORDED = 'Acțiunea nu a putut fi salvată pe telefon. Verifică spațiul liber și sesiunea.';

export type SubjectDetail = ReturnType<typeof useSubjectDetail>;

/** For one subject of one worker: its screen is made anew for any other. */
export function useSubjectDetail(asked: AskedSubject) {
  const { subjectType, subjectId } = asked;
  const { session } = useWorkerSession();
  const { locale } = useMobileCopy();
  const isAboutThis = ({ subject }: Pick<FieldAction, 'subject'>) =>
    subject.subjectType === subjectType && subject.subjectId === subjectId;
  const readSubject = () => getMobileAgentRelease1FieldSubject(subjectType, subjectId);
  // Holds the promise of the one wake for as long as the screen lives, also after it has settled.
  // Later reads that find nothing wait for the same promise, and a failed or slow wake counts as
  // answered with null.
  const asking = useRef<Promise<unknown>>(null);
  /** A tapped notice may be ahead of what it is about. */
  const askOnce = () =>
    (asking.current ??= answerWithin(handleMobileAgentRelease1Wake(), ANSWER_LIMIT_MS).catch(() => null));
  const read = useFieldStoreRead(JSON.stringify([session, subjectType, subjectId]), async () => {
    const [snapshot, actions] = await Promise.all([
      readSubject().then((known) => known ?? askOnce().then(readSubject)),
      subjectType === 'task' ? [] : listMobileAgentRelease1FieldActions(),
    ]);
    // A snapshot of another owner is treated as a failed read, so that it never reaches the
    // screen.
    if (snapshot && !isSameOwner(snapshot, session)) throw new Error('owner_changed');
    return { snapshot, actions: actions.filter(isAboutThis) };
  });
  const stopped = useStoppedEntries(subjectType === 'task');
  const { snapshot = null, actions = [] } = read.answer ?? {};
  const reloadSubject = read.refresh;
  /** Where it asks for a photo, `photos` are those that he had: with any change of them it is over. */
  const [message, setMessage] = useState<(DetailMessage & { photos?: object }) | null>(null);
  // One busy state for recordings and for whatever a caller passes to `run`, such as the resolving
  // of an issue.
  const { isBusy, run } = useOneAtATime();
  const complain = (text: string) => setMessage({ kind: 'error', text });

  /** Keeps the action on the phone, from where the mobile agent sends it. */
  async function recordSubjectAction(
    actionType: FieldActionType,
    payload: OfficePayload,
    successText: string,
    { collectEvidence, meant, onRecorded }: RecordOptions = {},
  ): Promise<void> {
    // Without a snapshot or a complete owner nothing happens and nothing is told.
    if (!snapshot || !isCompleteOwner(session)) return;
    await run(async () => {
      setMessage(null);
      const isTaskEvent = actionType === 'task_event';
      // Made once for each run and used as the idempotency key too, so a new press that gets this
      // far is a new operation.
      const operationId = timedId(`field_${actionType}`);
      const evidence = collectEvidence ? await getMobileAgentRelease1VerifiedEvidence() : undefined;
      // Three outcomes: a base for a task event, null when reading it failed, and undefined for
      // other actions. Null alone stops the recording, since a task event must not go without
      // knowing its base.
      const base = isTaskEvent ? await readTaskBase(session, subjectId).catch(() => null) : undefined;
      if (base === null) return complain(NOT_RECORDED);
      const entry = {
        expectedOwner: session,
        guardPendingTask: isTaskEvent,
        operationId,
        idempotencyKey: operationId,
        actionType,
        subject: snapshot.subject,
        payload: dropUndefined({ ...payload, taskBaseRevision: base?.taskBaseRevision }),
        evidence,
      };
      const result = await recordEntry(entry, meant).catch(() => null);
      // A thrown error has become null, so it ends here like any status but 'recorded'. onRecorded
      // is not called, and the form keeps its text.
      if (result?.status !== 'recorded') return complain(NOT_RECORDED);
      setMessage({ kind: 'success', text: successText });
      // Both are awaited inside `run`, so the screen stays busy until the form is cleared and the
      // new action has been read. The wake that follows is not waited for, as it may need the
      // network.
      await Promise.all([onRecorded?.(), reloadSubject()]);
      void wakeThen(reloadSubject);
    });
  }

  return {
    ...asked,
    session,
    /** What may have changed since is not offered for the next action. */
    state: read.error === undefined ? read.state : 'error',
    snapshot,
    /** Those of a task are known by its transitions. */
    actions,
    waitingCount: actions.filter(({ state }) => isOneOf(AGENT_STATES.active, state)).length,
    stoppedEntries: stopped.answer
      ?.filter(isAboutThis)
      .map((entry) => describeEntry(entry, snapshot ? [snapshot] : [], locale)),
    message,
    setMessage,
    complain,
    isBusy,
    run,
    reloadSubject,
    recordSubjectAction,
    // Both reads are refreshed after a retry, because the action may leave the stopped entries and
    // change among the subject's actions.
    retryStopped: (operationId: string) =>
      retryMobileAgentRelease1FieldAction(operationId).then(
        () => Promise.all([reloadSubject(), stopped.refresh()]),
        () => complain(NOT_RECORDED),
      ),
  };
}
