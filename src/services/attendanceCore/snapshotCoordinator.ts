import type { AttendanceCoreHealthSnapshot, AttendanceCoreUiProjection } from '#platform/attendanceCore';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { phoneTime, type TimerHandle, timers } from '@/utils/time';
import { answerWithin, withTimeLimit } from '@/utils/timeLimit';
import { attendanceCoreModule } from './module';
import { attendanceCorePartner } from './partners';
import { acceptAttendanceSensingPermission } from './sensingPrivacy';
import { isPermissionOfSession } from './sensingPrivacy/nativePermission';

/** For whom a position may be displayed, and under which policy. */
export interface AttendanceDisplayScope {
  companyId: string | null;
  workerId: string | null;
  sessionGeneration: number | null;
  policyRevision: string | null;
  consent: boolean;
}

/** Every subscriber gets the same one. */
export interface AttendanceCoreSnapshot {
  health: AttendanceCoreHealthSnapshot | null;
  projection: AttendanceCoreUiProjection | null;
  healthError: unknown;
  projectionError: unknown;
  /** Of the native outbox, by the work that subscribers did just before. */
  materializedRows: number;
  refreshedAt: number;
  reason: string;
}

export interface AttendanceCoreSnapshotSubscriber {
  subscriberId: string;
  onSnapshot(snapshot: AttendanceCoreSnapshot): unknown;
  /**
   * Runs before the native core is read, and answers how many rows it materialised. Where it takes longer than a moment,
   * the core is read without it, and again once it is through.
   */
  beforeRefresh?(): Promise<unknown>;
}

export interface AttendanceCoreSnapshotOptions {
  readHealth?(): Promise<AttendanceCoreHealthSnapshot>;
  readProjection?(): Promise<AttendanceCoreUiProjection>;
  readDisplayScope?(): AttendanceDisplayScope | null;
  intervalMs?: number;
  now?(): number;
}

const INTERVAL_MS = 5000;
const MIN_INTERVAL_MS = 1000;
/** A core that never answers must not end the watching. */
const READ_LIMIT_MS = 5000;
/** The failure of a core that has not answered in time, and may be well. */
export const HEALTH_TIMEOUT = 'native_health_timeout';
/** A worker who looks at his phone on arrival must not wait for a ledger that is busy sending. */
const PREPARATION_LIMIT_MS = 1000;

/** The display scope of the signed-in worker. */
export function readAttendanceDisplayScope(): AttendanceDisplayScope {
  const { companyId, workerId, sessionGeneration } = captureSession();
  return {
    companyId,
    workerId,
    sessionGeneration,
    policyRevision: attendanceCorePartner('pontajModeService').getConfig().privacyPolicy?.revision ?? null,
    consent: useAuthStore.getState().trackingConsentAccepted === true,
  };
}

/** Null for a scope in which nothing may be displayed. */
function scopeKey(scope: AttendanceDisplayScope | null | undefined): string | null {
  const { companyId, workerId, sessionGeneration, policyRevision, consent } = scope ?? {};
  const isComplete = companyId && workerId && policyRevision && consent === true;
  if (!isComplete || !Number.isFinite(sessionGeneration) || Number(sessionGeneration) <= 0) return null;
  return JSON.stringify([companyId, workerId, sessionGeneration, policyRevision]);
}

function copyProjection(projection: AttendanceCoreUiProjection): AttendanceCoreUiProjection {
  const { privacySensingPermission: permission, lastEvaluatedFix: fix } = projection;
  return {
    ...projection,
    privacySensingPermission: permission ? { ...permission } : null,
    lastEvaluatedFix: fix ? { ...fix } : null,
  };
}

async function settle<T>(read: () => Promise<T>): Promise<{ value: T | null; error: unknown }> {
  try {
    return { value: await read(), error: null };
  } catch (error) {
    return { value: null, error };
  }
}

function countRows(answer: unknown): number {
  return typeof answer === 'number' && Number.isFinite(answer) && answer > 0 ? Math.floor(answer) : 0;
}

/** Reads the native core once for everybody who watches it, and only while somebody does. */
export class AttendanceCoreSnapshotCoordinator {
  private readonly subscribers = new Map<string, AttendanceCoreSnapshotSubscriber>();
  private readonly options: Required<AttendanceCoreSnapshotOptions>;
  private displayCache: { key: string; projection: AttendanceCoreUiProjection } | null = null;
  private timer: TimerHandle | null = null;
  private isDisposed = false;
  private inFlight: Promise<AttendanceCoreSnapshot> | null = null;
  private preparation: Promise<void> | null = null;
  /** Materialised, and in no snapshot yet. */
  private untoldRows = 0;

  constructor(options: AttendanceCoreSnapshotOptions = {}) {
    this.options = {
      readHealth: options.readHealth ?? (() => attendanceCoreModule.getHealthSnapshot()),
      readProjection: options.readProjection ?? (() => attendanceCoreModule.getUiProjection()),
      readDisplayScope: options.readDisplayScope ?? readAttendanceDisplayScope,
      intervalMs: Math.max(options.intervalMs ?? INTERVAL_MS, MIN_INTERVAL_MS),
      now: options.now ?? (() => phoneTime.now()),
    };
  }

  /** Answers its stop. */
  subscribe(subscriber: AttendanceCoreSnapshotSubscriber): () => void {
    this.refuseWhenDisposed();
    const { subscriberId } = subscriber;
    if (!subscriberId?.trim()) throw new Error('Attendance Core snapshot subscriber id is required');
    this.subscribers.set(subscriberId, subscriber);
    if (!this.timer) {
      this.timer = timers.setInterval(() => void this.requestRefresh('interval'), this.options.intervalMs);
      void this.requestRefresh('first_subscriber');
    }
    let isSubscribed = true;
    return () => {
      if (!isSubscribed) return;
      isSubscribed = false;
      // Somebody else may have taken over the id.
      if (this.subscribers.get(subscriberId) === subscriber) this.subscribers.delete(subscriberId);
      this.stopTimerWhenIdle();
    };
  }

  /** Joins the refresh that is under way, whatever its reason. */
  async requestRefresh(reason: string): Promise<AttendanceCoreSnapshot> {
    this.refuseWhenDisposed();
    this.inFlight ??= this.runRefresh(reason).finally(() => {
      this.inFlight = null;
    });
    return this.inFlight;
  }

  /** What the core last showed for this scope, while it still is the scope of the signed-in worker. */
  getCachedProjection(scope: AttendanceDisplayScope): AttendanceCoreUiProjection | null {
    const key = scopeKey(scope);
    if (this.isDisposed || !key || key !== this.readScopeKey() || key !== this.displayCache?.key) return null;
    return copyProjection(this.displayCache.projection);
  }

  dispose(): void {
    this.isDisposed = true;
    this.displayCache = null;
    this.subscribers.clear();
    this.stopTimerWhenIdle();
  }

  private refuseWhenDisposed(): void {
    if (this.isDisposed) throw new Error('Attendance Core snapshot coordinator is disposed');
  }

  private readScopeKey(): string | null {
    return scopeKey(attempt(this.options.readDisplayScope));
  }

  private async runRefresh(reason: string): Promise<AttendanceCoreSnapshot> {
    this.preparation ??= this.prepare();
    await answerWithin(this.preparation, PREPARATION_LIMIT_MS);
    const materializedRows = this.untoldRows;
    this.untoldRows = 0;

    const scope = attempt(this.options.readDisplayScope) ?? null;
    const [health, projection] = await Promise.all([
      settle(async () => withTimeLimit(this.options.readHealth(), READ_LIMIT_MS, HEALTH_TIMEOUT)),
      settle(async () => withTimeLimit(this.options.readProjection(), READ_LIMIT_MS, 'native_projection_timeout')),
    ]);
    const snapshot: AttendanceCoreSnapshot = {
      health: health.value,
      projection: projection.value,
      healthError: health.error,
      projectionError: projection.error,
      materializedRows,
      refreshedAt: this.options.now(),
      reason,
    };
    this.displayCache = this.displayable(scope, projection.value);
    const permission = projection.value?.privacySensingPermission;
    if (isRecord(permission)) acceptAttendanceSensingPermission(permission);
    await Promise.all([...this.subscribers.values()].map(({ onSnapshot }) => settle(async () => onSnapshot(snapshot))));
    return snapshot;
  }

  private async prepare(): Promise<void> {
    const works = [...this.subscribers.values()].map((subscriber) => settle(async () => subscriber.beforeRefresh?.()));
    const answers = await Promise.all(works);
    this.untoldRows += answers.reduce((sum, { value }) => sum + countRows(value), 0);
    this.preparation = null;
    const isLate = !this.inFlight && this.subscribers.size > 0;
    if (isLate && this.untoldRows > 0) void this.requestRefresh('materialized_late');
  }

  /** The projection with the key of its scope, when the core made it for the worker who still is signed in. */
  private displayable(scope: AttendanceDisplayScope | null, projection: AttendanceCoreUiProjection | null) {
    const key = scopeKey(scope);
    const permission = projection?.privacySensingPermission;
    if (this.isDisposed || !scope || !key || key !== this.readScopeKey() || !permission) return null;
    const { companyId, workerId, policyRevision, sessionGeneration } = scope;
    const isOwned =
      permission.companyId === companyId &&
      permission.workerId === workerId &&
      permission.policyRevision === policyRevision &&
      isPermissionOfSession(permission, companyId, workerId, sessionGeneration);
    return isOwned ? { key, projection: copyProjection(projection) } : null;
  }

  private stopTimerWhenIdle(): void {
    if (this.subscribers.size > 0) return;
    timers.clearInterval(this.timer);
    this.timer = null;
  }
}

export const attendanceCoreSnapshotCoordinator = new AttendanceCoreSnapshotCoordinator();
