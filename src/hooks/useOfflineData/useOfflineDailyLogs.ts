import { useIsFocused } from 'expo-router';
import { useEffect, useMemo, useState } from 'react';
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
import { useLivePages } from '../useLivePages';
import { usePhoneIsOnline } from '../usePhoneIsOnline';
import { useRead } from '../useRead';
import { useHasToken, useSessionOwner } from '../useSessionOwner';

export interface OfflineDailyLogsView {
  dailyLogs: WorkerDailyLog[];
  legacyRecovery: LegacyJournalRecoveryNotice;
  refreshLegacyRecovery(): unknown;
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
  const legacy = useRead(isSignedIn ? 'signed in' : null, readLegacyJournalRecoveryNotice);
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
    legacyRecovery: legacy.answer ?? { kind: isSignedIn ? 'checking' : 'none' },
    refreshLegacyRecovery: legacy.refresh,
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
