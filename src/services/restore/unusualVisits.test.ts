/*
 * Restores attendance visits from an old phone whose database was left in an unusual state. Each
 * test lets visits live on the old phone, applies SQL damages to them, and then opens or runs an
 * approved restore. Two tests drive the stages by hand, in the order download, index, reconcile,
 * validate and, in one of them, import. The other two give the whole restore to the foreground
 * runner and look at its receipt. In the SQL, $entry and $session stand for the visit that a
 * damage names by its index.
 */
import { OTHER_SITE, SITE } from '@/services/offlineSync/testing';
import { attendanceRestoreForeground } from './runner';
import { downloadCopy, finish, type OldVisit, openFreshStaging, withRestores } from './testing';

const world = withRestores();

test('a visit with a photo, and one that was found again at a start, are known to the server by what the old phone sent', async () => {
  const photo = { manual_photo_uri: 'file:///documents/proof.jpg' };
  // Both visits were really sent, so that the server knows their operations before the statement
  // below makes the phone forget it.
  const sent = [
    { by: 'application', hoursAgo: 30, hours: 3, next: 'send', details: photo },
    { by: 'application', hoursAgo: 25, hours: 3, next: 'send', details: { recovered: 1 } },
  ] as const;
  // The server has both, but the old phone never heard of it.
  const statement = `
    UPDATE outbox_v2 SET state = 'pending', payload_hash = NULL, server_receipt_id = NULL, server_receipt_status = NULL,
      server_receipt_at = NULL WHERE entry_id = $entry;
    UPDATE time_entries_v2 SET status = 'pending', sync_state = 'pending', server_entry_id = NULL WHERE entry_id = $entry`;
  // The index in sent is also the index of the visit on the old phone, because these two come
  // first in the list there.
  const damages = sent.map((_, visit) => ({ visit, statement }));
  // The third visit is neither sent nor damaged. It shows that a lookup does not accept what the
  // server never got.
  await world.liveOnOldPhone([...sent, { by: 'application', hoursAgo: 20, hours: 3, details: photo }], { damages });

  const db = await openFreshStaging();
  const restore = await world.openRestore(db, await world.approvedRestore());
  const { staging, scope, lookup } = restore;
  await downloadCopy(restore);
  await finish(() => staging.indexNext(scope));
  const receipts = await finish(() => staging.reconcileNext(scope, (operations) => lookup({ operations }), Date.now));
  // A visit has two operations, so the two sent visits give 2 × 2 = 4 accepted and the third gives
  // 2 pending. A payload that was rebuilt differently from what the old phone sent would move some
  // of them to review.
  expect(receipts).toMatchObject({ accepted: 4, pending: 2, review: 0 });
  expect(await finish(() => staging.validateNext(scope))).toMatchObject({ valid: 12, review: 0 });
  await db.close();
});

test.each([
  ['another site', [OTHER_SITE]],
  ['another site and back', [OTHER_SITE, SITE]],
])('a visit that was moved to %s stands in the copies of both, and is restored once', async (_, moves) => {
  // SQL reads the right-hand sides from the row as it was before the update. The replace therefore
  // still finds the old project_id in the payload, although the same statement also changes that
  // column.
  const moveTo = (project: string) => `
    UPDATE sessions SET project_id = '${project}' WHERE session_id = $session;
    UPDATE time_entries_v2 SET project_id = '${project}' WHERE entry_id = $entry;
    UPDATE outbox_v2 SET payload_json = replace(payload_json, project_id, '${project}'), project_id = '${project}'
      WHERE entry_id = $entry`;
  // One damage for each move, all on visit 0. In the second case the visit goes to the other site
  // first and then returns to SITE.
  const damages = moves.map((project) => ({ visit: 0, statement: moveTo(project) }));
  const before = await world.liveOnOldPhone(
    [
      { by: 'application', hoursAgo: 30, hours: 3 },
      { by: 'application', hoursAgo: 20, hours: 2 },
    ],
    { damages },
  );
  const db = await openFreshStaging();
  const restore = await world.openRestore(db, await world.approvedRestore());
  const { staging, scope, lookup } = restore;
  await downloadCopy(restore);
  // The moved visit is in the copies of two sites, but the count must equal the number of records
  // the phone held before, so a second copy adds nothing.
  expect(await finish(() => staging.indexNext(scope))).toMatchObject({ recordCount: Object.keys(before).length });
  await finish(() => staging.reconcileNext(scope, (operations) => lookup({ operations }), Date.now));
  expect(await finish(() => staging.validateNext(scope))).toMatchObject({ valid: 8, review: 0 });
  await finish(() => staging.importLedgerNext(scope, Date.now));
  // The visit of 30 hours ago comes first by check-in and must stand at its last site: OTHER_SITE
  // in the first case, SITE in the second. The other visit was not moved.
  expect(await db.all('SELECT project_id FROM time_entries_v2 ORDER BY check_in_ts')).toEqual([
    { project_id: moves.at(-1) },
    { project_id: SITE },
  ]);
  await db.close();
});

test('a session whose visit the ledger has forgotten keeps nothing from being restored', async () => {
  // A visit that was interrupted goes after three months, its session stays.
  const statement = `
    DELETE FROM outbox_v2 WHERE entry_id = $entry;
    DELETE FROM time_entries_v2 WHERE entry_id = $entry;
    UPDATE sessions SET status = 'interrupted_local', check_out_ts = NULL WHERE session_id = $session`;
  await world.liveOnOldPhone(
    [
      { by: 'application', hoursAgo: 30, hours: 3, next: 'send' },
      { by: 'application', hoursAgo: 20, hours: 2 },
    ],
    { damages: [{ visit: 0, statement }] },
  );
  const options = { isForeground: () => true, onProgress: () => undefined };
  const end = await attendanceRestoreForeground.run(await world.approvedRestore(), 'restore', options);
  // The first visit has only its session left, so it adds nothing to the receipt. The one entry
  // and its two operations belong to the second visit, and the restore still completes.
  expect(end).toMatchObject({ stage: 'complete', receipt: { entries: 1, operations: 2 } });
});

test.each<[string, Partial<OldVisit>]>([
  ['that is over', { hours: 3, next: 'take' }],
  ['whose end only the core knows', { hours: 3, isArrivalTaken: true }],
  ['that the core alone knows to be cut', { isArrivalTaken: true }],
])('a visit %s is restored once, where the ledger has another name and moment of the arrival', async (_, visit) => {
  // Gives an assignment such as operation_id = 'recovered_' || operation_id.
  const rename = (column: string) => `${column} = 'recovered_' || ${column}`;
  const names = `${rename('operation_id')}, ${rename('idempotency_key')}`;
  // The arrival becomes 600 earlier in all three tables, and the new names agree between the
  // ledger, the outbox and the payload: operation_id on the right is still the old value, so the
  // prefix is added once in both places. json_replace changes only keys that exist, so a payload
  // without check_in does not gain one.
  const statement = `
    UPDATE sessions SET check_in_ts = check_in_ts - 600 WHERE session_id = $session;
    UPDATE time_entries_v2 SET ${names}, check_in_ts = check_in_ts - 600 WHERE entry_id = $entry;
    UPDATE outbox_v2 SET ${names},
      payload_json = json_replace(payload_json, '$.check_in', json_extract(payload_json, '$.check_in') - 600,
        '$.operation_id', 'recovered_' || operation_id) || ''
      WHERE entry_id = $entry`;
  // The case is spread last and adds the end, the next step or the taken arrival to a visit that
  // the core recorded.
  await world.liveOnOldPhone([{ by: 'core', hoursAgo: 20, ...visit }], { damages: [{ visit: 0, statement }] });
  const options = { isForeground: () => true, onProgress: () => undefined };
  const end = await attendanceRestoreForeground.run(await world.approvedRestore(), 'restore', options);
  // Were the two versions of the arrival taken for different visits, there would be two entries
  // here instead of one.
  expect(end).toMatchObject({ stage: 'complete', receipt: { entries: 1, operations: 2 } });
});
