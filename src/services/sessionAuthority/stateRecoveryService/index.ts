/*
 * Mirrors the open work session into storage while it runs, and after a restart decides what
 * becomes of the one that was left there. At the start, initialize finds that session and
 * checkForRecovery resumes it, leaves it open or closes it at an estimated time. From then on
 * startSession, updateSession and endSession work on a single current session, which a timer and
 * each return to the foreground save again. Whoever removes the snapshot of the current session
 * has to drop that session first, or the next save would bring it back.
 */
import { appState } from '#platform/appState';
import { mayBeSameVisit } from '@/database/offlineV2/sameVisit';
import { visitOf } from '@/services/attendanceCore/activeSessionPointer';
import {
  isMobileNativeAttendanceAuthorityActive,
  submitNativeAuthorityCheckOut,
} from '@/services/attendanceCore/authoritySubmit';
import { captureSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { finiteOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime, type TimerHandle, timers } from '@/utils/time';
import { longestKnownShiftMs, longestShiftMs } from '../forgottenVisit';
import {
  estimateEarlierDay,
  estimateToday,
  hoursBetween,
  MAX_SESSION_AGE_MS,
  type SplitDetails,
  splitAtMidnight,
} from './estimates';
import { isEntryKnown, lacksDepartureInLedger } from './knownVisits';
import { syncEngine } from './partners';
import { type ActiveWorkSession, givenTexts, isLatitude, isLongitude, localEntryIdOf } from './snapshot';
import { countAttempt, loadSnapshot, removeSnapshot, removeSnapshotAndAttempts, saveSnapshot } from './snapshotStorage';
import { findLeftSession } from './sources';

export type { SplitDayEntry, SplitDetails } from './estimates';
export { type RecoveredEntry, registerStateRecoveryPartners, type StateRecoveryPartners } from './partners';
export type { ActiveWorkSession } from './snapshot';

const SAVE_EVERY_MS = 10_000;
/**
 * Measured from the last sign of the session, not from its check-in.
 */
const RESUME_WITHIN_MS = 30 * 60_000;
const MAX_RECOVERY_ATTEMPTS = 3;

export type StartupDisposition = 'resolved_active' | 'resolved_none' | 'unresolved_preserve';

export interface SessionRecoveryResult {
  /** The session was closed, and its check-out is an estimate. */
  recovered: boolean;
  session: ActiveWorkSession | null;
  /** 0 when there is none. */
  estimatedCheckOut: number;
  estimatedHoursWorked: number;
  method: 'auto' | 'auto_split' | null;
  startupDisposition?: StartupDisposition;
  splitDetails?: SplitDetails;
}

/**
 * A result without an estimate: nothing was closed, and the session, where there is one, stays
 * open.
 */
function left(session: ActiveWorkSession | null, startupDisposition?: StartupDisposition): SessionRecoveryResult {
  return {
    recovered: false,
    session,
    estimatedCheckOut: 0,
    estimatedHoursWorked: 0,
    method: null,
    ...(startupDisposition && { startupDisposition }),
  };
}

/**
 * With null as the method the estimate is only a proposal and the session is not closed. From
 * 08:00 to 16:30 gives 8.5 hours.
 */
function estimated(session: ActiveWorkSession, checkOut: number, method: 'auto' | null): SessionRecoveryResult {
  return {
    recovered: method !== null,
    session,
    estimatedCheckOut: checkOut,
    estimatedHoursWorked: hoursBetween(session.checkInTime, checkOut),
    method,
  };
}

const currentWorker = () => attempt(captureSession)?.workerId ?? null;

function locationOf({ lastLatitude, lastLongitude }: ActiveWorkSession): string {
  return `${lastLatitude},${lastLongitude}`;
}

/** Keeps a snapshot of the open work session, from which a process that was killed takes it up again. */
export class StateRecoveryService {
  private currentSession: ActiveWorkSession | null = null;
  private saveTimer: TimerHandle | null = null;
  private unsubscribe: (() => void) | null = null;

  async initialize(): Promise<SessionRecoveryResult> {
    const workerId = currentWorker();
    const { session, disposition } = await findLeftSession(workerId, await loadSnapshot(workerId));
    // A session that is no longer active is answered like none, but the disposition is passed on.
    return session?.status === 'active' ? this.checkForRecovery(session, disposition) : left(null, disposition);
  }

  /** Decides what becomes of a session that an earlier process left open. */
  async checkForRecovery(
    session: ActiveWorkSession,
    disposition: StartupDisposition = 'resolved_active',
  ): Promise<SessionRecoveryResult> {
    const now = phoneTime.now();
    // This comes before all other questions, so even an unresolved session is closed once it is
    // too old. Checked in 50 hours ago and last heard of an hour ago, it ends 48 hours after its
    // check-in.
    if (now - session.checkInTime > MAX_SESSION_AGE_MS) {
      const checkOut = Math.min(session.lastKnownTime, session.checkInTime + MAX_SESSION_AGE_MS);
      session.status = 'recovered';
      await removeSnapshotAndAttempts();
      return { ...estimated(session, checkOut, 'auto'), startupDisposition: disposition };
    }
    // Handed back untouched: it does not become the current session, so nothing here saves or
    // closes it.
    if (disposition === 'unresolved_preserve') return left(session, disposition);
    // Asked before resuming, or a visit that has already been checked out would be taken up and
    // saved again.
    if (await this.isCheckedOut(session)) return left(null, disposition);
    // Exactly 30 minutes still resumes, and so does a last sign that lies ahead of the clock.
    if (now - session.lastKnownTime <= RESUME_WITHIN_MS) {
      this.currentSession = session;
      this.startPeriodicPersistence();
      return left(session, disposition);
    }
    return session.date === toRomaniaDateKey(now)
      ? this.recoverToday(session, now)
      : this.recoverEarlierDay(session, now, disposition);
  }

  private async isCheckedOut({ workerId }: ActiveWorkSession): Promise<boolean> {
    try {
      if (await syncEngine().isWorkerCheckedIn(workerId)) return false;
      await removeSnapshotAndAttempts();
      return true;
    } catch {
      // No answer counts as still checked in, so a failing engine does not cost the worker the
      // session.
      return false;
    }
  }

  /** The worker may only have left the phone alone: the session is given several starts before it is closed. */
  private async recoverToday(session: ActiveWorkSession, now: number): Promise<SessionRecoveryResult> {
    // Checked in at 08:00, last heard of at 11:00 and started again at 14:00, the session ends at
    // 11:00. It lasts a minute at the least.
    const checkOut = estimateToday(session, now);
    try {
      if ((await countAttempt()) >= MAX_RECOVERY_ATTEMPTS) {
        // Removed before the status changes: if storage refuses, the session is still active and
        // the answer below leaves it open.
        await removeSnapshotAndAttempts();
        session.status = 'recovered';
        return estimated(session, checkOut, 'auto');
      }
    } catch {
      // Without the count the session stays open.
    }
    return estimated(session, checkOut, null);
  }

  private async recoverEarlierDay(
    session: ActiveWorkSession,
    now: number,
    disposition: StartupDisposition,
  ): Promise<SessionRecoveryResult> {
    const checkOut = estimateEarlierDay(session, now, await longestShiftMs());
    // A check-in at 14:00 with a last sign at 20:00 stays within its day and needs no split; one
    // at 22:00 with a last sign at 03:00 goes on below if the longest shift allows those five
    // hours.
    if (toRomaniaDateKey(checkOut) === toRomaniaDateKey(session.checkInTime)) {
      session.status = 'recovered';
      await removeSnapshot();
      return estimated(session, checkOut, 'auto');
    }
    // Entries beside an open visit would pay its hours twice.
    if (await lacksDepartureInLedger(session).catch(() => true)) return left(session, disposition);

    // The first day ends one millisecond before midnight and the second begins at midnight, so the
    // two never overlap and their hours fall short of the whole by that millisecond.
    const splitDetails = splitAtMidnight(session.checkInTime, checkOut);
    const { firstDayEntry, secondDayEntry } = splitDetails;
    session.status = 'recovered';
    // A failure to record does not change the answer: the session is reported as recovered either
    // way.
    await this.recordSplit(session, splitDetails).catch(() => undefined);
    return {
      recovered: true,
      session,
      estimatedCheckOut: checkOut,
      estimatedHoursWorked: firstDayEntry.hoursWorked + secondDayEntry.hoursWorked,
      method: 'auto_split',
      splitDetails,
    };
  }

  /** Until both days are recorded the snapshot stays, and the next start records the one that is missing. */
  private async recordSplit(session: ActiveWorkSession, days: SplitDetails): Promise<void> {
    const { workerId, projectId } = session;
    for (const day of [days.firstDayEntry, days.secondDayEntry]) {
      // Each day is looked up by its own check-in, which for the second day is midnight.
      if (await isEntryKnown(session, day.checkIn)) continue;
      await syncEngine().createRecoveredEntry({
        ...day,
        workerId,
        projectId,
        location: locationOf(session),
        source: 'recovery_split',
      });
    }
    await removeSnapshot();
  }

  async startSession(
    workerId: string,
    projectId: string,
    projectName: string,
    latitude?: number | null,
    longitude?: number | null,
    localEntryId?: string | null,
    offlineV2SessionId?: string | null,
    offlineV2EntryId?: string | null,
    givenCheckInTime?: number | null,
    runtimeContext?: object | null,
  ): Promise<void> {
    // Without a usable time the session starts now; fractions of a millisecond are cut off.
    const checkInTime = Math.trunc(finiteOrNull(givenCheckInTime) ?? phoneTime.now());
    // The context is spread first, so the arguments win over fields of the same name in it.
    const texts = givenTexts({ ...runtimeContext, projectName, localEntryId, offlineV2SessionId, offlineV2EntryId });
    const current = this.currentSession;
    if (current?.status === 'active') {
      // A repeated start of the same visit only adds to the session. A start of another visit is
      // refused before anything is changed.
      if (!mayBeSameVisit(visitOf(current), visitOf({ ...texts, workerId, projectId, checkInTime }))) {
        throw new Error('recovery_mirror_active_session_conflict');
      }
      Object.assign(current, texts);
      // The last sign never moves back, and the first check-in time stands: a repeat at 08:02 for
      // a session of 08:00 that was last heard of at 09:30 changes neither.
      current.lastKnownTime = Math.max(current.lastKnownTime, checkInTime);
    } else {
      this.currentSession = {
        ...texts,
        workerId,
        projectId,
        date: toRomaniaDateKey(checkInTime),
        checkInTime,
        lastKnownTime: checkInTime,
        lastLatitude: 0,
        lastLongitude: 0,
        cumulativeSteps: 0,
        status: 'active',
      };
    }
    // Comes after the session is set, since it writes into the current one. Until a valid position
    // arrives, a new session stays at 0,0.
    this.moveTo(latitude, longitude);
    await this.persistSession();
    this.startPeriodicPersistence();
  }

  async updateSession(latitude: number, longitude: number, cumulativeSteps: number): Promise<void> {
    if (!this.currentSession) return;
    // Recovery measures the silence from this time and limits its estimates by it. persistSession
    // does not advance it.
    this.currentSession.lastKnownTime = phoneTime.now();
    this.currentSession.cumulativeSteps = cumulativeSteps;
    this.moveTo(latitude, longitude);
    await this.persistSession();
  }

  /**
   * Each coordinate is checked by itself, and an unusable one leaves the earlier value in place.
   */
  private moveTo(latitude: unknown, longitude: unknown): void {
    if (!this.currentSession) return;
    if (isLatitude(latitude)) this.currentSession.lastLatitude = latitude;
    if (isLongitude(longitude)) this.currentSession.lastLongitude = longitude;
  }

  async endSession(): Promise<void> {
    const session = this.currentSession;
    if (!session) return;
    // The object itself is changed, so whoever got it from getCurrentSession sees the end too.
    session.status = 'completed';
    session.lastKnownTime = phoneTime.now();
    this.dropCurrentSession();
    // A failed removal is swallowed here; the session has ended regardless, unlike in
    // discardRecovery, which puts it back.
    await removeSnapshot().catch(() => undefined);
  }

  /** Forgets the session, however it ended. When storage refuses, the session stays as it is. */
  async discardRecovery(): Promise<void> {
    const session = this.currentSession;
    // First, or a save that comes meanwhile would write it back.
    this.dropCurrentSession();
    try {
      await removeSnapshotAndAttempts();
    } catch (error) {
      // Only where the place is still empty: a session that was started during the wait is kept.
      this.currentSession ??= session;
      if (this.currentSession) this.startPeriodicPersistence();
      throw error;
    }
  }

  private dropCurrentSession(): void {
    this.stopPeriodicPersistence();
    this.currentSession = null;
  }

  /** Closes a recovered session at the time that the worker named. Until the check-out is really taken, it stays. */
  async manualRecoverSession(session: ActiveWorkSession, checkOutTime: number): Promise<void> {
    const outcome = await this.checkOut(session, checkOutTime).catch(() => 'refused' as const);
    // Started inside a promise, so an engine that throws at once counts as not synced, just like
    // one that rejects. The sync runs whatever became of the check-out.
    const isSynced = await Promise.resolve()
      .then(() => syncEngine().sync())
      .then(
        () => true,
        () => false,
      );
    // A check-out that is written only on this phone counts once the sync has succeeded; a settled
    // one does not depend on it.
    if (outcome === 'refused' || (outcome === 'recorded_here' && !isSynced)) return;
    session.status = 'recovered';
    await removeSnapshotAndAttempts().catch(() => undefined);
  }

  /**
   * "settled" means that no check-in is open any more or that the native core took the check-out;
   * "recorded_here" means that only the local entry was changed.
   */
  private async checkOut(
    session: ActiveWorkSession,
    checkOutTime: number,
  ): Promise<'settled' | 'recorded_here' | 'refused'> {
    const { workerId, projectId, projectName, lastLatitude: latitude, lastLongitude: longitude } = session;
    if (!(await syncEngine().isWorkerCheckedIn(workerId))) return 'settled';
    if (isMobileNativeAttendanceAuthorityActive()) {
      const { accepted } = await submitNativeAuthorityCheckOut({
        workerId,
        projectId,
        projectName,
        latitude,
        longitude,
        reasonCode: 'state_recovery_manual_checkout',
        reasonMessage: 'Crash recovery checkout delegated to native attendance authority',
      });
      // Anything but a plain true is a refusal, so the session is kept.
      return accepted === true ? 'settled' : 'refused';
    }
    // The ledger's id goes first, then the local one; without both, an id is derived from the
    // check-in time.
    const entryId = session.offlineV2EntryId ?? session.localEntryId ?? localEntryIdOf(session.checkInTime);
    await syncEngine().updateLocalTimeEntry(entryId, checkOutTime, locationOf(session), 'Recovered from crash');
    return 'recorded_here';
  }

  async persistSession(): Promise<void> {
    if (this.currentSession) await saveSnapshot(this.currentSession);
  }

  startPeriodicPersistence(): void {
    // A second call changes nothing, so starting, resuming and a failed discard can all call this
    // without doubling the timer.
    if (this.saveTimer) return;
    this.saveTimer = timers.setInterval(() => void this.persistSession(), SAVE_EVERY_MS);
    this.unsubscribe ??= appState.subscribe((state) => {
      if (state === 'active') void this.persistSession();
    });
  }

  stopPeriodicPersistence(): void {
    timers.clearInterval(this.saveTimer);
    this.saveTimer = null;
    this.unsubscribe?.();
    this.unsubscribe = null;
  }

  /**
   * Only the saving stops. The current session and its snapshot stay, so a later process can still
   * find them.
   */
  destroy(): void {
    this.stopPeriodicPersistence();
  }

  /** The session itself, not a copy. */
  getCurrentSession(): ActiveWorkSession | null {
    return this.currentSession;
  }

  hasActiveSession(): boolean {
    return this.currentSession?.status === 'active';
  }

  getMaxShiftHours(): number {
    // Measured from zero, this merely turns milliseconds into hours: 43 200 000 gives 12.
    return hoursBetween(0, longestKnownShiftMs());
  }
}

export const stateRecoveryService = new StateRecoveryService();
export default stateRecoveryService;
