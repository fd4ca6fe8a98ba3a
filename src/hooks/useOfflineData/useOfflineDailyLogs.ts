import { useIsFocused } from 'expo-router';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import {
  type LegacyJournalRecoveryNotice,
  mergeWorkerDailyLogs,
  type NewDailyLog,
  QueuedDailyLogs,
  readLegacyJournalRecoveryNotice,
  type WorkerDailyLog,
} from '@/services/fieldWork/workerDailyLogs';
import { isRead, type ReadState, readStateOf } from '@/services/foundation/readState';
import { isCompleteOwner } from '@/store/authStore';
import { onFieldStoreChange } from '../fieldWork/useFieldStoreRead';
import { useOwnedRead } from '../hours/useOwnedRead';
import { useLivePages } from '../useLivePages';
import { usePhoneIsOnline } from '../usePhoneIsOnline';
import { useHasToken, useSessionOwner } from '../useSessionOwner';

export interface OfflineDailyLogsView {
  dailyLogs: WorkerDailyLog[];
  legacyRecovery: LegacyJournalRecoveryNotice;
  refreshLegacyRecovery(): void;
  /** "ready" and "empty" are said of the whole journal: entries of this phone are listed before the server's are read. */
  state: ReadState;
  isOnline: boolean;
  localReadFailed: boolean;
  hasMore: boolean;
  isLoadingMore: boolean;
  loadMore(): void;
  /** Answers the operation id. */
  createDailyLog(entry: NewDailyLog): Promise<string>;
  refresh(): Promise<void>;
}

const PAGE = 20;

/** The worker's own journal of one site, with the entries that still wait on this phone. */
export function useOfflineDailyLogs({ projectId = null }: { projectId?: string | null } = {}): OfflineDailyLogsView {
  const owner = useSessionOwner();
  const { companyId, workerId } = owner;
  const isSignedIn = useHasToken() && isCompleteOwner(owner);
  const isOnline = usePhoneIsOnline();
  const isFocused = useIsFocused();
  const [queue] = useState(() => new QueuedDailyLogs());
  const { actions, isLoading: isReading, hasReadFailed } = useStore(queue.store);

  const question = projectId ? { projectId } : null;
  const served = useLivePages<WorkerDailyLog>('dailyLogs:listWorkerContributionsForSession', question, PAGE);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another worker has another queue
  useEffect(() => queue.show(), [queue, owner]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another worker has another queue
  useEffect(() => {
    if (!isFocused || !isSignedIn) return;
    void queue.reload();
    return onFieldStoreChange(queue.reload);
  }, [queue, isFocused, isSignedIn, owner]);

  const dailyLogs = useMemo(
    () => mergeWorkerDailyLogs({ remote: served.rows, local: actions, companyId, workerId, projectId }),
    [served.rows, actions, companyId, workerId, projectId],
  );
  const isServerRead = isRead(served.state);
  const phone = { answer: isReading || hasReadFailed ? undefined : dailyLogs, error: hasReadFailed || undefined };
  return {
    dailyLogs,
    ...useLegacyNotice(isSignedIn),
    state: isServerRead ? readStateOf(phone) : served.state,
    isOnline,
    localReadFailed: hasReadFailed,
    hasMore: served.hasMore,
    isLoadingMore: served.isLoadingMore,
    loadMore: served.loadMore,
    createDailyLog: queue.create,
    refresh() {
      // Rows that were read stay while the phone hands over what waits.
      if (!isServerRead) served.retry();
      return queue.refresh();
    },
  };
}

function useLegacyNotice(isSignedIn: boolean) {
  const [round, setRound] = useState(0);
  const notice = useOwnedRead(isSignedIn ? String(round) : null, readLegacyJournalRecoveryNotice);
  const legacyRecovery: LegacyJournalRecoveryNotice = notice ?? { kind: isSignedIn ? 'checking' : 'none' };
  return { legacyRecovery, refreshLegacyRecovery: useCallback(() => setRound((last) => last + 1), []) };
}
