import { useCallback, useEffect, useState } from 'react';
import type { FieldEvidenceEnvelope } from '@/database/mobileAgentV1';
import { useLatest } from '@/hooks/useLatest';
import { useNewestTurn } from '@/hooks/useNewestTurn';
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
import { fitsTarget, selectDocumentTarget } from '../documentRules';
import { CHANGED_DOCUMENT, pendingListError } from '../failureWording';

interface State {
  intents: readonly WorkerDocumentSignIntent[];
  selectedId?: string;
  isLoading: boolean;
  loadError?: string;
  /** As the last load found the phone. */
  isOffline: boolean;
  evidence: FieldEvidenceEnvelope | null;
  /** Saved on the phone, and neither accepted nor refused. */
  waiting: SavedDocumentConfirmation | null;
  lastConfirmed?: WorkerDocumentSignIntent;
}

const START: State = { intents: [], isLoading: true, isOffline: false, evidence: null, waiting: null };

const waitingOf = (saved: SavedDocumentConfirmation | null) => (saved?.receipt ? null : saved);

async function listKeptOnPhone(): Promise<WorkerDocumentSignIntent[]> {
  const kept = await getOfflineWorkerDocumentSignIntent();
  return kept ? [kept] : [];
}

export type PendingDocuments = ReturnType<typeof usePendingDocuments>;

/** The documents that wait for a signature, or the one signature that waits for the server. */
export function usePendingDocuments(signIntentId: string | undefined, submissionId: string | undefined) {
  const { isCurrent: isShown } = useWorkerSession();
  const [state, setState] = useState(START);
  const beginLoad = useNewestTurn();
  const change = useCallback((changes: Partial<State>) => setState((held) => ({ ...held, ...changes })), []);

  const loadTarget = useCallback(async () => {
    if (!isShown()) return;
    const isNewest = beginLoad();
    const isCurrent = () => isShown() && isNewest();
    const show = (changes: Partial<State>) => isCurrent() && change(changes);
    show({ isLoading: true, loadError: undefined });
    try {
      const saved = await getSavedWorkerDocumentConfirmation();
      const accepted = saved?.receipt && 'signedAt' in saved.receipt ? saved.payload.intent : undefined;
      show({ waiting: waitingOf(saved), ...(accepted && { lastConfirmed: accepted }) });
      if (waitingOf(saved) || !isCurrent()) return;
      const isOffline = !(await phoneIsOnline());
      if (!isCurrent()) return;
      show({ isOffline });
      const intents = await (isOffline
        ? listKeptOnPhone()
        : listMobileAgentRelease1WorkerDocumentSignIntents({ contentProtocolVersion: 1 }));
      if (!isCurrent()) return;
      const target = { signIntentId, submissionId };
      const isFound = selectDocumentTarget(intents, target) ?? (accepted && fitsTarget(accepted, target));
      // The phone keeps one document: of any other it can't say that it is withdrawn.
      if (isOffline && !isFound) throw new Error('document_list_offline');
      setState((held) => {
        const chosen = selectDocumentTarget(intents, { selectedId: held.selectedId, ...target });
        return { ...held, intents, selectedId: chosen?.signIntentId };
      });
      void getMobileAgentRelease1VerifiedEvidence().then((evidence) => show({ evidence }));
    } catch (error) {
      const saved = await getSavedWorkerDocumentConfirmation().catch(() => null);
      show({ waiting: waitingOf(saved), intents: [], loadError: pendingListError(error) });
    } finally {
      show({ isLoading: false });
    }
  }, [isShown, beginLoad, change, signIntentId, submissionId]);

  useEffect(() => void loadTarget(), [loadTarget]);
  // A notice may name another document while a signature is on its way.
  const latestLoad = useLatest(loadTarget);

  const { lastConfirmed, selectedId, isLoading, ...shown } = state;
  const { intents, loadError } = shown;
  return {
    ...shown,
    state: readStateOf({ answer: isLoading || loadError ? undefined : intents, error: loadError }),
    selected: state.intents.find((intent) => intent.signIntentId === selectedId),
    confirmed: lastConfirmed && fitsTarget(lastConfirmed, { signIntentId, submissionId }) ? lastConfirmed : undefined,
    hasTarget: Boolean(signIntentId || submissionId),
    load: () => latestLoad.current(),
    select: (id: string) => change({ selectedId: id }),
    noteSaved(saved: SavedDocumentConfirmation | null): void {
      // While a signature waits the list is not read: once that is refused, an empty one says nothing.
      const isUnread = saved?.receipt?.status === 'rejected' && state.intents.length === 0;
      change({ waiting: waitingOf(saved), ...(isUnread && { loadError: CHANGED_DOCUMENT }) });
    },
    noteAccepted: (intent: WorkerDocumentSignIntent) => change({ lastConfirmed: intent, waiting: null }),
  };
}
