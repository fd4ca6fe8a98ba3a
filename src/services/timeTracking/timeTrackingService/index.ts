import { isOfflineV2Enabled } from '@/config/featureFlags';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { onSessionOwnerChange } from '@/store/authStore';
import { createChain } from '@/utils/async';
import { either } from '@/utils/either';
import { phoneTime } from '@/utils/time';
import * as authority from './authority';
import { checkIn } from './checkIn';
import { checkOut } from './checkOut';
import * as dutyStop from './dutyStop';
import * as entries from './entries';
import * as heldSession from './heldSession';
import { initialize } from './initialize';
import * as location from './location';
import { syncCanonicalSessionMirrors } from './mirrors';
import * as nativeCheckout from './nativeCheckout';
import { hasWorkerIdentityMismatch } from './owner';
import * as reset from './reset';
import * as sensing from './sensing';
import { onSensorClassification } from './sensorClassification';
import { reconcileWithServer } from './serverReconciliation';
import { setActiveSessionFromServer } from './serverSession';
import { transitionToProject } from './transition';
import type { ActiveSession, AuthoritySnapshot, SessionListener } from './types';
import { legacyCheckIn } from './withoutCore/checkIn';
import * as withoutCore from './withoutCore/checkOut';
import { commitCheckIn, commitCheckOut } from './withoutCore/ledger';
import * as failSafeQueue from './withoutLedger/failSafeQueue';
import * as withoutLedger from './withoutLedger/heldSession';
import { queueCheckIn, queueCheckOut } from './withoutLedger/recording';

export { registerTimeTrackingPartners, replaceTimeTrackingPartners, type TimeTrackingPartners } from './partners';
export type * from './types';

type Operation<Args extends unknown[], Answer> = (service: TimeTrackingService, ...args: Args) => Answer;

/**
 * Holds the worker's one open visit for screens and for the automatic tracking, and takes check-ins and check-outs.
 *
 * Each line names an operation; the module it comes from holds its group, and reaches the others only through the
 * service that it is given. Creating the service reads, writes and starts nothing.
 *
 * What an Android phone does stands first. Phones without the attendance ledger, or without a native core, take the
 * second road, if one is named: that choice is made here and nowhere below.
 */
export class TimeTrackingService {
  /** Replaced whole at each change: who read it keeps what it was. */
  activeSession: ActiveSession | null = null;
  authoritySnapshot: AuthoritySnapshot = { ...authority.LOCAL_AUTHORITY, source: 'none', updatedAt: phoneTime.now() };
  readonly listeners = new Set<SessionListener>();
  sensorFusionUnsubscribe: (() => void) | null = null;
  /** The session for which sensing runs. */
  trackingRuntimeSessionKey: string | null = null;
  /** The session for which sensing is being started. */
  trackingRuntimeEnsureKey: string | null = null;
  trackingRuntimeEnsurePromise: Promise<void> | null = null;
  /** The sensors of an earlier visit, while they are going down. */
  trackingRuntimeStop: Promise<unknown> | null = null;
  /** Undefined while one may run that nobody here has started: an earlier process's, or one whose start had no answer. */
  recognitionSessionId: string | null | undefined;
  readonly operationLockChain = createChain();
  isCheckingIn = false;
  isCheckingOut = false;
  isTransitioning = false;
  /** So many check-outs that end the worker's duty have no answer yet. */
  dutyEndsUnderWay = 0;
  /** How many check-ins and check-outs have ended here. */
  transitions = 0;
  /** How often in a row the server knew no open visit while one was held. */
  serverNullWhileLocalCount = 0;
  lastServerNullWhileLocalAt = 0;

  private bind<Args extends unknown[], Answer>(operation: Operation<Args, Answer>): (...args: Args) => Answer {
    return (...args) => operation(this, ...args);
  }

  // The held session
  readonly initialize = this.bind(either(isOfflineV2Enabled, initialize, withoutLedger.initialize));
  readonly loadActiveSession = this.bind(
    either(isOfflineV2Enabled, heldSession.loadActiveSession, withoutLedger.loadActiveSession),
  );
  readonly letGoOfEndedVisit = this.bind(heldSession.letGoOfEndedVisit);
  readonly refreshActiveSessionFromStorage = this.bind(heldSession.refreshActiveSessionFromStorage);
  readonly saveActiveSession = this.bind(heldSession.saveActiveSession);
  readonly subscribe = this.bind(heldSession.subscribe);
  readonly notifyListeners = this.bind(heldSession.notifyListeners);
  readonly acquireOperationMutex = this.bind(heldSession.acquireOperationMutex);
  /** The held record itself, not a copy. */
  readonly getActiveSession = (): ActiveSession | null => this.activeSession;
  readonly isCheckedIn = (): boolean => this.activeSession !== null;

  // Where it came from, and who else is told of it
  readonly getAuthoritySnapshot = this.bind(authority.getAuthoritySnapshot);
  readonly setAuthoritySnapshot = this.bind(authority.setAuthoritySnapshot);
  readonly recordAuthorityResolution = this.bind(authority.recordAuthorityResolution);
  readonly recordLocalAuthoritySource = this.bind(authority.recordLocalAuthoritySource);
  readonly emitAuthorityResolutionTelemetry = this.bind(authority.emitAuthorityResolutionTelemetry);
  readonly syncCanonicalSessionMirrors = this.bind(
    either(isOfflineV2Enabled, syncCanonicalSessionMirrors, withoutLedger.syncCanonicalSessionMirrors),
  );

  // Check-in, check-out and what changes the site
  readonly legacyCheckIn = this.bind(legacyCheckIn);
  readonly legacyCheckOut = this.bind(withoutCore.legacyCheckOut);
  readonly checkIn = this.bind(
    either(isMobileNativeAttendanceAuthorityActive, checkIn, (_, ...wish) => this.legacyCheckIn(...wish)),
  );
  readonly checkOut = this.bind(either(isMobileNativeAttendanceAuthorityActive, checkOut, withoutCore.checkOut));
  readonly transitionToProject = this.bind(transitionToProject);
  readonly setActiveSessionFromServer = this.bind(setActiveSessionFromServer);

  // What the server and the native core know of it
  readonly reconcileWithServer = this.bind(
    either(isOfflineV2Enabled, reconcileWithServer, withoutLedger.reconcileWithServer),
  );
  readonly reconcileAfterNativeAuthorityCheckout = this.bind(nativeCheckout.reconcileAfterNativeAuthorityCheckout);
  readonly reconcileAfterNativeAuthorityCheckoutDetailed = this.bind(
    nativeCheckout.reconcileAfterNativeAuthorityCheckoutDetailed,
  );
  readonly hasPendingSyncForActiveSession = this.bind(withoutLedger.hasPendingSyncForActiveSession);
  readonly forceReset = this.bind(reset.forceReset);
  readonly recoverSession = this.bind(reset.recoverSession);
  readonly discardRecovery = this.bind(reset.discardRecovery);

  // What the application records itself without a native core; without the attendance ledger it is the older queue's
  readonly recordCheckIn = this.bind(either(isOfflineV2Enabled, commitCheckIn, queueCheckIn));
  readonly recordCheckOut = this.bind(either(isOfflineV2Enabled, commitCheckOut, queueCheckOut));
  readonly queueCheckInWithFailSafe = this.bind(failSafeQueue.queueCheckInWithFailSafe);
  readonly queueCheckOutWithFailSafe = this.bind(failSafeQueue.queueCheckOutWithFailSafe);

  // Sensing beside an open visit
  readonly ensureTrackingRuntimeForSession = this.bind(sensing.ensureTrackingRuntimeForSession);
  readonly stopTrackingRuntime = this.bind(sensing.stopTrackingRuntime);
  readonly resumeTrackingAfterCheckoutFailure = this.bind(sensing.resumeTrackingAfterCheckoutFailure);
  readonly onSensorClassification = this.bind(onSensorClassification);
  readonly stopExplicitDuty = this.bind(dutyStop.stopExplicitDuty);
  readonly clearExplicitDutyStop = this.bind(dutyStop.clearExplicitDutyStop);
  readonly resumeDutyOfOpenVisit = this.bind(dutyStop.resumeDutyOfOpenVisit);

  // Positions
  readonly getCurrentLocation = this.bind(location.getCurrentLocation);
  readonly getLocationFallback = this.bind(location.getLocationFallback);

  // Lists and elapsed time
  readonly getTodayEntries = this.bind(entries.getTodayEntries);
  readonly getWeekEntries = this.bind(entries.getWeekEntries);
  readonly mapLocalToTimeEntry = entries.mapLocalToTimeEntry;
  readonly getElapsedSeconds = this.bind(entries.getElapsedSeconds);
  readonly getElapsedFormatted = this.bind(entries.getElapsedFormatted);
}

export const timeTrackingService = new TimeTrackingService();

// The next worker neither sees nor ends the visit of the last one.
onSessionOwnerChange((owner) => {
  if (!hasWorkerIdentityMismatch(owner?.workerId, timeTrackingService.activeSession?.workerId)) return;
  heldSession.holdSession(timeTrackingService, null);
  timeTrackingService.recordLocalAuthoritySource('none');
  timeTrackingService.notifyListeners();
});

export default timeTrackingService;
