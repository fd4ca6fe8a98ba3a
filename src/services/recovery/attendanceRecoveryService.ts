import type { SqliteConnection } from '#platform/sqlite';
import { findRecoveryDeploymentUrl } from '@/config/convexRuntime';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { openOfflineV2Database } from '@/database/findLedger';
import { attendanceCoreModule as core } from '@/services/attendanceCore/module';
import { isSameOwner, onSessionOwnerChange } from '@/store/authStore';
import {
  type CompleteSession,
  captureCompleteSession,
  captureSession,
  isSameSignIn,
  type SignIn,
} from '@/store/signedIn';
import { Listeners } from '@/utils/listeners';
import { isWaitOver, officeTime, startWait, type Wait } from '@/utils/time';
import { boundedRecoveryCall } from './boundedCall';
import { readRecoveryLocalCoverageStatus } from './coverage';
import { captureRecoveryBaselinePage } from './export/baseline';
import { demand, type RestoreAuthority } from './formats';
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
  /** Signed out, although the session store may still name its worker. */
  private left: SignIn | null = null;
  private pendingKick = false;
  private isLeaving = false;
  private readonly statusListeners = new Listeners();

  /** The listener hears of the end of every run. */
  subscribeStatus(listener: () => void): () => void {
    return this.statusListeners.add(listener);
  }

  async getRestoreAuthority(options: RestoreAuthorityOptions = {}): Promise<RestoreAuthority> {
    demand(isSupported(), UPDATE_REQUIRED);
    const work = this.beginWork();
    demand(work, OWNER_CHANGED);
    const { session } = work;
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
    for (let runs = 0; runs < 2 && !this.grantOf(session, LEAST_LEFT_FOR_RESTORE_MS); runs += 1) {
      if (!this.inFlight) this.kick();
      if (this.inFlight) await boundedRecoveryCall(this.inFlight);
      demand(work.isCurrent(), OWNER_CHANGED);
    }
    const grant = this.grantOf(session, LEAST_LEFT_FOR_RESTORE_MS);
    demand(grant, 'recovery_restore_authorization_pending');
    demand(grant.installKeyId === identity.keyId, 'recovery_install_key_changed');

    const { companyId, workerId, installId, installKeyId, grantId } = grant;
    const isCurrent = () => work.isCurrent() && this.grantOf(session, 0) === grant;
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
      owner: work.session,
      isCurrent: work.isCurrent,
      readNative: () => boundedRecoveryCall(core.getRecoveryInstallPointStatus()),
      async readLocal(scope) {
        const db = await boundedRecoveryCall(openOfflineV2Database());
        demand(db && work.isCurrent(), OWNER_CHANGED);
        return boundedRecoveryCall(readRecoveryLocalCoverageStatus(db, scope));
      },
    });
  }

  start(): void {
    this.unsubscribe ??= onSessionOwnerChange(() => this.beginAnew());
    this.kick();
  }

  stop(): void {
    this.unsubscribe?.();
    this.unsubscribe = null;
  }

  async clearForLogout(): Promise<void> {
    this.left = captureSession();
    this.isLeaving = true;
    await this.forgetGrant().finally(() => {
      this.isLeaving = false;
    });
  }

  /** However many kicks come during a run, one more run follows it. */
  kick(): void {
    if (this.isLeaving) return;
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
    const { session, isCurrent } = work;
    const db = await openOfflineV2Database();
    if (!db || !isCurrent()) return;
    const grant = this.grantOf(session, RENEW_WITHIN_MS) ?? (await this.enroll(db, session, isCurrent));
    if (grant) await copyUnderGrant(db, session, grant, isCurrent);
  }

  private async enroll(db: SqliteConnection, session: CompleteSession, isCurrent: IsCurrent) {
    await captureRecoveryBaselinePage(db, session);
    // A run for an owner who has left must not use up the attempt of the one who came.
    if (!isCurrent() || !isWaitOver(this.enrollmentPause)) return null;
    this.enrollmentPause = startWait(ENROLLMENT_SPACING_MS);
    const backendUrl = findRecoveryDeploymentUrl();
    if (!backendUrl) return null;
    try {
      const grant = await obtainGrant(db, session, backendUrl, isCurrent);
      if (!isCurrent()) return null;
      this.cached = grant;
      return grant;
    } finally {
      if (!isCurrent()) await core.clearRecoveryUpload();
    }
  }

  private beginAnew(): void {
    this.forgetGrant().then(
      () => this.kick(),
      () => undefined,
    );
  }

  private forgetGrant(): Promise<void> {
    this.cached = null;
    // The next worker must not wait out this one's spacing.
    this.enrollmentPause = null;
    return core.clearRecoveryUpload();
  }

  /** Who is signed in now, with the test whether they still are; null when there is nobody to work for. */
  private beginWork(): { session: CompleteSession; isCurrent: IsCurrent } | null {
    const session = captureCompleteSession();
    if (!session) return null;
    const isCurrent = () => session.isCurrent() && !isSameSignIn(session, this.left);
    return isCurrent() ? { session, isCurrent } : null;
  }

  /** The server gives it to this installation and its worker, under whatever session he asked for it. */
  private grantOf(session: CompleteSession, leastLeftMs: number): RecoveryGrant | null {
    const grant = this.cached;
    return grant && isSameOwner(grant, session) && grant.expiresAt > officeTime.now() + leastLeftMs ? grant : null;
  }
}

export const attendanceRecoveryService = new AttendanceRecoveryService();
