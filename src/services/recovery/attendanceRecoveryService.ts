import type { SqliteConnection } from '#platform/sqlite';
import { findRecoveryDeploymentUrl } from '@/config/convexRuntime';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { openOfflineV2Database } from '@/database/findLedger';
import { attendanceCoreModule as core } from '@/services/attendanceCore/module';
import { useAuthStore } from '@/store/authStore';
import { Listeners } from '@/utils/listeners';
import { isWaitOver, officeTime, startWait, type Wait } from '@/utils/time';
import { boundedRecoveryCall } from './boundedCall';
import { readRecoveryLocalCoverageStatus } from './coverage';
import { captureRecoveryBaselinePage } from './export/baseline';
import { demand, type RestoreAuthority } from './formats';
import { isSameOwner, type RecoveryOwner, readRecoveryOwner } from './owner';
import type { IsCurrent } from './scope';
import { type RecoveryStatusResult, readAttendanceRecoveryStatus } from './status';
import { copyUnderGrant, obtainGrant, type RecoveryGrant, signWithInstallKey } from './wiring';

const RENEW_WITHIN_MS = 3_600_000;
const LEAST_LEFT_FOR_RESTORE_MS = 60_000;
const ENROLLMENT_SPACING_MS = 900_000;
const OWNER_CHANGED = 'recovery_owner_changed';
const UPDATE_REQUIRED = 'recovery_restore_update_required';

/** What a restore is about to ask of the native core, beyond signing. */
export interface RestoreAuthorityOptions {
  archiveRead?: boolean;
  transfer?: boolean;
  captureHold?: boolean;
}

const isSupported = () => isOfflineV2Enabled() && core.supportsRecoveryUpload();

/** Keeps the copy on the server moving for whoever is signed in. It has no timer: every sync pass kicks it. */
export class AttendanceRecoveryService {
  private inFlight: Promise<void> | null = null;
  private unsubscribe: (() => void) | null = null;
  private cached: RecoveryGrant | null = null;
  private enrollmentPause: Wait | null = null;
  private lastOwner: RecoveryOwner | null = null;
  private stopping = false;
  /** Catches an owner who goes and comes back between two checks. */
  private generation = 0;
  /** Signed out, although the session store still names them. */
  private blockedOwner: RecoveryOwner | null = null;
  private pendingKick = false;
  private readonly statusListeners = new Listeners();

  /** The listener hears of the end of every run. */
  subscribeStatus(listener: () => void): () => void {
    return this.statusListeners.add(listener);
  }

  async getRestoreAuthority(options: RestoreAuthorityOptions = {}): Promise<RestoreAuthority> {
    demand(isSupported(), UPDATE_REQUIRED);
    const work = this.beginWork();
    demand(work, OWNER_CHANGED);
    const { owner } = work;
    const identity = await boundedRecoveryCall(core.getDeviceIdentity());
    demand(work.isCurrent(), OWNER_CHANGED);
    demand(
      identity?.recoveryRestoreControlVersion === 1 &&
        (!options.archiveRead || identity.recoveryRestoreReadVersion === 1) &&
        (!options.transfer || identity.recoveryRestoreTransferVersion === 1) &&
        (!options.captureHold || identity.recoveryRestoreHoldVersion === 1),
      UPDATE_REQUIRED,
    );
    demand(identity.status === 'ready' && identity.keyId, 'recovery_native_key_unavailable');

    // A run that is under way may have begun for the worker before: then the next one enrols.
    for (let runs = 0; runs < 2 && !this.grantOf(owner, LEAST_LEFT_FOR_RESTORE_MS); runs += 1) {
      if (!this.inFlight) this.kick();
      if (this.inFlight) await boundedRecoveryCall(this.inFlight);
      demand(work.isCurrent(), OWNER_CHANGED);
    }
    const grant = this.grantOf(owner, LEAST_LEFT_FOR_RESTORE_MS);
    demand(grant, 'recovery_restore_authorization_pending');
    demand(grant.installKeyId === identity.keyId, 'recovery_install_key_changed');

    const { companyId, workerId, installId, installKeyId, grantId } = grant;
    const isCurrent = () => work.isCurrent() && this.grantOf(owner, 0) === grant;
    const sign = async (message: string) => {
      demand(isCurrent(), OWNER_CHANGED);
      const signed = await boundedRecoveryCall(signWithInstallKey(message));
      demand(isCurrent(), OWNER_CHANGED);
      return signed;
    };
    return { companyId, workerId, installId, installKeyId, grantId, isCurrent, sign };
  }

  /** Never fails. */
  async readStatus(): Promise<RecoveryStatusResult> {
    if (!isOfflineV2Enabled()) return { kind: 'unsupported' };
    const work = this.beginWork();
    if (!work) return { kind: 'authorization_required' };
    return readAttendanceRecoveryStatus({
      ...work,
      readNative: () => boundedRecoveryCall(core.getRecoveryInstallPointStatus()),
      async readLocal(scope) {
        const db = await boundedRecoveryCall(openOfflineV2Database());
        demand(db && work.isCurrent(), OWNER_CHANGED);
        return boundedRecoveryCall(readRecoveryLocalCoverageStatus(db, scope));
      },
    });
  }

  start(): void {
    if (!this.unsubscribe) {
      this.lastOwner = readRecoveryOwner();
      this.unsubscribe = useAuthStore.subscribe(() => this.followOwner());
    }
    this.kick();
  }

  stop(): void {
    this.unsubscribe?.();
    this.unsubscribe = null;
  }

  async clearForLogout(): Promise<void> {
    this.stopping = true;
    this.cached = null;
    // The engine, and with it the subscription, may be stopped: the next worker must not wait out this one's spacing.
    this.enrollmentPause = null;
    this.blockedOwner = readRecoveryOwner();
    this.generation += 1;
    try {
      await core.clearRecoveryUpload();
    } finally {
      this.stopping = false;
    }
  }

  /** However many kicks come during a run, one more run follows it. */
  kick(): void {
    if (this.stopping) return;
    if (this.inFlight) {
      this.pendingKick = true;
      return;
    }
    this.inFlight = this.run()
      .catch(() => undefined)
      .then(() => {
        const isAskedAgain = this.pendingKick;
        this.inFlight = null;
        this.pendingKick = false;
        this.statusListeners.tell();
        if (isAskedAgain) this.kick();
      });
  }

  private async run(): Promise<void> {
    const work = isSupported() && this.beginWork();
    if (!work) return;
    const { owner, isCurrent } = work;
    const db = await openOfflineV2Database();
    if (!db || !isCurrent()) return;
    const grant = this.grantOf(owner, RENEW_WITHIN_MS) ?? (await this.enroll(db, owner, isCurrent));
    if (grant) await copyUnderGrant(db, grant, isCurrent);
  }

  private async enroll(db: SqliteConnection, owner: RecoveryOwner, isCurrent: IsCurrent) {
    await captureRecoveryBaselinePage(db, owner);
    // A run for an owner who has left must not use up the attempt of the one who came.
    if (!isCurrent() || !isWaitOver(this.enrollmentPause)) return null;
    this.enrollmentPause = startWait(ENROLLMENT_SPACING_MS);
    this.lastOwner = owner;
    const backendUrl = findRecoveryDeploymentUrl();
    if (!backendUrl) return null;
    try {
      const grant = await obtainGrant(db, owner, backendUrl, isCurrent);
      if (!isCurrent()) return null;
      this.cached = grant;
      return grant;
    } finally {
      if (!isCurrent()) await core.clearRecoveryUpload();
    }
  }

  private followOwner(): void {
    const owner = readRecoveryOwner();
    if (owner === this.lastOwner || isSameOwner(owner, this.lastOwner)) return;
    this.cached = null;
    this.enrollmentPause = null;
    this.generation += 1;
    if (!isSameOwner(owner, this.blockedOwner)) this.blockedOwner = null;
    this.lastOwner = owner;
    core.clearRecoveryUpload().then(
      () => this.kick(),
      () => undefined,
    );
  }

  /** Who is signed in now, with the test whether they still are; null when there is nobody to work for. */
  private beginWork(): { owner: RecoveryOwner; isCurrent: IsCurrent } | null {
    const owner = readRecoveryOwner();
    if (!owner || this.stopping || isSameOwner(owner, this.blockedOwner)) return null;
    const { generation } = this;
    const isCurrent = () => !this.stopping && this.generation === generation && isSameOwner(owner, readRecoveryOwner());
    return { owner, isCurrent };
  }

  private grantOf(owner: RecoveryOwner, leastLeftMs: number): RecoveryGrant | null {
    const grant = this.cached;
    return grant && isSameOwner(grant, owner) && grant.expiresAt > officeTime.now() + leastLeftMs ? grant : null;
  }
}

export const attendanceRecoveryService = new AttendanceRecoveryService();
