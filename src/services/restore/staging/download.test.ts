/*
 * Drives the staging download and the stages after it against a staging database that is opened
 * anew for each test. The rows of the old phone are made once and shared, since the tests only
 * compare with them. The first test calls the staging methods by hand to reach their refusals; the
 * others let downloadCopy do the transfer and look at what later stages make of it. Refusals are
 * told apart by the error code, of which a part is enough to match.
 */
import type { SqliteConnection } from '#platform/sqlite';
import {
  acquireRestoreCaptureHold,
  releaseRestoreCaptureHold,
} from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import type { RecoveryRow } from '@/services/recovery/formats';
import type { RestoreImport } from '../importing/importContext';
import { openLiveLedger } from '../liveLedger';
import { createRestoreRecordReader } from '../records/recordReader';
import { downloadCopy, finish, openFreshStaging, withRestores } from '../testing';
import type { RestoreRecordRef } from '../types';

const world = withRestores();
/**
 * The live rows of the old phone, keyed by table and record id as in "table/id".
 */
let copied: Record<string, RecoveryRow>;
let db: SqliteConnection;
let restore: RestoreImport;

beforeAll(async () => {
  copied = await world.liveOnOldPhone([
    { by: 'application', hoursAgo: 30, hours: 7.31, next: 'send' },
    { by: 'application', hoursAgo: 20, hours: 8.12027777777778 },
  ]);
});
beforeEach(async () => {
  db = await openFreshStaging();
  restore = await world.openRestore(db, await world.approvedRestore());
});
afterEach(() => db.close());

/**
 * The order follows the stage gates: links are judged only after the receipts are checked, and
 * these only after the index is done.
 */
const finishStages = async ({ staging, scope, lookup }: RestoreImport) => {
  await finish(() => staging.indexNext(scope));
  await finish(() => staging.reconcileNext(scope, (operations) => lookup({ operations }), Date.now));
  await finish(() => staging.validateNext(scope));
  return finish(() => staging.importLedgerNext(scope, Date.now));
};

test('pages and packs are taken in their order, and what is there already changes nothing', async () => {
  const { staging, scope, firstPage } = restore;
  // By default the first page is sent as the last one too, so it has to list every project of the
  // scope.
  const append = (items = firstPage.items, after = 0) => staging.appendManifest(scope, after, items, null);
  expect(await staging.read(scope)).toBeNull();
  await expect(append()).rejects.toThrow('recovery_restore_import_not_started');
  const begun = await staging.begin(scope);
  expect(await staging.begin(scope)).toEqual(begun);
  // The restore id is the same, but the stored identity covers the whole scope, so a shifted cut
  // is refused instead of resumed.
  await expect(staging.begin({ ...scope, sourceCut: scope.sourceCut + 1 })).rejects.toThrow('import_identity');

  // Without its first item the page no longer starts at ordinal 1 or, if nothing is left, ends
  // short of the project count. It fails before a transaction is opened.
  await expect(append(firstPage.items.slice(1))).rejects.toThrow('recovery_restore_manifest_invalid');
  // The items keep a valid shape, so only the hash over the whole list can tell the change.
  const changed = firstPage.items.map((item) => ({ ...item, verifiedAt: item.verifiedAt + 1 }));
  await expect(append(changed)).rejects.toThrow('recovery_restore_inventory_hash');
  // The hash is compared after the rows were inserted. That the job is as it was begun shows that
  // they were rolled back.
  expect([await staging.read(scope), await staging.next(scope)]).toEqual([begun, null]);
  const listed = await append();
  expect(await append()).toEqual(listed);
  // Once the list is complete, a page is compared with the stored items, hence a conflict here and
  // no hash error.
  await expect(append(changed)).rejects.toThrow('recovery_restore_manifest_conflict');
  await expect(staging.indexNext(scope)).rejects.toThrow('recovery_restore_download_incomplete');

  const first = (await staging.next(scope))!;
  const pack = (await restore.readPack(first)) as { plaintext: string };
  const tampered = { ...pack, plaintext: pack.plaintext.replace('"version":1', '"version":2') };
  await expect(staging.appendPack(scope, first.ordinal, tampered)).rejects.toThrow('recovery_restore_pack_invalid');
  const stored = await staging.appendPack(scope, first.ordinal, pack);
  expect([stored.packCount, await staging.appendPack(scope, first.ordinal, pack)]).toEqual([1, stored]);
  await downloadCopy(restore);
  // A stored pack is recognised before phase and cursor are looked at, so a late repeat still gets
  // the progress.
  expect(await staging.appendPack(scope, first.ordinal, pack)).toMatchObject({ phase: 'downloaded' });
});

test('the index leads to the newest version of every row of the old ledger', async () => {
  const { staging, scope } = restore;
  await downloadCopy(restore);
  const { processedRecords, recordCount } = await finish(() => staging.indexNext(scope));
  // Packs may hold several versions of a row, while the index keeps one reference for it.
  expect(processedRecords).toBeGreaterThan(recordCount);
  const refs = await db.all<RestoreRecordRef>('SELECT * FROM restore_record_refs_v1');
  const reader = createRestoreRecordReader(db, scope, world.dependencies(db).digest);
  const found = await Promise.all(refs.map((ref) => reader.read(ref)));
  const rows = found.filter(({ deleted }) => !deleted);
  expect(Object.fromEntries(rows.map(({ ref, row }) => [`${ref.source_table}/${ref.record_id}`, row]))).toEqual(copied);

  const [ref, other] = refs;
  await expect(reader.read({ ...ref!, record_offset: other!.record_offset })).rejects.toThrow('reference_invalid');
  // The restore job stays and still says that all is downloaded, so indexing starts over and then
  // misses the packs.
  await db.exec('DELETE FROM restore_index_jobs_v1; DELETE FROM restore_record_refs_v1; DELETE FROM restore_packs_v1');
  await expect(staging.indexNext(scope)).rejects.toThrow('recovery_restore_index_pack_missing');
});

test('another copy takes the place of one that was given up, but not once attendance is held for that', async () => {
  const ledger = await openLiveLedger();
  await downloadCopy(restore);
  await finishStages(restore);
  const { companyId, workerId, installKeyId, restoreId } = restore.scope;
  const hold = { companyId, workerId, installKeyId, restoreId, candidateHash: 'a'.repeat(64) };
  const isCurrent = () => undefined;
  await acquireRestoreCaptureHold(ledger, hold, isCurrent);

  // While the hold stands, beginning this restore leaves the staging file as it is. The candidate
  // of the first restore therefore remains and blocks the new one at a later stage, not during the
  // download.
  const next = await world.openRestore(db, await world.approvedRestore());
  await downloadCopy(next);
  await expect(finishStages(next)).rejects.toThrow('recovery_restore_candidate_exists');

  await releaseRestoreCaptureHold(ledger, hold, isCurrent);
  // With the hold released, beginning empties the file first, which is why a single job is left at
  // the end.
  const last = await world.openRestore(db, await world.approvedRestore());
  await downloadCopy(last);
  expect(await finishStages(last)).toMatchObject({ phase: 'copied', copied: Object.keys(copied).length });
  expect(await db.all('SELECT restore_id FROM restore_jobs_v1')).toEqual([{ restore_id: last.scope.restoreId }]);
});
