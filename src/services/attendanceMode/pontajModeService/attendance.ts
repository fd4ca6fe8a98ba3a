/*
 * Keeps the one open visit of the worker being served and records its start and end, either
 * through the native core or as a local time entry. A check-in passes the sensing permission and
 * the clock guard, is recorded, and is then held in memory, stored on the phone and told to the
 * listeners; a check-out goes the same way back. The worker, the session and the permission can
 * all change during an await, so they are read again afterwards. Failures come back as null or
 * false instead of being thrown.
 */
import {
  isMobileNativeAttendanceAuthorityActive,
  submitNativeAuthorityCheckIn,
  submitNativeAuthorityCheckOut,
} from '@/services/attendanceCore/authoritySubmit';
import {
  createDutyStop,
  getAttendanceLocalCaptureEligibility,
  getAttendancePrivacyNow,
  getAttendanceSensingEligibility,
} from '@/services/attendanceCore/sensingPrivacy';
import { attempt } from '@/utils/attempt';
import { Listeners } from '@/utils/listeners';
import { trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import type { ClockDriftGuard } from './clockDriftGuard';
import type { WorkerConfiguration } from './configuration';
import { checkedInNotice, checkedOutNotice } from './geofenceNotices';
import { sendNotice } from './notices';
import { localTimeEntries } from './partners';
import { StoredValue } from './storedValue';
import type { PontajCheckInOptions, PontajCheckOutOptions, PontajConfig, PontajCurrentSession } from './types';

const RESTORED_WITHIN_MS = 48 * 3_600_000;

type SessionListener = (session: PontajCurrentSession | null) => void;

export function canCaptureSensorEvidence(projectId?: string | null): boolean {
  return getAttendanceSensingEligibility({ projectId }).allowed;
}

/** Checks the worker in and out, through the native core where it decides attendance. */
export class WorkerAttendance {
  private currentSession: PontajCurrentSession | null = null;
  private readonly listeners = new Listeners<Parameters<SessionListener>>();
  /**
   * A stored visit is taken back for the same worker and up to 48 hours after it began. A missing
   * check-in time becomes NaN, which fails both comparisons, and a time in the future gives a
   * negative age and is refused too.
   */
  private readonly storedSession = new StoredValue<PontajCurrentSession>(
    '@pontaj_current_session',
    (stored, workerId) => {
      const ageMs = phoneTime.now() - Number(stored.checkInTime ?? Number.NaN);
      return stored.workerId === workerId && ageMs >= 0 && ageMs <= RESTORED_WITHIN_MS;
    },
  );

  constructor(
    private readonly configuration: WorkerConfiguration,
    private readonly clockDrift: ClockDriftGuard,
  ) {}

  /**
   * Hands out a copy, so that a caller who changes it does not change the visit held here.
   */
  get session(): PontajCurrentSession | null {
    return this.currentSession && { ...this.currentSession };
  }

  async restore(workerId: string): Promise<void> {
    const stored = await this.storedSession.restore(workerId);
    // Checked after the read, because a check-in may have been made meanwhile and is newer than
    // the stored visit, or another worker may be served by now.
    const isHeld = this.currentSession?.workerId === workerId;
    if (!isHeld && this.configuration.workerId === workerId) this.currentSession = stored;
  }

  async release(): Promise<void> {
    // Listeners go first, so the end of the session is not announced to them.
    this.listeners.clear();
    if (!this.currentSession) return;
    this.currentSession = null;
    await this.storedSession.remove(null).catch(() => undefined);
  }

  /**
   * The listener is told the present session at once and then of each change; the answer takes it
   * off again.
   */
  onSessionChange(listener: SessionListener): () => void {
    attempt(() => listener(this.session));
    return this.listeners.add(listener);
  }

  /** Answers the entry id, or null when nothing was recorded. */
  performCheckIn(projectId: string, options: PontajCheckInOptions): Promise<string | null> {
    return this.checkInWhen(() => this.clockDrift.allowsCheckIn(), projectId, options);
  }

  /**
   * The clock check is passed in so that a move, which has already asked the guard, does not ask
   * it a second time.
   */
  private async checkInWhen(
    isClockRight: () => Promise<boolean>,
    projectId: string,
    options: PontajCheckInOptions,
  ): Promise<string | null> {
    // Fixed at the start, so that the entry and the comparison after the awaits refer to the same
    // worker.
    const { workerId } = this.configuration;
    if (!workerId) return null;
    try {
      // A function and not a value, because the same question is put again after the clock check.
      const heldEntryId = () => this.currentSession?.entryId;
      const held = heldEntryId();
      if (held) return held;
      if (options.auto && !canCaptureSensorEvidence(projectId)) return null;
      if (!(await isClockRight())) return null;
      // While the guard spoke to the worker, another check-in or the end of the permission may have come.
      const heldSince = heldEntryId();
      // Answering the entry that came in between avoids a second entry for the same visit.
      if (heldSince) return heldSince;
      const maySense = canCaptureSensorEvidence(projectId);
      if (options.auto && !maySense) return null;

      // Without permission a manual check-in still goes through, but its location is left out; an
      // automatic one has already ended above.
      const source = options.source ?? (options.auto ? 'auto_geofence' : 'manual');
      const location = maySense ? (options.location ?? undefined) : undefined;
      const isLocal = !isMobileNativeAttendanceAuthorityActive();
      const entryId = isLocal
        ? await localTimeEntries().createLocalTimeEntry(workerId, projectId, location, options.notes)
        : await this.submitCheckIn(workerId, projectId, location, source);
      if (entryId === null) return null;
      // The entry stands, but whoever is served by now did not make it.
      if (this.configuration.workerId !== workerId) return entryId;

      // Held before anyone is told, so that listeners find the new visit in place.
      await this.hold({
        entryId,
        workerId,
        projectId,
        checkInTime: phoneTime.now(),
        checkInLocation: location,
        source,
        status: this.configuration.config.mode === 'supervisor_approval' ? 'pending_approval' : 'active',
        isLocal,
      });
      // Checking in by hand lifts the duty stop that an earlier manual check-out recorded.
      if (!options.auto && source === 'manual') this.recordDutyStop(null);
      this.notify();
      if (isLocal && options.auto) await sendNotice(checkedInNotice());
      return entryId;
    } catch {
      return null;
    }
  }

  /** True when the visit was closed, or the native core accepted to close it. */
  async performCheckOut(options: PontajCheckOutOptions): Promise<boolean> {
    try {
      const isAutomatic = options.auto === true;
      // Recorded before the visit is closed, so the worker's own stop stands even when closing
      // fails afterwards. Where no stop can be made from the session, an invalid marker is
      // recorded instead of nothing.
      if (!isAutomatic) this.recordDutyStop(createDutyStop(this.currentSession ?? {}) ?? { invalid: true });
      const session = this.currentSession;
      const isNative = isMobileNativeAttendanceAuthorityActive();
      // The native core is asked even without a session here, since it can hold a visit that this
      // object does not know of.
      if (!session && !isNative) return false;

      // An automatic check-out is judged by the permission of this moment, a manual one by the
      // permission at the time its position was taken.
      const mayKeepLocation = isAutomatic
        ? canCaptureSensorEvidence(session?.projectId)
        : this.wasCaptureAllowed(session?.projectId, options.locationCapturedAt);
      const location = mayKeepLocation ? options.location : null;
      if (isNative) {
        // A refusal leaves the session as it is, so the check-out can be tried again.
        if (!(await this.submitCheckOut(session?.projectId ?? null, location, isAutomatic))) return false;
      } else if (session) {
        await localTimeEntries().updateLocalTimeEntry(session.entryId, phoneTime.now(), location, options.notes);
      }

      // Compared by identity: a visit that replaced this one during the await must not be cleared
      // with it.
      if (this.currentSession === session) {
        this.currentSession = null;
        await this.storedSession.remove(this.configuration.workerId).catch(() => undefined);
        this.notify();
      }
      if (isAutomatic && session) await sendNotice(checkedOutNotice(phoneTime.now() - session.checkInTime));
      return true;
    } catch {
      return false;
    }
  }

  /** True only when the worker left the old site and arrived at the new one. */
  async moveTo(projectId: string, location: string): Promise<boolean> {
    // Whoever may not begin at the new site does not end at the old one: the hours would stop.
    if (!canCaptureSensorEvidence(projectId) || !(await this.clockDrift.allowsCheckIn())) return false;
    // Both steps run as automatic ones and so check the permission themselves. The old visit
    // closes first, because an open one would be answered as the held entry instead of starting a
    // new one.
    const options = { auto: true, location };
    if (!(await this.performCheckOut(options))) return false;
    return (await this.checkInWhen(async () => true, projectId, options)) !== null;
  }

  private async submitCheckIn(workerId: string, projectId: string, location: string | undefined, source: string) {
    const answer = await submitNativeAuthorityCheckIn({
      workerId,
      projectId,
      location: location ?? null,
      reasonCode: `pontaj_mode_${source}`,
      reasonMessage: 'PontajMode check-in delegated to native attendance authority',
    });
    if (answer.accepted !== true) return null;
    // An accepted check-in needs some entry id, so the phone's time makes one up when the core
    // names neither an outbox nor an operation.
    return trimmedOrNull(answer.outboxId) ?? trimmedOrNull(answer.operationId) ?? `native-${phoneTime.now()}`;
  }

  private async submitCheckOut(projectId: string | null, location: string | null | undefined, isAutomatic: boolean) {
    const answer = await submitNativeAuthorityCheckOut({
      workerId: this.configuration.workerId,
      projectId,
      location: location ?? null,
      reasonCode: isAutomatic ? 'pontaj_mode_auto_checkout' : 'pontaj_mode_manual_checkout',
      reasonMessage: 'PontajMode check-out delegated to native attendance authority',
    });
    return answer.accepted === true;
  }

  private wasCaptureAllowed(projectId: string | undefined, at: number | null | undefined): boolean {
    // Refuses a capture time that is absent, zero, fractional, negative or still to come, before
    // the permission at that time is looked up.
    if (!at || !Number.isSafeInteger(at) || at < 0 || !(at <= getAttendancePrivacyNow())) return false;
    return getAttendanceLocalCaptureEligibility({ workerId: this.configuration.workerId, projectId, at }).allowed;
  }

  /**
   * Not awaited and its failure is swallowed, so a settings write cannot hold up or undo a
   * check-in or check-out.
   */
  private recordDutyStop(privacyDutyStop: PontajConfig['privacyDutyStop']): void {
    this.configuration.set({ privacyDutyStop }).catch(() => undefined);
  }

  private async hold(session: PontajCurrentSession): Promise<void> {
    // Memory comes first: if the write fails, the visit still counts until the app is restarted.
    this.currentSession = session;
    await this.storedSession.write(session, session.workerId).catch(() => undefined);
  }

  private notify(): void {
    this.listeners.tell(this.session);
  }
}
