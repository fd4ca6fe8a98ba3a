/*
 * Runs a worker's visit to a site from check-in to check-out, and starts and stops the sensing
 * services that go with it. Manual, automatic and resumed check-ins meet in beginVisit, which
 * starts collection and sensor fusion, sets the current visit and begins the regular look for a
 * lunch break. The visit field decides whether a check-in or check-out is accepted, while the
 * state object is what listeners are shown. initialize has to run first, because it sets the
 * worker without whom check-ins are refused. Battery changes arrive separately and can pause
 * sensor fusion during a visit.
 */
import { location } from '#platform/location';
import { activityRecognitionCoreService } from '@/services/activityRecognitionCore/activityRecognitionCoreService';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { hapticFeedbackService } from '@/services/feedback';
import {
  type ActiveWorkSession,
  type SessionRecoveryResult,
  stateRecoveryService,
} from '@/services/sessionAuthority/stateRecoveryService';
import { attempt } from '@/utils/attempt';
import { Listeners } from '@/utils/listeners';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime, type TimerHandle, timers } from '@/utils/time';
import { activityCollectionService } from '../activityCollectionService';
import type { Place } from '../geometry';
import { sensorFusionService } from '../sensorFusionService';
import { lunchBreakDetectionService } from '../unused/lunchBreakDetectionService';
import { handToNativeAuthority, type NamedSite, toCallbackAnswer } from '../unused/masterTracking/handOff';
import { followPower, type Power, powerModeOf } from '../unused/masterTracking/power';
import {
  judgeDay,
  placeOf,
  startCollecting,
  startSensorFusion,
  suggestBreakIfResting,
  type Visit,
} from '../unused/masterTracking/visit';
import { type SmartStartSite, smartStartService } from '../unused/smartStartService';
import { syncService } from '../unused/syncService';
import {
  CHECKED_OUT,
  type CheckInMethod,
  GPS_FAILURES,
  gpsWarningOf,
  idleState,
  type MasterCheckInResult,
  type MasterCheckOutResult,
  type MasterTrackingState,
} from './state';

export type { MasterCheckInResult, MasterCheckOutResult, MasterTrackingState };

const HOUR_MS = 3_600_000;
const LUNCH_LOOK_EVERY_MS = 300_000;
const NOTHING_RECOVERED: SessionRecoveryResult = {
  recovered: false,
  session: null,
  estimatedCheckOut: 0,
  estimatedHoursWorked: 0,
  method: null,
};

const ignore = () => undefined;

/**
 * Drives all sensing of a visit as one unit; it writes no attendance itself. The application only reads its state and
 * destroys it: `initialize` would replace the callbacks through which automatic attendance is recorded.
 */
export class MasterTrackingService {
  private state = idleState();
  private workerId: string | null = null;
  /**
   * Set only once collection has started and cleared when the visit ends. Code that awaits
   * something compares against it afterwards to learn whether its visit is still the current one.
   */
  private visit: Visit | null = null;
  private sites: readonly SmartStartSite[] = [];
  /**
   * Shared by calls that overlap: a second initialize gets the first one's promise, and its own
   * worker id and options are not used.
   */
  private initializing: Promise<SessionRecoveryResult> | null = null;
  private checkingIn: Promise<MasterCheckInResult> | null = null;
  /**
   * True while destroy takes things down, so that no initialize or check-in starts something
   * behind its back.
   */
  private isDestroying = false;
  private lunchTimer: TimerHandle | null = null;
  private stopPower: (() => void) | null = null;
  private readonly listeners = new Listeners<[MasterTrackingState]>();

  async initialize(workerId: string, { attachSeamlessCallbacks = true } = {}): Promise<SessionRecoveryResult> {
    // A fresh copy is returned so that a caller who alters the answer does not alter the shared
    // constant.
    if (this.state.isInitialized || this.isDestroying) return { ...NOTHING_RECOVERED };
    this.initializing ??= this.doInitialize(workerId, attachSeamlessCallbacks).finally(() => {
      this.initializing = null;
    });
    return this.initializing;
  }

  async setWorkSites(sites: readonly SmartStartSite[]): Promise<void> {
    // Kept here as well because beginVisit looks up the radius of the site when it starts
    // collecting.
    this.sites = sites;
    smartStartService.setWorkSites(sites);
    await seamlessTracking.setWorkSites(
      sites.map(({ id, name, latitude, longitude, radius }) => ({ id, name, latitude, longitude, radius })),
    );
  }

  readonly smartCheckIn = () => smartStartService.makeCheckInDecision();

  checkIn(siteId: string, siteName: string, latitude?: number, longitude?: number): Promise<MasterCheckInResult> {
    return this.checkInOnce('manual', { id: siteId, name: siteName }, placeOf(latitude, longitude));
  }

  async checkOut(): Promise<MasterCheckOutResult> {
    const { visit } = this;
    const failed = { success: false, summary: null, anomalies: null };
    if (!visit) return { ...failed, checkOutTime: 0, hoursWorked: 0, error: 'Not checked in' };
    // Stopped before the first await, so that no new look for a lunch break begins while the visit
    // is being closed.
    timers.clearInterval(this.lunchTimer);
    const checkOutTime = phoneTime.now();
    // A visit of 30,600,000 ms divided by 3,600,000 gives 8.5 hours.
    const times = { checkOutTime, hoursWorked: (checkOutTime - visit.checkInTime) / HOUR_MS };
    let anomalies: MasterCheckOutResult['anomalies'] = null;
    try {
      const summary = await activityCollectionService.stopCollection();
      await activityRecognitionCoreService.stopSession(visit.localEntryId).catch(ignore);
      // Assigned before the sync, so that if the sync throws, the finally block still publishes
      // the judgement although the returned result carries null. Without a summary there is
      // nothing to judge.
      anomalies = summary && (await judgeDay(visit.workerId, summary));
      await syncService.syncIfOnline();
      void hapticFeedbackService.checkOutSuccess();
      return { success: true, ...times, summary, anomalies };
    } catch (error) {
      return { ...failed, ...times, error: String(error) };
    } finally {
      // Runs after success and failure alike: an error in closing is reported to the caller, but
      // the visit is over and the state shows the worker as checked out.
      await stateRecoveryService.endSession().catch(ignore);
      attempt(() => sensorFusionService.stop());
      this.visit = null;
      this.publish({ ...CHECKED_OUT, lastAnomalyCheck: anomalies });
    }
  }

  readonly handleSiteEnter = () => hapticFeedbackService.enterWorkSite();
  readonly handleSiteExit = () => hapticFeedbackService.exitWorkSite();

  /** Whether this call checked the worker in. Never rejects. */
  async handleAutoCheckIn(site: NamedSite): Promise<boolean> {
    // A visit or a check-in already under way gives false, because this call is then not the one
    // that checked the worker in.
    if (!this.workerId || this.visit || this.checkingIn) return false;
    // Without the native authority the check-in happens here. No position is passed, so doCheckIn
    // asks the phone for one.
    if (!isMobileNativeAttendanceAuthorityActive()) return (await this.checkInOnce('auto', site, null)).success;
    return handToNativeAuthority('in', this.workerId, site).catch(() => false);
  }

  async handleAutoCheckOut(site: NamedSite): Promise<boolean> {
    // Only without the native authority is the visit closed from here; otherwise the answer is
    // that of the hand-off.
    if (!isMobileNativeAttendanceAuthorityActive()) return (await this.checkOut()).success;
    return handToNativeAuthority('out', this.workerId, site);
  }

  async resumeSession(session: ActiveWorkSession): Promise<void> {
    const { workerId } = this;
    if (!workerId) return;
    // The default id has the same form as the one doCheckIn makes, so a session stored without an
    // id gets the one its check-in time implies.
    const { projectId: siteId, checkInTime, localEntryId = `local-${checkInTime}` } = session;
    const position = placeOf(session.lastLatitude, session.lastLongitude);
    // Goes straight to beginVisit, without starting a new recovery session, since the visit comes
    // from an existing one. The original check-in time is kept, so the hours count from there.
    await this.beginVisit(
      { workerId, siteId, siteName: session.projectName || null, localEntryId, checkInTime, position },
      'auto',
    );
  }

  async confirmLunchBreak(): Promise<void> {
    const { visit } = this;
    if (visit)
      await lunchBreakDetectionService.recordLunchBreak(visit.workerId, visit.siteId, new Date(phoneTime.now()), true);
  }

  async endLunchBreak(): Promise<void> {
    if (this.workerId) await lunchBreakDetectionService.endLunchBreak(this.workerId);
  }

  /**
   * Ends automatic attendance and all sensing, whoever started it. Never rejects.
   * The collection's stop ends with a sync, for which the caller may not wait: nothing must be left to do after it.
   */
  async destroy(options?: { afterVisit?: boolean }): Promise<void> {
    // Set before the first await, so that calls arriving during the teardown are refused.
    this.isDestroying = true;
    // Started first but awaited only after the sensing has been told to stop, so that a slow
    // answer does not keep the sensors running.
    const isCoreTold = seamlessTracking.disable(options).catch(ignore);
    timers.clearInterval(this.lunchTimer);
    const collectionStopped = activityCollectionService.stopCollection().catch(ignore);
    attempt(() => sensorFusionService.stop());
    attempt(() => this.stopPower?.());
    // allSettled lets the rest of the teardown go on even when one of the two fails.
    await Promise.allSettled([activityRecognitionCoreService.stopSession(), stateRecoveryService.endSession()]);
    await isCoreTold;
    [this.visit, this.workerId, this.stopPower, this.initializing, this.checkingIn] = [null, null, null, null, null];
    // Listeners are told of the idle state before they are removed; in the other order they would
    // keep showing the last visit.
    this.publish(idleState());
    this.listeners.clear();
    this.isDestroying = false;
    // By now the state is idle and initialize is accepted again. Only the caller who awaits
    // destroy waits for the collection to finish.
    await collectionStopped;
  }

  getState(): MasterTrackingState {
    // The counts are read from the collection at the time of asking and replace the zeros held in
    // the state. The GPS warning is likewise worked out anew, and only during a visit.
    const { currentSteps, floorsClimbed, totalDistanceMeters } = activityCollectionService.getState();
    const gpsWarning = this.state.isCheckedIn ? gpsWarningOf(this.getGpsHealth()) : null;
    return { ...this.state, currentSteps, floorsClimbed, distanceTraveled: totalDistanceMeters, gpsWarning };
  }

  onStateUpdate(listener: (state: MasterTrackingState) => void): () => void {
    return this.listeners.add(listener);
  }

  updateLocation(latitude: number, longitude: number, cumulativeSteps: number): Promise<void> {
    return stateRecoveryService.updateSession(latitude, longitude, cumulativeSteps);
  }

  readonly getGpsHealth = () => activityCollectionService.getGpsHealth();
  readonly enableSeamlessTracking = () => seamlessTracking.enable();
  readonly disableSeamlessTracking = () => seamlessTracking.disable();
  readonly isSeamlessTrackingEnabled = () => seamlessTracking.getState().isEnabled;
  readonly isSensorFusionActive = () => this.state.sensorFusionActive;
  readonly getFusedSensorData = () => (this.state.sensorFusionActive ? sensorFusionService.getFusedData() : null);

  getCurrentActivity() {
    const current = activityCollectionService.getFusedClassification();
    // Without a classification the answer is unknown, with confidence 0, low intensity and isFused
    // false.
    const { activity = 'unknown', confidence = 0, intensity = 'low' } = current ?? {};
    return { activity, confidence, intensity, isFused: current !== null, fusedData: null, sensorContributions: null };
  }

  private async doInitialize(workerId: string, attachesCallbacks: boolean): Promise<SessionRecoveryResult> {
    // Set before the first await because resumeSession, called further down, does nothing without
    // a worker.
    this.workerId = workerId;
    await smartStartService.initialize();
    if (attachesCallbacks) await seamlessTracking.initialize();
    // If an earlier attempt failed after this point, isInitialized is still false and the method
    // runs again. Ending the earlier subscription keeps two from feeding the power mode.
    this.stopPower?.();
    this.stopPower = await followPower((change) => this.applyPowerMode(change));
    if (attachesCallbacks) {
      seamlessTracking.setCallbacks({
        onEnter: this.handleSiteEnter,
        onExit: this.handleSiteExit,
        onAutoCheckIn: (site) => this.handleAutoCheckIn(site).then(toCallbackAnswer),
        onAutoCheckOut: (site) => this.handleAutoCheckOut(site).then(toCallbackAnswer),
      });
    }
    const recovery = await stateRecoveryService.initialize();
    const { session, recovered } = recovery;
    if (session?.status === 'active') {
      this.state.hasRecoverableSession = true;
      // A session is taken up only when the recovery service has not dealt with it already and it
      // belongs to today by the Romanian calendar. One from yesterday is still reported as
      // recoverable, but starts no sensing.
      if (!recovered && session.date === toRomaniaDateKey(phoneTime.now())) await this.resumeSession(session);
    }
    // Comes last, so a failure in an earlier step leaves the service uninitialized and a later
    // call can try again.
    this.publish({ isInitialized: true });
    return recovery;
  }

  private async checkInOnce(
    method: CheckInMethod,
    site: NamedSite,
    position: Place | null,
  ): Promise<MasterCheckInResult> {
    const { workerId } = this;
    // The time stays 0 for a refusal; it is filled in only when a check-in really begins.
    const refused = { success: false, method, siteId: site.id, siteName: site.name, checkInTime: 0 };
    if (!workerId) return { ...refused, error: 'Worker not initialized' };
    if (this.visit) return { ...refused, error: 'Already checked in' };
    // During a teardown a check-in that is already running is still answered with its own result,
    // but no new one starts.
    if (this.isDestroying) return this.checkingIn ?? { ...refused, error: 'Service destroyed' };
    // Overlapping calls share one check-in. The second caller gets the first one's result,
    // including its site and method.
    this.checkingIn ??= this.doCheckIn(workerId, { ...refused, checkInTime: phoneTime.now() }, position).finally(() => {
      this.checkingIn = null;
    });
    return this.checkingIn;
  }

  private async doCheckIn(
    workerId: string,
    asked: MasterCheckInResult,
    given: Place | null,
  ): Promise<MasterCheckInResult> {
    const { siteId, siteName, checkInTime, method } = asked;
    try {
      // A failed fix becomes null and the check-in goes on without a position.
      const found = given ?? (await location.current({ accuracy: 'balanced' }).catch(() => null));
      const position = placeOf(found?.latitude, found?.longitude);
      const localEntryId = `local-${checkInTime}`;
      // The recovery session is started before the sensing, under the same local id that the visit
      // then carries.
      await stateRecoveryService.startSession(
        workerId,
        siteId,
        siteName,
        position?.latitude,
        position?.longitude,
        localEntryId,
      );
      await this.beginVisit({ workerId, siteId, siteName, localEntryId, checkInTime, position }, method);
      // A GPS failure does not undo the check-in: the result is a success with a warning attached.
      const gpsFailure = GPS_FAILURES.get(this.getGpsHealth().status);
      if (gpsFailure) console.warn(gpsFailure.log);
      void hapticFeedbackService.checkInSuccess();
      return { ...asked, success: true, location: position ?? undefined, gpsWarning: gpsFailure?.warning };
    } catch (error) {
      return { ...asked, error: String(error) };
    }
  }

  private async beginVisit(visit: Visit, checkInMethod: CheckInMethod): Promise<void> {
    const { siteId: currentSiteId, siteName: currentSiteName, checkInTime } = visit;
    // A site that is not in the list gives an undefined radius. If collecting cannot start and
    // throws, visit stays unset and the check-in is answered with an error.
    await startCollecting(visit, this.sites.find(({ id }) => id === currentSiteId)?.radius);
    const sensorFusionActive = this.state.powerMode !== 'critical' && (await startSensorFusion());
    this.visit = visit;
    // Clearing first keeps a single timer when a visit begins while an older timer is still set.
    timers.clearInterval(this.lunchTimer);
    this.lunchTimer = timers.setInterval(() => this.checkForLunchBreak(visit).catch(ignore), LUNCH_LOOK_EVERY_MS);
    this.publish({
      isCheckedIn: true,
      isTracking: true,
      currentSiteId,
      currentSiteName,
      checkInTime,
      checkInMethod,
      sensorFusionActive,
    });
  }

  private async checkForLunchBreak(visit: Visit): Promise<void> {
    // One suggestion per visit: the flag stays set until the check-out resets it.
    if (this.state.lunchBreakSuggested || !(await suggestBreakIfResting(visit))) return;
    // The visit may have ended or been replaced during the await, and its suggestion must not show
    // up in the next one.
    if (this.visit === visit) this.publish({ lunchBreakSuggested: true });
  }

  private applyPowerMode(change: Partial<Power>): void {
    const earlier = this.state.powerMode;
    // The change may hold only the level or only the saving mode, so it is laid over the known
    // values before the mode is worked out.
    const powerMode = powerModeOf({ ...this.state, ...change });
    Object.assign(this.state, change, { powerMode });
    // The values are stored even outside a visit, so that beginVisit knows the mode. Listeners are
    // told only when the mode changes during a visit.
    if (powerMode === earlier || !this.visit) return;
    if (powerMode === 'critical') {
      sensorFusionService.stop();
      this.state.sensorFusionActive = false;
    } else if (earlier === 'critical') {
      void this.restartSensorFusion();
    }
    this.publish({});
  }

  private async restartSensorFusion(): Promise<void> {
    const isStarted = await startSensorFusion();
    // Start-up takes time, so the visit and the mode are checked again before fusion is reported
    // as active.
    this.state.sensorFusionActive = isStarted && this.visit !== null && this.state.powerMode !== 'critical';
  }

  private publish(change: Partial<MasterTrackingState>): void {
    // Merging comes before telling, so listeners get the new values along with live counts. An
    // empty change just tells them again.
    Object.assign(this.state, change);
    this.listeners.tell(this.getState());
  }
}

export const masterTrackingService = new MasterTrackingService();
