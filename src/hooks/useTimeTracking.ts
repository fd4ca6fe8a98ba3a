import { useCallback, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { cameAtOf } from '@/services/attendanceCore/activeSessionPointer';
import type { SyncTruthState } from '@/services/foundation/reliability/syncTruth';
import { deriveSyncTruth } from '@/services/timeTracking/syncTruth';
import type {
  ActiveSession,
  AuthoritySnapshot,
  CheckInResult,
  CheckOutResult,
  ServerOpenEntry,
} from '@/services/timeTracking/timeTrackingService/types';
import {
  type ManualCheckInOptions,
  TimeTrackingView,
  type TimeTrackingViewState,
} from '@/services/timeTracking/timeTrackingView';
import { formatSeconds, secondsSince } from '@/utils/elapsedTime';
import { phoneTime } from '@/utils/time';
import { useServerDay } from './useServerDay';
import { useSessionOwner } from './useSessionOwner';
import { useTicking } from './useTicking';

export interface TimeTracking
  extends Pick<
    TimeTrackingViewState,
    'todayEntries' | 'weekEntries' | 'isLoading' | 'hasHydratedSession' | 'syncStatus'
  > {
  isCheckedIn: boolean;
  activeSession: ActiveSession | null;
  /** "HH:MM:SS" since the check-in. */
  elapsedTime: string;
  elapsedSeconds: number;
  /** Whether the shown session has reached the server. */
  syncTruth: SyncTruthState;
  authorityState: AuthoritySnapshot;
  checkIn(projectId: string, projectName: string, options?: ManualCheckInOptions): Promise<CheckInResult>;
  checkOut(reason?: string): Promise<CheckOutResult>;
  refreshEntries(): Promise<void>;
  forceSync(): Promise<void>;
  forceReset(): Promise<void>;
}

interface TimeTrackingOptions {
  visible?: boolean;
  /** The visit that the office had open when it last answered: without a network its worker still ends it here. */
  told?: ServerOpenEntry;
  /** Each other value tries again to take over what the office has open. */
  again?: unknown;
}

/** The worker's attendance by his own hand. Asks nothing, and follows nothing, while nobody looks or waits. */
export function useTimeTracking({ visible = true, told, again }: TimeTrackingOptions = {}): TimeTracking {
  const [view] = useState(() => new TimeTrackingView());
  const state = useStore(view.store);
  const { companyId, workerId } = useSessionOwner();
  useEffect(() => (visible ? view.show() : undefined), [view, visible]);
  useEffect(() => () => view.close(), [view]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a screen that comes to the front also wants the newest
  useEffect(() => view.setOwner({ companyId, workerId }), [view, companyId, workerId, visible]);

  const { entries, openEntry = told, presence } = useServerAttendance(visible, workerId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: an entry that was held back is tried again with each answer
  useEffect(() => {
    if (visible && openEntry !== undefined) view.reconcileWithServer(openEntry);
  }, [view, visible, openEntry, entries, state.session === null, again]);

  const { session, authority, syncStatus } = state;
  const activeSession = workerId && session && session.workerId !== workerId ? null : session;
  const elapsedSeconds = useTicking(visible && activeSession !== null, () =>
    activeSession ? secondsSince(cameAtOf(activeSession), phoneTime.now()) : 0,
  );
  const { isOnline = true, isSyncing = false, pendingCount = 0, failedCount = 0, lastError = null } = syncStatus ?? {};
  const [hasLocal, hasServer] = [activeSession !== null, Boolean(presence)];
  const syncTruth = useMemo(
    () =>
      deriveSyncTruth(authority, {
        hasLocalActiveSession: hasLocal,
        hasServerActiveEntry: hasServer,
        syncStatus: { isOnline, isSyncing, pendingCount, failedCount, lastError },
      }),
    [hasLocal, hasServer, isOnline, isSyncing, pendingCount, failedCount, lastError, authority],
  );

  const checkIn = useCallback<TimeTracking['checkIn']>(
    (projectId, projectName, options) => view.checkIn(projectId, projectName, options, openEntry),
    [view, openEntry],
  );
  const checkOut = useCallback<TimeTracking['checkOut']>(
    (reason) => view.checkOut(reason, activeSession),
    [view, activeSession],
  );
  return {
    isCheckedIn: hasLocal,
    activeSession,
    elapsedTime: formatSeconds(elapsedSeconds),
    elapsedSeconds,
    todayEntries: state.todayEntries,
    weekEntries: state.weekEntries,
    isLoading: state.isLoading,
    hasHydratedSession: state.hasHydratedSession,
    syncStatus,
    syncTruth,
    authorityState: authority,
    checkIn,
    checkOut,
    refreshEntries: view.refreshEntries,
    forceSync: view.forceSync,
    forceReset: view.forceReset,
  };
}

/** What the server shows of the worker today: null where it shows nothing, undefined while it has not answered. */
function useServerAttendance(visible: boolean, workerId: string | null) {
  const { entries, presences } = useServerDay(visible);
  const ownOf = <Row extends { workerId?: string }>(rows: Row[] | undefined, isWanted: (row: Row) => boolean) =>
    rows && workerId ? (rows.find((row) => row.workerId === workerId && isWanted(row)) ?? null) : undefined;
  return {
    entries,
    openEntry: ownOf(entries, ({ checkOut, operationalState }) =>
      isAttendanceOperationallyActive(checkOut, operationalState),
    ),
    presence: ownOf(presences, ({ live }) => live),
  };
}
