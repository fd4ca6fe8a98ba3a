/*
 * Joins the journal rows that the server pages out with the entries still queued on this phone,
 * and hands a screen one list with the actions on it. The session owner decides whether the
 * phone's queue is asked for, and company, worker and site go into the merge. A new entry is
 * recorded first and the queue is read again after it, so the list need not wait for the server's
 * rows to change.
 */
import { useIsFocused } from 'expo-router';
import { useMemo } from 'react';
import {
  type LegacyJournalRecoveryNotice,
  listQueuedDailyLogs,
  mergeWorkerDailyLogs,
  type NewDailyLog,
  readLegacyJournalRecoveryNotice,
  recordDailyLog,
  type WorkerDailyLog,
} from '@/services/fieldWork/workerDailyLogs';
import { isRead, type ReadState, readStateOf } from '@/services/foundation/readState';
import { handleMobileAgentRelease1Wake } from '@/services/mobileAgent/bridge';
import { isCompleteOwner } from '@/store/authStore';
import { useFieldStoreRead } from '../fieldWork/useFieldStoreRead';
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
  const legacy = useRead(isSignedIn ? 'signed in' : null, readLegacyJournalRecoveryNotice);
  // The key holds the whole owner, so it changes with company or worker. It is null unless there
  // is both a token and a complete owner.
  const queued = useFieldStoreRead(isSignedIn ? JSON.stringify(owner) : null, listQueuedDailyLogs, !useIsFocused());

  const question = projectId ? { projectId } : null;
  const served = useLivePages<WorkerDailyLog>('dailyLogs:listWorkerContributionsForSession', question, PAGE);
  const dailyLogs = useMemo(
    () => mergeWorkerDailyLogs({ remote: served.rows, local: queued.answer ?? [], companyId, workerId, projectId }),
    [served.rows, queued.answer, companyId, workerId, projectId],
  );
  const isServerRead = isRead(served.state);
  const hasReadFailed = queued.error !== undefined;
  // A failed read counts as no answer, even if an older one is still held. Once the queue has been
  // read, the merged list stands for it: with an empty queue and three server rows the state is
  // judged on three rows, not on none.
  const phone = { answer: hasReadFailed ? undefined : queued.answer && dailyLogs, error: queued.error };
  return {
    dailyLogs,
    legacyRecovery: legacy.answer ?? { kind: isSignedIn ? 'checking' : 'none' },
    refreshLegacyRecovery() {
      // Set before the read starts, so that the former notice is not shown while it runs.
      legacy.amend(() => ({ kind: 'checking' }));
      return legacy.refresh();
    },
    state: isServerRead ? readStateOf(phone) : served.state,
    isOnline,
    localReadFailed: hasReadFailed,
    hasMore: served.hasMore,
    isLoadingMore: served.isLoadingMore,
    loadMore: served.loadMore,
    async createDailyLog(entry) {
      const operationId = await recordDailyLog(entry);
      await queued.refresh();
      return operationId;
    },
    async refresh() {
      // Rows that were read stay while the phone hands over what waits.
      if (!isServerRead) served.retry();
      // The wake is awaited before the queue is read, so that the list shows what is still waiting
      // afterwards.
      await handleMobileAgentRelease1Wake();
      await queued.refresh();
    },
  };
}
