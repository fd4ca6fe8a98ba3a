import '@/services/recovery/testing/deployment';
import './phoneEngine';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { clock } from '#platform/clock';
import { crypto } from '#platform/crypto';
import { type SqliteConnection, sqlite } from '#platform/sqlite';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { convex } from '@/services/foundation/convex';
import { ION } from '@/services/offlineSync/testing';
import { attendanceRecoveryService } from '@/services/recovery';
import type { RestoreReceipt } from '@/services/recovery/formats';
import { signIn, withRecovery } from '@/services/recovery/testing';
import { attendanceRestoreService } from '../client';
import { openRestoreImport, type RestoreImport, type RestoreImportDependencies } from '../importing/importContext';
import { lookUpExactReceipts } from '../importing/receiptLookup';
import { initializeRestoreStaging } from '../staging/schema';
import type { Damage, OldVisit } from './oldPhone.scenario';

export type { Damage, OldVisit } from './oldPhone.scenario';

export const STAGING_KEY = '5a'.repeat(32);
const ROOM = 2 ** 31;
let opened = 0;

/** An empty staging file of its own. */
export async function openFreshStaging(): Promise<SqliteConnection> {
  opened += 1;
  const db = await sqlite.open(`restore_staging_${opened}.db`);
  await db.applyKey(STAGING_KEY);
  await initializeRestoreStaging(db);
  // It never outlives its test, so no write has to wait for the disk.
  await db.exec('PRAGMA synchronous = OFF');
  return db;
}

/**
 * This process is the new phone, beside old phones that are processes of their own. What it restores was exported from
 * a real ledger and core, and the backend is a real deployment.
 */
export function withRestores() {
  const world = withRecovery();
  const oldPhone = phoneProcesses<typeof import('./oldPhone.scenario')>(require.resolve('./oldPhone.scenario'));

  const dependencies = (database: SqliteConnection): RestoreImportDependencies => ({
    authority: () => attendanceRecoveryService.getRestoreAuthority({ archiveRead: true }),
    database: async () => database,
    digest: (text) => crypto.sha256(text),
    availableBytes: async () => ROOM,
    now: () => clock.now(),
    action: (name, request) => convex.action(`attendanceRecoveryRestoreStorage:${name}`, { request }),
    lookup: lookUpExactReceipts,
  });

  return {
    ...world,
    /** A phone on which the worker lived so, and of which all was copied. Answers the ledger's rows. */
    liveOnOldPhone: (visits: OldVisit[], { workerId = ION as string, damages = [] as Damage[] } = {}) =>
      oldPhone.run(newTemporaryPhoneFolder(), 'live', world.newSession(workerId), visits, damages),

    /** The worker signs in on this phone and asks for his newest copy. */
    async requestRestore(workerId: string = ION): Promise<RestoreReceipt> {
      await attendanceRecoveryService.clearForLogout();
      signIn(world.newSession(workerId));
      const { draft, receipt } = await attendanceRestoreService.read();
      if (draft && receipt && !receipt.transfer && receipt.status !== 'cancelled')
        await attendanceRestoreService.cancel(receipt);
      const { candidates } = await attendanceRestoreService.list(null);
      return attendanceRestoreService.request(candidates[0]!);
    },

    /** And the office agrees. */
    async approvedRestore(workerId: string = ION): Promise<RestoreReceipt> {
      const { restoreId } = await this.requestRestore(workerId);
      world.backend().controls.decideRestore({ restoreId, outcome: 'approved' });
      return (await attendanceRestoreService.read()).receipt!;
    },

    dependencies,
    /** The restore over its staging file, as every advance begins it. */
    openRestore: (database: SqliteConnection, receipt: RestoreReceipt) =>
      openRestoreImport(dependencies(database), receipt),
  };
}

/** Brings the whole copy into the staging file. */
export async function downloadCopy({ scope, transfer, staging, firstPage, readPack }: RestoreImport): Promise<void> {
  await staging.begin(scope);
  await staging.appendManifest(scope, 0, firstPage.items, firstPage.nextAfterOrdinal);
  for (let wanted = await staging.next(scope); wanted; wanted = await staging.next(scope)) {
    await staging.appendPack(scope, wanted.ordinal, await readPack(wanted), transfer);
  }
}

/** Repeats the steps of a stage until it is done, and answers its last progress. */
export async function finish<Progress extends { phase: string }>(
  step: () => Promise<Progress>,
  steps = 10_000,
): Promise<Progress> {
  for (let taken = 0; taken < steps; taken += 1) {
    const progress = await step();
    if (['indexed', 'checked', 'copied', 'materialized'].includes(progress.phase)) return progress;
  }
  throw new Error('The stage was never finished');
}
