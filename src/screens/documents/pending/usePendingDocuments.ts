import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useRead } from '@/hooks/useRead';
import { useStateOf } from '@/hooks/useStateOf';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { readStateOf } from '@/services/foundation/readState';
import {
  getMobileAgentRelease1VerifiedEvidence,
  getOfflineWorkerDocumentSignIntent,
  getSavedWorkerDocumentConfirmation,
  listMobileAgentRelease1WorkerDocumentSignIntents,
  type SavedDocumentConfirmation,
  type WorkerDocumentSignIntent,
} from '@/services/mobileAgent/bridge';
import { type DocumentTarget, fitsTarget, selectDocumentTarget } from '../documentRules';
import { CHANGED_DOCUMENT, pendingListError } from '../failureWording';

interface Pending {
  /** Saved on the phone, and neither accepted nor refused: then no list is read. */
  waiting: SavedDocumentConfirmation | null;
  accepted?: WorkerDocumentSignIntent;
  intents?: readonly WorkerDocumentSignIntent[];
  /** As the read found the phone. */
  isOffline: boolean;
}

const NONE: never[] = [];

const waitingOf = (saved: SavedDocumentConfirmation | null) => (saved?.receipt ? null : saved);

async function readPending(target: DocumentTarget): Promise<Pending> {
  const saved = await getSavedWorkerDocumentConfirmation();
  const waiting = waitingOf(saved);
  if (waiting) return { waiting, isOffline: false };
  const accepted = saved?.receipt && 'signedAt' in saved.receipt ? saved.payload.intent : undefined;
  if (await phoneIsOnline()) {
    const intents = await listMobileAgentRelease1WorkerDocumentSignIntents({ contentProtocolVersion: 1 });
    return { waiting, accepted, intents, isOffline: false };
  }
  const kept = await getOfflineWorkerDocumentSignIntent();
  const intents = kept ? [kept] : [];
  const isFound = selectDocumentTarget(intents, target) ?? (accepted && fitsTarget(accepted, target));
  // The phone keeps one document: of any other it can't say that it is withdrawn.
  if (!isFound) throw new Error('document_list_offline');
  return { waiting, accepted, intents, isOffline: true };
}

export type PendingDocuments = ReturnType<typeof usePendingDocuments>;

/** The documents that wait for a signature, or the one signature that waits for the server. */
export function usePendingDocuments(signIntentId: string | undefined, submissionId: string | undefined) {
  const { key } = useWorkerSession();
  const target = { signIntentId, submissionId };
  const question = JSON.stringify([key, target]);
  const { answer, error, refresh, amend } = useRead(key && question, () => readPending(target));
  const { isBusy, run } = useOneAtATime();
  const [selectedId, select] = useStateOf<string | undefined>(question, undefined);

  const { waiting = null, accepted, isOffline = false } = answer ?? {};
  const listed = error === undefined ? answer?.intents : undefined;
  // While a signature waits the list is not read: once that is refused, nothing can be said of it.
  const isUnread = answer !== undefined && !waiting && !answer.intents;
  const failure = isUnread ? CHANGED_DOCUMENT : undefined;
  const loadError = error === undefined ? failure : pendingListError(error);
  const intents = listed ?? NONE;
  const selected =
    intents.find((intent) => intent.signIntentId === selectedId) ?? selectDocumentTarget(intents, target);
  // What stands in front of him stays there when the list changes, though he has pressed no tab.
  if (selected && selected.signIntentId !== selectedId) select(selected.signIntentId);
  const { answer: evidence = null } = useRead(
    intents.length > 0 ? question : null,
    getMobileAgentRelease1VerifiedEvidence,
    { again: answer },
  );
  return {
    waiting,
    isOffline,
    intents,
    evidence,
    loadError,
    state: readStateOf({ answer: isBusy ? undefined : listed, error: isBusy ? undefined : loadError }),
    selected,
    confirmed: accepted && fitsTarget(accepted, target) ? accepted : undefined,
    hasTarget: Boolean(signIntentId || submissionId),
    load: () => run(refresh),
    select,
    noteSaved: (saved: SavedDocumentConfirmation | null) => amend((held) => ({ ...held, waiting: waitingOf(saved) })),
    noteAccepted: (intent: WorkerDocumentSignIntent) => amend((held) => ({ ...held, waiting: null, accepted: intent })),
  };
}
