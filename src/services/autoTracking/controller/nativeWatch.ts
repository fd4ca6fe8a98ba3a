/*
 * Follows the snapshots of the native attendance core, keeps the latest healthy one as a shadow
 * and brings the application's open visit into line with it. While the core has the authority, its
 * outbox is taken into the ledger before each refresh. The snapshot then goes through take(),
 * which judges the health, sees to the visit and publishes the shadow, in that order. Flags kept
 * between snapshots let a lasting trouble be reported once and again after it had gone. Nothing is
 * taken before start() or after the stop that it answers.
 */
import type { AttendanceCoreHealthSnapshot, AttendanceCoreUiProjection } from '#platform/attendanceCore';
import { CHECKIN_TOLERANCE_MS } from '@/database/offlineV2/sameVisit';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { isAttendanceCoreNativeAvailable, isAttendanceCoreProjectionCleared } from '@/services/attendanceCore/module';
import {
  type AttendanceCoreSnapshot,
  attendanceCoreSnapshotCoordinator,
  HEALTH_TIMEOUT,
} from '@/services/attendanceCore/snapshotCoordinator';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { type ActiveSession, timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { errorText } from '@/utils/errorText';
import { finiteOrNull, isRecord, type PlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { readTrackingOwner } from './owner';
import type { NativeShadow } from './types';

/** How many of the core's transitions are taken into the ledger at a time. */
export const MAX_NATIVE_ROWS = 25;
/**
 * Fifteen minutes; an age of exactly this much is already stale.
 */
const STALE_OUTBOX_MS = 900_000;
/** Time limits also run out while Android holds the application still: only what lasts is news for the office. */
const LONGEST_SILENCE_MS = 120_000;
const UNAVAILABLE = 'native_health_snapshot_unavailable';
/**
 * One shared object for every empty shadow, so it must be replaced and never changed in place.
 */
const NOTHING: NativeShadow = { health: null, projection: null };

export interface NativeOutboxState {
  depth: number;
  oldestAgeMs: number | null;
  isStale: boolean;
}

/**
 * A depth that cannot be read counts as 0 and an age that cannot be read stays null, and neither
 * is ever stale. Three rows with the oldest at 900 000 ms are stale, at 899 999 ms they are not.
 */
export function readNativeOutbox(health: AttendanceCoreHealthSnapshot | null): NativeOutboxState {
  const depth = finiteOrNull(health?.outboxDepth) ?? 0;
  const oldestAgeMs = finiteOrNull(health?.oldestOutboxAgeMs);
  return { depth, oldestAgeMs, isStale: depth > 0 && oldestAgeMs !== null && oldestAgeMs >= STALE_OUTBOX_MS };
}

/** The core has another visit open than the application shows. */
function isDivergent(native: PlainRecord | null, held: ActiveSession | null): boolean {
  // No visit in the core is not a divergence; reloadSession() decides separately whether a visit
  // has ended.
  if (!native) return false;
  if (!held) return true;
  // The first field that holds a string, or a number below, is taken. What is missing is not
  // compared, so a visit with neither site nor time does not count as another one.
  const projectId = [native.projectId, native.siteId].find((id) => typeof id === 'string');
  const checkInTime = [native.checkInTs, native.startedAt].find((time) => typeof time === 'number');
  return (
    (projectId !== undefined && projectId !== held.projectId) ||
    (typeof checkInTime === 'number' && Math.abs(checkInTime - held.checkInTime) > CHECKIN_TOLERANCE_MS)
  );
}

/**
 * Sends one trouble to telemetry and to the release evidence. Neither is awaited and their
 * rejections are swallowed, so a report that fails cannot hold up the snapshot being taken.
 */
function report(errorCode: string, metadata: PlainRecord, evidence: PlainRecord): void {
  const { workerId, companyId } = readTrackingOwner();
  const event = {
    operationType: 'attendance_runtime_health',
    mutation: 'attendanceCoreModule.getHealthSnapshot',
    stage: errorCode,
    outcome: 'failure',
    errorCode,
    workerId,
    companyId,
    metadata,
  };
  criticalOperationTelemetryService.captureEvent(event).catch(() => undefined);
  releaseRuntimeEvidenceService.append({ event: errorCode, ...evidence }).catch(() => undefined);
}

/** Follows the native core: what it has decided is taken into the ledger, and the open visit shown anew. */
export class NativeWatch {
  shadow = NOTHING;
  isHealthUnavailable = false;
  /**
   * Set only once the loss was reported, whereas isHealthUnavailable is set at the first failure.
   * Between the two lies the silence that is still tolerated.
   */
  private isLossTold = false;
  /**
   * Monotonic time of the first failure in a row, null after a healthy snapshot.
   */
  private unansweredSince: number | null = null;
  private isOutboxStale = false;
  /**
   * Whether the last projection that arrived had an open visit; without this, a core that never
   * showed one would seem to have ended it.
   */
  private hasShownVisit = false;
  private isLive = false;

  constructor(
    private readonly subscriberId: string,
    private readonly onChange: () => void,
  ) {}

  /** Answers its stop. */
  start(): () => void {
    // Without the native module nothing is subscribed, so the stop answered here has nothing to
    // end.
    if (!isAttendanceCoreNativeAvailable()) {
      this.isHealthUnavailable = true;
      this.publish(NOTHING);
      return () => undefined;
    }
    this.isLive = true;
    const unsubscribe = attendanceCoreSnapshotCoordinator.subscribe({
      subscriberId: this.subscriberId,
      beforeRefresh: async () => {
        // Without the authority the outbox is left alone, and 0 rows cause no reload.
        if (!isMobileNativeAttendanceAuthorityActive()) return 0;
        return (await offlineSyncService.materializeAttendanceCoreOutboxToLocal(MAX_NATIVE_ROWS)).pushed;
      },
      onSnapshot: (snapshot) => this.take(snapshot),
    });
    return () => {
      // Cleared before unsubscribing, so a snapshot still being worked on publishes nothing when
      // it resumes.
      this.isLive = false;
      unsubscribe();
    };
  }

  private async take({ health, healthError, projection, materializedRows }: AttendanceCoreSnapshot): Promise<void> {
    if (!this.isLive) return;
    const isHealthy = !healthError && isRecord(health);
    if (isHealthy) {
      this.isHealthUnavailable = false;
      this.isLossTold = false;
      this.unansweredSince = null;
      this.watchOutbox(readNativeOutbox(health));
    } else {
      this.loseHealth(healthError ?? new Error('Attendance Core health snapshot returned null'));
    }
    // What the ledger has taken in counts, however the core feels.
    await this.reloadSession(projection, materializedRows).catch(() => undefined);
    // The watch may have been stopped during the wait above. After a failed health read the shadow
    // was already emptied, and a projection alone must not fill it again.
    if (this.isLive && isHealthy) this.publish({ health, projection });
  }

  private async reloadSession(projection: AttendanceCoreUiProjection | null, materializedRows: number): Promise<void> {
    const session: unknown = projection?.activeSession;
    const native = isRecord(session) ? session : null;
    const isOther =
      isMobileNativeAttendanceAuthorityActive() && isDivergent(native, timeTrackingService.getActiveSession());
    // The check-out may have been taken in by somebody else, such as the background task.
    const isOver = this.hasShownVisit && projection !== null && !native;
    // Any one of the three is enough. New rows count even when the visit looks the same, because
    // the ledger behind it has changed.
    if (materializedRows > 0 || isOther || isOver) await this.reload(projection, native !== null);
    // Whoever took the visit over may not have had it sensed, and sensors that failed to start get another try.
    else if (native) void timeTrackingService.ensureTrackingRuntimeForSession(timeTrackingService.getActiveSession());
    // A null projection says nothing about visits, so the memory is kept. Because this comes last,
    // a reload that throws leaves it unchanged too, and an ended visit is tried again with the
    // next snapshot.
    if (projection) this.hasShownVisit = native !== null;
  }

  private async reload(projection: AttendanceCoreUiProjection | null, hasVisit: boolean): Promise<void> {
    if (hasVisit) {
      await timeTrackingService.refreshActiveSessionFromStorage();
    } else {
      await timeTrackingService.reconcileAfterNativeAuthorityCheckout({
        workerId: readTrackingOwner().workerId,
        nativeProjectionCleared: isAttendanceCoreProjectionCleared(projection),
      });
    }
    // Called even when the shadow stays the same, since the application's own visit may have
    // changed.
    this.onChange();
  }

  private loseHealth(error: unknown): void {
    // Has to be read before the flag is set on the next line, or no loss would ever be new.
    const isNew = !this.isHealthUnavailable;
    this.isHealthUnavailable = true;
    this.publish(NOTHING);
    // publish() stays silent if the shadow was empty already, but the health flag has changed all
    // the same.
    if (isNew) this.onChange();
    const errorMessage = errorText(error);
    // Only the first failure sets the time; later ones are measured from it.
    this.unansweredSince ??= phoneTime.monotonic();
    const isShort = phoneTime.monotonic() - this.unansweredSince < LONGEST_SILENCE_MS;
    // Only an unanswered question is given time. Any other error is told at the first failure.
    if (this.isLossTold || (errorMessage === HEALTH_TIMEOUT && isShort)) return;
    this.isLossTold = true;
    report(UNAVAILABLE, { errorMessage }, { errorCode: UNAVAILABLE, errorMessage });
  }

  private watchOutbox({ depth, oldestAgeMs, isStale }: NativeOutboxState): void {
    const isNew = isStale && !this.isOutboxStale;
    this.isOutboxStale = isStale;
    if (!isNew) return;
    const facts = {
      nativeOutboxDepth: depth,
      nativeOldestOutboxAgeMs: oldestAgeMs,
      thresholdMs: STALE_OUTBOX_MS,
    };
    report('native_outbox_stale', facts, { ...facts, clockSource: 'system_wall_clock' });
  }

  private publish(shadow: NativeShadow): void {
    const isChanged = describe(shadow) !== describe(this.shadow);
    // Replaced even when nobody is called, so that whoever reads the shadow gets the current ages.
    this.shadow = shadow;
    if (isChanged) this.onChange();
  }
}

/** That time has passed is no news. */
function describe(shadow: NativeShadow): string {
  // Answering undefined drops the field from the text. A change of lastLocationAgeMs from 5000 to
  // 6000 therefore gives the same text, and so does a new startedAt, while checkInTs still counts.
  return JSON.stringify(shadow, (name, value) => (/(AgeMs|ElapsedMs|^ageMs|At)$/.test(name) ? undefined : value));
}
