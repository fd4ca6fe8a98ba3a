/*
 * Drives the import of an approved restore, one slice a call. Each call opens the restore afresh,
 * asks staging which phase the job is in, and then stores a manifest page, stores a few packs or
 * runs the later stages. Activation is a separate call that needs a transfer. Both share one busy
 * flag, so neither can run while the other does.
 */
import { crypto } from '#platform/crypto';
import { files } from '#platform/files';
import { convex } from '@/services/foundation/convex';
import { attendanceRecoveryService, boundedRecoveryCall } from '@/services/recovery';
import { demand, importScopeJson, type RestoreReceipt, type RestoreTransfer } from '@/services/recovery/formats';
import { phoneTime } from '@/utils/time';
import { restoreStagingClient } from '../staging';
import type { RestoreActivationReceipt, RestoreJobProgress, RestoreProgress } from '../types';
import { openRestoreImport, type RestoreImport, type RestoreImportDependencies } from './importContext';
import { lookUpExactReceipts } from './receiptLookup';
import { runStages } from './stages';

const PACKS_AT_ONCE = 3;
/**
 * Looked at only after a pack is stored, so each call stores at least one and may run past this
 * time. With packs of 3 seconds each, the second ends at 6000 ms and the call returns after two;
 * with packs of 1 second it returns after three.
 */
const DOWNLOAD_MS = 5000;
const STAGING_INVALID = 'recovery_restore_staging_invalid';

export type AttendanceRestoreImportService = ReturnType<typeof createAttendanceRestoreImportService>;

/**
 * Moves an approved restore on by one bounded slice a call. What it learns is in the staging database, so after any end
 * of the process the next call goes on from there.
 */
export function createAttendanceRestoreImportService(dependencies: RestoreImportDependencies) {
  const { now } = dependencies;
  let isBusy = false;

  /** Two calls at once are a mistake of the caller: the second is refused, not queued. */
  async function alone<T>(receipt: RestoreReceipt, work: (restore: RestoreImport) => Promise<T>): Promise<T> {
    // This stands before the try: inside it, a refused call would clear the flag of the call that
    // is still running.
    demand(!isBusy, 'recovery_restore_import_busy');
    isBusy = true;
    try {
      // The await is needed: without it, finally would clear the flag while the work still runs.
      return await work(await openRestoreImport(dependencies, receipt));
    } finally {
      isBusy = false;
    }
  }

  async function storeManifestPage(restore: RestoreImport, stored: number): Promise<RestoreJobProgress> {
    const { scope, staging, firstPage, step } = restore;
    // Opening the restore has already fetched the page after ordinal 0, so the first slice uses
    // that one and asks for no other.
    const page = stored === 0 ? firstPage : await restore.readManifestPage(stored);
    // A later page must describe the same scope as the first page of this call, or projects of two
    // different copies could end up in one manifest.
    demand(importScopeJson(page.scope) === importScopeJson(scope), 'recovery_restore_import_identity');
    return step(staging.appendManifest(scope, stored, page.items, page.nextAfterOrdinal));
  }

  async function storePacks({ scope, transfer, staging, step, readPack }: RestoreImport): Promise<RestoreJobProgress> {
    const deadline = now() + DOWNLOAD_MS;
    for (let stored = 1; ; stored += 1) {
      const wanted = await step(staging.next(scope));
      // While the phase is 'packs' there must be a pack left to fetch; none means that the staged
      // job contradicts itself.
      demand(wanted, STAGING_INVALID);
      const progress = await step(staging.appendPack(scope, wanted.ordinal, await readPack(wanted), transfer));
      if (stored === PACKS_AT_ONCE || now() >= deadline || progress.phase !== 'packs') return progress;
    }
  }

  return {
    advance: (receipt: RestoreReceipt) =>
      alone(receipt, async (restore): Promise<RestoreProgress> => {
        const { scope, staging, step } = restore;
        const job = await step(staging.begin(scope));
        if (job.phase === 'manifest') return storeManifestPage(restore, job.manifestProjects);
        if (job.phase === 'packs') return storePacks(restore);
        const stages = await runStages(restore, now);
        // The job read at the start may be out of date once the stages have run, so the progress
        // is read again before their results are laid over it.
        const after = await step(staging.read(scope));
        demand(after, STAGING_INVALID);
        return { ...after, ...stages };
      }),

    /** `confirmAuthority` asks the server once more, right before the ledger is written. */
    activate: (receipt: RestoreReceipt, confirmAuthority: () => Promise<RestoreTransfer>) =>
      alone(receipt, async ({ scope, transfer, staging }): Promise<RestoreActivationReceipt> => {
        // The transfer comes from the manifest page just fetched, not from the receipt that the
        // caller passed in.
        demand(transfer, 'recovery_restore_transfer_required');
        return staging.activateOnPhone(scope, transfer, confirmAuthority, now);
      }),
  };
}

export const attendanceRestoreImportService = createAttendanceRestoreImportService({
  authority: () => attendanceRecoveryService.getRestoreAuthority({ archiveRead: true }),
  database: () => boundedRecoveryCall(restoreStagingClient.getDb()),
  digest: (text) => crypto.sha256(text),
  availableBytes: () => files.availableBytes(),
  now: () => phoneTime.now(),
  action: (name, request) =>
    boundedRecoveryCall(convex.action(`attendanceRecoveryRestoreStorage:${name}`, { request })),
  lookup: lookUpExactReceipts,
});
