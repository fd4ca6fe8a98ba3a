/*
 * Activates a restored candidate on the ledger of a phone and checks both the full result and the
 * refusals that must leave the ledger empty. One candidate is built for the whole run and shared,
 * so a case that needs altered data works on a copy of its staging database. Around each test of
 * the first group a capture hold is taken and released, and the activation record is deleted so
 * that the next test does not find an earlier receipt. The last test activates into a ledger
 * migrated from an old schema.
 */
import { readFileSync } from 'node:fs';
import { clock } from '#platform/clock';
import { crypto } from '#platform/crypto';
import type { SqliteConnection } from '#platform/sqlite';
import { OfflineV2SqliteClient, offlineV2SqliteClient } from '@/database/offlineV2';
import {
  acquireRestoreCaptureHold,
  readRestoreCaptureHold,
  releaseRestoreCaptureHold,
} from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { RECOVERY_EXPORT_SOURCES } from '@/database/offlineV2/schema/recoveryExport';
import { provenOwner, writeLedger } from '@/database/offlineV2/testing/oldLedgers';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { storageOf } from '@/platform/node/storageOf';
import { createRestoreStaging } from '../staging';
import { withRestores } from '../testing';
import {
  buildCandidate,
  confirmCandidate,
  copyOfStaging,
  type RestoredCandidate,
  sealCandidate,
} from '../testing/candidate';
import { readActivatedRestore, restoreActivationKey, restoreActivationTarget } from '.';

const world = withRestores();
/**
 * The order matters: the export sources come first and the journal last, and the tests read
 * `countRows` by position.
 */
const TABLES = [...RECOVERY_EXPORT_SOURCES.map(({ table }) => table), 'operation_journal_v2'];
const OLDEST_LEDGER = 'src/database/offlineV2/migrations/fixtures/v10.sql';
/**
 * 2^40 bytes, one tebibyte, so the checks for room pass unless a test lowers it.
 */
const ROOM = 2 ** 40;
const digest = (text: string) => crypto.sha256(text);
const unwatched = () => undefined;
let candidate: RestoredCandidate;

beforeAll(async () => {
  // Three visits, the last without hours and so still open. It is the one that activation must
  // turn into a historical interruption.
  await world.liveOnOldPhone([
    { by: 'application', hoursAgo: 48, hours: 8.1234567, next: 'send' },
    { by: 'core', hoursAgo: 20, hours: 5.3 },
    { by: 'core', hoursAgo: 2 },
  ]);
  // Activation reads the seal, so the candidate has to be built, confirmed and sealed in this
  // order before any test starts.
  candidate = await buildCandidate(world, await world.approvedRestore());
  await confirmCandidate(candidate);
  await sealCandidate(candidate);
});

/**
 * The same five fields from which activation makes its own hold, so the hold taken in `beforeEach`
 * is the one it looks for.
 */
const holdOf = ({ scope, transfer }: RestoredCandidate) => {
  const { companyId, workerId, installKeyId, restoreId } = scope;
  return { companyId, workerId, installKeyId, restoreId, candidateHash: transfer.candidateHash };
};

/**
 * Each field replaces one input of an activation that would otherwise succeed, so a test names
 * only what goes wrong.
 */
interface Circumstances {
  staging?: SqliteConnection;
  confirmed?: object;
  now?(): number;
  availableBytes?(): number;
}

function activate(target: SqliteConnection, circumstances: Circumstances = {}) {
  const { scope, transfer, database } = candidate;
  const { staging = database, confirmed, now = () => clock.now(), availableBytes = () => ROOM } = circumstances;
  const restore = createRestoreStaging(staging, { digest, isCurrent: () => true, availableBytes });
  // The authority answers with the transfer itself, overlaid by `confirmed`. Left out, it confirms
  // the transfer unchanged; `{ transferredAt: 5 }` makes it answer with another one.
  return restore.activateCandidate(scope, transfer, target, async () => ({ ...transfer, ...confirmed }), now);
}

async function countRows(ledger: SqliteConnection): Promise<number[]> {
  const counts: number[] = [];
  for (const table of TABLES) {
    counts.push((await ledger.first<{ n: number }>(`SELECT count(*) AS n FROM ${table}`))!.n);
  }
  return counts;
}

describe('the ledger of this phone', () => {
  const NOTHING = [0, 0, 0, 0, 0];
  const hold = () => holdOf(candidate);
  let ledger: SqliteConnection;

  beforeEach(async () => {
    ledger = await offlineV2SqliteClient.getDb();
    await restoreActivationTarget.use((target) => acquireRestoreCaptureHold(target, hold(), unwatched));
  });
  afterEach(async () => {
    await releaseRestoreCaptureHold(ledger, hold(), unwatched);
    await ledger.run('DELETE FROM schema_meta WHERE key = ?', [restoreActivationKey(hold())]);
  });

  test('stays empty and held whenever room runs out, then holds everything, and a repeat changes nothing', async () => {
    // The number of checks for room that pass before only 1000 bytes are reported. With 0 the
    // first check fails; with 7 the eighth does, when more of the activation has been done. Each
    // attempt must leave no rows and the hold as it was.
    for (const suffices of [0, 1, 7, 12]) {
      let asked = 0;
      const availableBytes = () => (asked++ < suffices ? ROOM : 1000);
      const attempt = restoreActivationTarget.use((target) => activate(target, { availableBytes }));
      await expect(attempt).rejects.toThrow('recovery_restore_storage_reserve');
      expect([await countRows(ledger), await readRestoreCaptureHold(ledger)]).toEqual([NOTHING, hold()]);
    }

    const receipt = await restoreActivationTarget.use((target) => activate(target));
    // The 6 operations are 5 from the outbox and 1 added for the interruption of the open visit.
    expect(receipt).toMatchObject({ status: 'activated', entries: 3, operations: 6, historicalInterruptions: 1 });
    const restored = await countRows(ledger);
    // Sessions, entries and operations, in the order of `TABLES`.
    expect(restored.slice(0, 3)).toEqual([3, 3, 6]);
    expect(await readRestoreCaptureHold(ledger)).toEqual(hold());
    const { transfer } = candidate;
    expect(await readActivatedRestore(ledger, hold(), transfer, digest)).toEqual({ receipt, transfer });

    // The second run finds the stored receipt and answers it, so the counts below must not have
    // moved.
    expect(await restoreActivationTarget.use((target) => activate(target))).toEqual(receipt);
    expect(await countRows(ledger)).toEqual(restored);
    // Asking with another worker's identity has to fail as a conflict, not answer that there is no
    // receipt.
    const other = { ...hold(), workerId: 'other' };
    await expect(readActivatedRestore(ledger, other, transfer, digest)).rejects.toThrow('activation_conflict');
  });

  test('is lent to one user at a time', async () => {
    await restoreActivationTarget.use(async (target) => {
      expect(target).not.toBe(ledger);
      // A second use while the first is still running is refused at once; it does not wait for its
      // turn.
      await expect(restoreActivationTarget.use(async () => undefined)).rejects.toThrow('activation_busy');
    });
  });

  // The circumstances are functions because the table is evaluated before `beforeAll` has set
  // `candidate`.
  test.each<[string, () => Promise<Circumstances>]>([
    ['recovery_restore_activation_clock', async () => ({ now: () => candidate.transfer.transferredAt - 1 })],
    ['recovery_restore_authority_changed', async () => ({ confirmed: { transferredAt: 5 } })],
    [
      'recovery_restore_candidate_changed',
      async () => {
        const staging = await copyOfStaging(candidate.database);
        // Changes hours but no row counts, so only a check of the content can notice it.
        await staging.exec('UPDATE time_entries_v2 SET hours_worked = 24 WHERE check_out_ts IS NOT NULL');
        return { staging };
      },
    ],
  ])('stays empty with %s', async (code, arrange) => {
    const circumstances = await arrange();
    await expect(restoreActivationTarget.use((target) => activate(target, circumstances))).rejects.toThrow(code);
    expect(await countRows(ledger)).toEqual(NOTHING);
  });
});

test('a ledger that an old version of the application began takes the restored visits too', async () => {
  const storage = storageOf(newTemporaryPhoneFolder());
  await writeLedger(storage, readFileSync(OLDEST_LEDGER, 'utf8'));
  const client = new OfflineV2SqliteClient({
    storage: () => storage,
    migratePlaintext: true,
    legacyTenantScopeDependencies: provenOwner,
  });
  const ledger = await client.getDb();
  // Activation accepts only empty tables, so the rows that the old ledger brought are removed.
  // `reverse` works in place, hence the copy: `TABLES` must keep its order.
  for (const table of [...TABLES].reverse()) await ledger.exec(`DELETE FROM ${table}`);
  await acquireRestoreCaptureHold(ledger, holdOf(candidate), unwatched);
  expect(await activate(ledger)).toMatchObject({ entries: 3, operations: 6 });
  await client.destroy();
});
