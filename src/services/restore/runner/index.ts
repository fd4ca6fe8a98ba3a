/*
 * Gives the screen one way to look at a restore, run it, cancel it or free the phone from it. The
 * factory works on the dependencies it is handed, and the instance at the end binds them to the
 * native core, the live ledger, the restore client and the clock. Calls that change something pass
 * through one lock, while those that only look do not. What inspect reports is derived from the
 * ledger's hold, the saved draft and what was activated under its transfer.
 */
import { crypto } from '#platform/crypto';
import {
  acquireRestoreCaptureHold,
  holdsAttendance,
  readRestoreCaptureHold,
  releaseRestoreCaptureHold,
} from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { attendanceCoreModule as core } from '@/services/attendanceCore/module';
import { anchorServerTime } from '@/services/offlineSync/serverTimeAnchor';
import { attendanceRecoveryService } from '@/services/recovery';
import { demand, type RestoreDraft, type RestoreReceipt } from '@/services/recovery/formats';
import { restoreIntentKey } from '@/services/recovery/restoreClient';
import { readSignedInWorker } from '@/store/signedIn';
import { timers } from '@/utils/time';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { readActivatedRestore, restoreActivationTarget } from '../activation';
import { attendanceRestoreService } from '../client';
import { createRecoveryRestoreIntentStore } from '../client/intentStore';
import { attendanceRestoreImportService } from '../importing';
import { openLiveLedger } from '../liveLedger';
import type { RestoreActivationReceipt } from '../types';
import { cancelRestore, freePhone } from './cancel';
import { acquireCoreHold, releaseForgottenCoreHold } from './coreHold';
import { releaseEnded } from './endHolds';
import {
  HOLD_CHANGED,
  heldFor,
  holdScope,
  isOfSameOwner,
  type RestoreForegroundDependencies,
  watchedWork,
} from './request';
import { type RestoreMode, type RestoreRunOptions, runRestore } from './run';

export type { RestoreMode, RestoreRunOptions } from './run';
export type { RestoreForegroundStage } from './stage';

/**
 * The fields go together: heldFor comes with an empty draft and receipt and a paused phone, and
 * activation comes only when no hold is left.
 */
export interface RestoreSnapshot {
  draft: RestoreDraft | null;
  receipt: RestoreReceipt | null;
  /** Nothing can be recorded on this phone until the restore is complete or cancelled. */
  capturePaused: boolean;
  /** It was begun at another company or by a colleague: the worker who is signed in can only end the pause. */
  heldFor?: 'other_company' | 'colleague';
  /** The restore is complete: this phone's ledger is what the old phone's was. */
  activation?: RestoreActivationReceipt;
}

/** The only driver of a restore: it works while the worker watches, and never in the background. */
export function createAttendanceRestoreForeground(dependencies: RestoreForegroundDependencies) {
  // Belongs to one created foreground, so the lock covers the calls made through that object.
  let isBusy = false;

  async function alone<T>(work: () => Promise<T>): Promise<T> {
    // A second call is refused, not queued, and the first goes on undisturbed. No await lies
    // between this test and the assignment, so two calls cannot both pass.
    demand(!isBusy, 'recovery_restore_foreground_busy');
    isBusy = true;
    try {
      return await work();
    } finally {
      // Runs after a failure too; otherwise one paused run would keep out every later call.
      isBusy = false;
    }
  }

  return {
    async inspect(): Promise<RestoreSnapshot> {
      // The owner is asked after the ledger has answered, so he is the one signed in at that
      // moment.
      const [present, owner] = [await dependencies.local.read(), dependencies.owner()];
      // Somebody else's hold is answered here, before an authority is asked for. The company is
      // compared first: a hold of company A is 'other_company' to anyone at B, and 'colleague'
      // needs the same company with another worker.
      const other = present && owner && heldFor(present, owner);
      if (other) return { draft: null, receipt: null, capturePaused: true, heldFor: other };

      const authority = await dependencies.authority(false);
      // Looking does not depend on the foreground, but each step still fails once the authority is
      // no longer current.
      const { step } = watchedWork(authority, () => true);
      const { draft, receipt } = await step(dependencies.control.read());
      // Read again, because the hold may have come or gone during the waits since the first
      // reading.
      const hold = await step(dependencies.local.read());
      // A hold must agree in company, worker and key, and needs a saved draft. A missing receipt
      // is accepted, but one of another restore is not. The same worker with a new key passes
      // heldFor above and fails here.
      const isOurs =
        !hold || (isOfSameOwner(hold, authority) && draft && (!receipt || receipt.restoreId === hold.restoreId));
      demand(isOurs, HOLD_CHANGED);
      // While a hold is there, or before a transfer was written down, the activation is not looked
      // up.
      if (hold || !draft?.transfer) return { draft, receipt, capturePaused: hold !== null };
      const activated = await step(dependencies.activated(holdScope(authority, draft.transfer), draft.transfer));
      // What came with it has been sent and cleared since, or there was nothing: the phone is as ready as a new one.
      const isOver = activated && !(await step(dependencies.local.holdsAttendance()));
      if (isOver) return { draft: null, receipt: null, capturePaused: false };
      return { draft, receipt, capturePaused: false, ...(activated && { activation: activated.receipt }) };
    },

    run: (receipt: RestoreReceipt, mode: RestoreMode, options: RestoreRunOptions) =>
      alone(() => runRestore(dependencies, receipt, mode, options)),

    cancel: (receipt: RestoreReceipt, isForeground: () => boolean) =>
      alone(() => cancelRestore(dependencies, receipt, isForeground)),

    /** Whether nothing can be recorded, also without a connection. */
    isHeld: async () => (await dependencies.local.read()) !== null,

    /** It has attendance of its own, over which no copy can be laid. */
    isTaken: () => dependencies.local.holdsAttendance(),

    freePhone: (isForeground: () => boolean) => alone(() => freePhone(dependencies, isForeground)),

    releaseEnded: () => alone(() => releaseEnded(dependencies)),
  };
}

export const attendanceRestoreForeground = createAttendanceRestoreForeground({
  owner: readSignedInWorker,
  // The three abilities are demanded for a run alone, so looking and cancelling ask for none of
  // them.
  authority: (isForRun) =>
    attendanceRecoveryService.getRestoreAuthority(
      isForRun ? { archiveRead: true, transfer: true, captureHold: true } : {},
    ),
  control: attendanceRestoreService,
  importer: attendanceRestoreImportService,
  native: {
    read: core.getRecoveryRestoreHold,
    acquire: acquireCoreHold,
    release: core.releaseRecoveryRestoreHold,
    releaseForgotten: releaseForgottenCoreHold,
  },
  local: {
    read: async () => readRestoreCaptureHold(await openLiveLedger()),
    holdsAttendance: async () => holdsAttendance(await openLiveLedger()),
    acquire: (scope, check) => restoreActivationTarget.use((ledger) => acquireRestoreCaptureHold(ledger, scope, check)),
    // Acquiring passes on the caller's check, but releasing passes one that does nothing, so a
    // change of worker or screen does not stop it.
    release: (scope) =>
      restoreActivationTarget.use((ledger) => releaseRestoreCaptureHold(ledger, scope, () => undefined)),
  },
  activated: async (scope, transfer) =>
    readActivatedRestore(await openLiveLedger(), scope, transfer, (text) => crypto.sha256(text)),
  async canGoOn(hold) {
    const identity = await core.getDeviceIdentity();
    // Only a ready identity that names a different key counts as another key; one that is absent
    // or not ready does not rule the restore out.
    const hasOtherKey = identity?.status === 'ready' && identity.keyId && identity.keyId !== hold.installKeyId;
    const draft = await createRecoveryRestoreIntentStore(await openLiveLedger()).read(restoreIntentKey(hold));
    // The draft must also name this restore in its transfer. For a hold of restore r1 under key
    // k1, a draft with a transfer of r1 gives true while the key is k1 or unknown, and false once
    // the core is ready with k2.
    return !hasOtherKey && draft?.transfer?.restoreId === hold.restoreId;
  },
  async clockLag() {
    // The anchor comes first, so that the offset is read after the attempt to measure it.
    await anchorServerTime();
    return serverTimeOffsetService.currentOffsetMs();
  },
  // A timer ends the current task, which gives the screen its turn; a promise that is already
  // resolved would not.
  yield: () => new Promise((drawn) => timers.setTimeout(() => drawn(), 0)),
});
