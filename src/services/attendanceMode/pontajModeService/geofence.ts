/*
 * Decides what a reported crossing of a site's border leads to. An accepted arrival stops a
 * pending check-out and then, by mode, starts a dwell, makes an offer or sends a reminder; an
 * accepted departure stops a pending dwell and starts a grace period, an offer or a reminder. The
 * two timers end in a fresh position reading, which has to bear the event out before attendance
 * changes. Since the worker may change during a reading, his id is compared again afterwards.
 */
import { isWaitOver, startWait, type TimerHandle, timers, type Wait } from '@/utils/time';
import { canCaptureSensorEvidence, type WorkerAttendance } from './attendance';
import type { CheckInSuggestion } from './checkInSuggestion';
import type { WorkerConfiguration } from './configuration';
import { getCurrentForegroundLocation, locationText } from './foregroundLocation';
import {
  arrivalReminder,
  checkOutOffer,
  departureReminder,
  transitionNotice,
  transitionOffer,
} from './geofenceNotices';
import { sendNotice } from './notices';
import { OutsideReadings } from './outsideReadings';
import { findSite, siteBoundariesOf } from './siteLookup';
import type { AttendanceAutomationAuthority, PontajGeofenceEvent, PontajMode } from './types';
import type { WorkingHoursGate } from './workingHoursGate';

/**
 * One wait serves all sites: within ten seconds of an accepted event, a crossing at another site
 * is dropped too.
 */
const GEOFENCE_DEBOUNCE_MS = 10_000;
const DWELL_TIME_MS = 60_000;
const DEFAULT_GRACE_PERIOD_MS = 300_000;
const OUTSIDE_READINGS_BEFORE_CHECK_OUT = 3;

/**
 * Mode scheduled_auto is in neither this set nor the branches for the automatic modes, so
 * crossings lead to nothing there.
 */
const REMINDED_MODES: ReadonlySet<PontajMode> = new Set(['manual', 'gps_required', 'supervisor_approval']);

/** Turns the worker's arrivals and departures into attendance, as far as the worker's mode allows. */
export class GeofenceAutomation {
  automationAuthority: AttendanceAutomationAuthority = 'seamless';
  readonly outsideReadings = new OutsideReadings();
  private movement: Wait | null = null;
  private dwellTimer: TimerHandle | null = null;
  private autoCheckoutTimer: TimerHandle | null = null;

  constructor(
    private readonly configuration: WorkerConfiguration,
    private readonly attendance: WorkerAttendance,
    private readonly suggestion: CheckInSuggestion,
    private readonly workingHours: WorkingHoursGate,
  ) {}

  release(): void {
    this.cancelDwell();
    this.cancelGracePeriod();
    this.outsideReadings.forget();
  }

  /** Rejects only when a suggestion could not be stored. */
  async handleEntry(event: PontajGeofenceEvent): Promise<void> {
    if (!this.accepts(event)) return;
    // Comes before the checks below because a worker who returns to the site of his open visit
    // leaves this method early, and the pending check-out must be stopped for him as well.
    this.cancelGracePeriod();
    const { workerId, config } = this.configuration;
    if (!workerId || !config.geofenceEnabled) return;

    const { session } = this.attendance;
    const { projectId, projectName } = event;
    if (session?.projectId === projectId) return;
    if (config.mode === 'full_auto') {
      this.startDwell(event, workerId, session ? 'transition' : 'check_in');
    } else if (config.mode === 'semi_auto') {
      const location = locationText(event);
      if (session) await sendNotice(transitionOffer(workerId, event, location));
      else await this.suggestion.offer(projectId, projectName, location);
    } else if (!session && REMINDED_MODES.has(config.mode) && config.notifyOnGeofenceEntry) {
      await sendNotice(arrivalReminder(projectName));
    }
  }

  async handleExit(event: PontajGeofenceEvent): Promise<void> {
    if (!this.accepts(event)) return;
    // Comes before the check for a session: someone who leaves during his first dwell has no visit
    // yet, but his check-in must still be called off.
    this.cancelDwell();
    const { workerId, config } = this.configuration;
    if (!workerId || !config.geofenceEnabled || !this.attendance.session) return;

    if (config.mode === 'full_auto') this.startGracePeriod(locationText(event));
    else if (config.mode === 'semi_auto') await sendNotice(checkOutOffer(workerId, locationText(event)));
    else if (REMINDED_MODES.has(config.mode) && config.notifyOnGeofenceExit) await sendNotice(departureReminder());
  }

  /** Arrivals and departures that come in quick succession are one movement along a border. */
  private accepts({ projectId }: PontajGeofenceEvent): boolean {
    // Asked before the debounce, so an event that may not be used does not start the wait and
    // block a usable one after it.
    if (!canCaptureSensorEvidence(projectId)) return false;
    if (!isWaitOver(this.movement)) return false;
    // A dropped event does not prolong the wait, which runs from the last accepted one. After an
    // arrival at 0 s, a departure at 5 s is ignored and one at 12 s counts.
    this.movement = startWait(GEOFENCE_DEBOUNCE_MS);
    return true;
  }

  private startDwell(event: PontajGeofenceEvent, workerId: string, outcome: 'check_in' | 'transition'): void {
    this.cancelDwell();
    this.dwellTimer = timers.setTimeout(() => {
      this.dwellTimer = null;
      // Nobody awaits a timer's callback, so a failure would otherwise become an unhandled
      // rejection.
      this.endDwell(event, workerId, outcome).catch(() => undefined);
    }, DWELL_TIME_MS);
  }

  private async endDwell(event: PontajGeofenceEvent, workerId: string, outcome: 'check_in' | 'transition') {
    const { projectId, projectName } = event;
    const position = await getCurrentForegroundLocation(workerId);
    if (this.configuration.workerId !== workerId) return;
    // Without a position the arrival itself counts.
    if (position && findSite(siteBoundariesOf(this.configuration.config), position)?.projectId !== projectId) return;
    // Closed hours stop the arrival only in full_auto with the behaviour set to block, as
    // configured now rather than when the dwell began.
    if (!this.workingHours.isOpen(projectId) && this.shouldBlockOutsideSchedule()) {
      await this.workingHours.notifyBlocked(projectName);
      return;
    }

    const location = locationText(event);
    if (outcome === 'check_in') await this.attendance.performCheckIn(projectId, { auto: true, location });
    else if (await this.attendance.moveTo(projectId, location)) await sendNotice(transitionNotice(projectName));
  }

  shouldBlockOutsideSchedule(): boolean {
    const { mode, outsideScheduleBehavior } = this.configuration.config;
    return mode === 'full_auto' && outsideScheduleBehavior === 'block';
  }

  private startGracePeriod(location: string): void {
    this.cancelGracePeriod();
    // A configured 0 counts as unset and gives five minutes.
    const graceMs = this.configuration.config.autoCheckoutGracePeriodMs || DEFAULT_GRACE_PERIOD_MS;
    this.autoCheckoutTimer = timers.setTimeout(() => {
      this.autoCheckoutTimer = null;
      this.readOutside(location).catch(() => undefined);
    }, graceMs);
  }

  /** A worker is checked out only after several readings in a row outside every site. */
  private async readOutside(location: string): Promise<void> {
    const { workerId } = this.configuration;
    const position = await getCurrentForegroundLocation(workerId);
    // A missing position is no reading: the count neither rises nor falls back, and no new grace
    // period starts.
    if (!position || this.configuration.workerId !== workerId) return;
    if (findSite(siteBoundariesOf(this.configuration.config), position)) {
      this.outsideReadings.reset(workerId);
      return;
    }

    const count = this.outsideReadings.add(workerId);
    console.log(`[PontajMode] Outside reading ${count} of ${OUTSIDE_READINGS_BEFORE_CHECK_OUT}`);
    if (count >= OUTSIDE_READINGS_BEFORE_CHECK_OUT) {
      // Reset before the check-out, so after a failed one three new readings are needed.
      this.outsideReadings.reset(workerId);
      // The location is that of the departure event, handed through the repeated readings, not the
      // place where the worker was last measured.
      await this.attendance.performCheckOut({ auto: true, location });
    } else if (this.automationAuthority === 'pontaj_mode' && this.attendance.session) {
      // Under this authority the readings go on by themselves while the visit is open, one per
      // grace period; otherwise the next one needs another departure.
      this.startGracePeriod(location);
    }
  }

  private cancelDwell(): void {
    timers.clearTimeout(this.dwellTimer);
    this.dwellTimer = null;
  }

  private cancelGracePeriod(): void {
    timers.clearTimeout(this.autoCheckoutTimer);
    this.autoCheckoutTimer = null;
  }
}
