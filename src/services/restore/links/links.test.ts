/*
 * Builds the ledger of an old phone, downloads it into fresh staging, asks the server about its
 * operations and then checks the links between its rows. The first test damages single visits by
 * SQL and compares the issues found with the table of damages. The second lets office decisions
 * arrive between the checks and follows the copy into the new ledger. Both share db and restore,
 * which openRestore sets, so it has to run before askServer and checkLinks.
 */
import type { SqliteConnection } from '#platform/sqlite';
import type { RecoveryRow } from '@/services/recovery/formats';
import type { RestoreImport } from '../importing/importContext';
import { downloadCopy, finish, type OldVisit, openFreshStaging, withRestores } from '../testing';

const world = withRestores();
let db: SqliteConnection;
let restore: RestoreImport;
afterEach(() => db.close());

/**
 * The phone's ledger must be filled before this is called, as the copy is downloaded here.
 * Indexing comes last because it works on the downloaded packs.
 */
async function openRestore(): Promise<void> {
  db = await openFreshStaging();
  restore = await world.openRestore(db, await world.approvedRestore());
  await downloadCopy(restore);
  await finish(() => restore.staging.indexNext(restore.scope));
}

const askServer = () =>
  finish(() => restore.staging.reconcileNext(restore.scope, (operations) => restore.lookup({ operations }), Date.now));
const checkLinks = () => finish(() => restore.staging.validateNext(restore.scope));

/** The place of the damaged visit, what was done to its rows, and what is found wrong with them. */
const DAMAGES: [visit: number, statement: string, ...issues: string[]][] = [
  [
    1,
    'UPDATE sessions SET check_out_ts = check_out_ts + 1 WHERE session_id = $session',
    'checkin_create: different_visit_times',
    'checkout_update: different_visit_times',
    'sessions: session_without_valid_visit',
    'time_entries_v2: different_visit_times',
  ],
  [
    2,
    `UPDATE sessions SET check_out_ts = check_out_ts + 1 WHERE session_id = $session;
     UPDATE time_entries_v2 SET check_out_ts = check_out_ts + 1 WHERE entry_id = $entry`,
    'checkout_update: different_checkout_time',
    'sessions: session_without_valid_visit',
    'time_entries_v2: missing_checkout_operation',
  ],
  [
    3,
    "DELETE FROM outbox_v2 WHERE entry_id = $entry AND event_type = 'checkout_update'",
    'checkout_update: operation_needs_review',
    'sessions: session_without_valid_visit',
    'time_entries_v2: missing_checkout_operation',
  ],
  [
    4,
    "UPDATE time_entries_v2 SET idempotency_key = 'other' WHERE entry_id = $entry",
    'checkin_create: different_checkin_operation',
    'sessions: session_without_valid_visit',
    'time_entries_v2: different_checkin_operation',
  ],
  [
    5,
    'UPDATE time_entries_v2 SET hours_worked = -1 WHERE entry_id = $entry',
    'sessions: session_without_valid_visit',
    'time_entries_v2: invalid_closed_visit',
  ],
  [
    6,
    `UPDATE outbox_v2 SET payload_json = replace(payload_json, 'check_in', 'checkIn')
      WHERE entry_id = $entry AND event_type = 'checkin_create'`,
    'checkin_create: ambiguous_operation_identity',
    'sessions: session_without_valid_visit',
    'time_entries_v2: ambiguous_operation_identity',
  ],
  [
    8,
    'UPDATE native_checkout_claims_v2 SET native_transition_id = NULL WHERE entry_id = $entry',
    'native_checkout_claims_v2: missing_native_transition',
  ],
];

test('a damaged visit is held back with the reason, and its neighbours are not', async () => {
  // Check-ins lie 60, 55 and so on down to 25 hours back and last 3 hours, so the visits do not
  // overlap. They take the places 0 to 7, and the visit of the core, 6 hours back, takes place 8.
  // Places 0 and 7 stay undamaged and must raise nothing.
  const visits = Array.from(
    { length: 8 },
    (_, index): OldVisit => ({ by: 'application', hoursAgo: 60 - index * 5, hours: 3 }),
  );
  const damages = DAMAGES.map(([visit, statement]) => ({ visit, statement }));
  await world.liveOnOldPhone([...visits, { by: 'core', hoursAgo: 6, hours: 1.5, next: 'take' }], { damages });
  await openRestore();
  await askServer();
  // The expected number is the sum of the listed issues: 4 + 3 + 3 + 3 + 2 + 3 + 1 = 19. An issue
  // at an undamaged neighbour would raise it.
  expect(await checkLinks()).toMatchObject({ review: DAMAGES.flatMap(([, , ...issues]) => issues).length });

  const issues = await db.all<{ table: string; id: string; reason: string }>(
    `SELECT source_table AS "table", record_id AS id, reason FROM restore_links_v1 WHERE outcome = 'review'`,
  );
  const copy = await copiedRows();
  // Issues name records by id, so the place of a visit is won back from the order of the
  // check-ins, and the session id leads from any of its rows to that place.
  const places = Object.values(copy)
    .filter((row) => 'date_key' in row)
    .sort((one, other) => Number(one.check_in_ts) - Number(other.check_in_ts))
    .map(({ session_id }) => session_id);
  const found = issues.map(({ table, id, reason }) => {
    const row = copy[`${table}/${id}`]!;
    return [places.indexOf(row.session_id!), `${row.event_type ?? table}: ${reason}`];
  });
  // sort() compares the pairs as text, such as '1,checkin_create: ...'. DAMAGES must therefore
  // stand in the order of the visits, with the issues of a visit in alphabetical order. A place of
  // 10 would sort before 2.
  expect(found.sort()).toEqual(DAMAGES.flatMap(([visit, , ...reasons]) => reasons.map((reason) => [visit, reason])));
  // One issue is enough to hold the import of the whole ledger, sound visits included.
  await expect(restore.staging.importLedgerNext(restore.scope, Date.now)).rejects.toThrow('links_need_review');
});

/** The newest version of each record, deleted ones too. */
async function copiedRows(): Promise<Record<string, RecoveryRow>> {
  // The refs hold no row themselves. An offset of 3 gives the path $.records[3].record within the
  // plaintext of the pack.
  const refs = await db.all<{ table: string; id: string; text: string }>(
    `SELECT ref.source_table AS "table", ref.record_id AS id,
        json_extract(pack.plaintext, '$.records[' || ref.record_offset || '].record') AS text
      FROM restore_record_refs_v1 AS ref JOIN restore_packs_v1 AS pack USING (restore_id, pack_id)`,
  );
  return Object.fromEntries(refs.map(({ table, id, text }) => [`${table}/${id}`, JSON.parse(text)]));
}

test('what the office decides while the copy is checked is taken over, one decision after the other', async () => {
  const { controls } = world.backend();
  await world.liveOnOldPhone([
    // The server takes no check-in that is as old as that without a person.
    { by: 'application', hoursAgo: 40 * 24, hours: 3.3, next: 'send' },
    { by: 'application', hoursAgo: 39 * 24, hours: 4.4, next: 'send' },
    { by: 'application', hoursAgo: 30, hours: 8.12027777777778, next: 'send' },
    { by: 'application', hoursAgo: 20, hours: 2.2 },
  ]);
  await openRestore();
  // The server is asked first, since the link check reads the receipts. Four visits have 8
  // operations: the two old ones need review (4), the third was accepted (2), the last was not
  // sent (2). The 8 links in review are the check-in, check-out, visit and session of both old
  // visits.
  expect([await askServer(), await checkLinks()]).toMatchObject([
    { accepted: 2, pending: 2, review: 4 },
    { review: 8 },
  ]);

  const [checkInOfFirst] = controls.listReviews().map(({ operation }) => Number(operation.payload.check_in));
  // Both operations of a visit carry its check-in, so the comparison picks out one visit: with
  // isFirst the one named above, without it the other.
  const decide = (decision: 'adopt_phone' | 'keep_official', isFirst: boolean) => {
    for (const { _id, operation } of controls.listReviews()) {
      if ((operation.payload.check_in === checkInOfFirst) === isFirst)
        controls.resolveReview({ receiptId: _id, decision });
    }
  };
  decide('adopt_phone', true);
  expect(await askServer()).toMatchObject({ review: 2, resolved_by_review: 2 });
  // A single step and not a finished run, so that the next decisions fall into the middle of a
  // check.
  expect(await restore.staging.validateNext(restore.scope)).toMatchObject({ phase: 'checking', processed: 10 });
  decide('keep_official', false);
  expect(await askServer()).toMatchObject({ review: 0, resolved_by_review: 4 });
  // Four visits with a check-in, a check-out, a visit row and a session make 16 valid links, so
  // nothing from the interrupted check is left over.
  expect(await checkLinks()).toMatchObject({ review: 0, valid: 16 });

  await finish(() => restore.staging.importLedgerNext(restore.scope, Date.now));
  // Rounding to nine digits turns 8.12027777777778 into 8.120277778. With DISTINCT, two operations
  // in the same state give one word, so a visit whose operations differ would show up as a list.
  const visits = await db.all(
    `SELECT round(hours_worked, 9) AS hours, status, sync_state, needs_review, server_entry_id IS NOT NULL AS isKnown,
        (SELECT group_concat(DISTINCT state) FROM outbox_v2 AS o WHERE o.entry_id = e.entry_id) AS operations
      FROM time_entries_v2 AS e ORDER BY check_in_ts`,
  );
  // Adopting the phone's version and keeping the official one are expected to leave the same local
  // state.
  const reviewed = {
    status: 'pending',
    sync_state: 'resolved_by_review',
    needs_review: 0,
    operations: 'resolved_by_review',
  };
  expect(visits).toMatchObject([
    { hours: 3.3, ...reviewed },
    { hours: 4.4, ...reviewed },
    { hours: 8.120277778, status: 'synced', sync_state: 'synced', isKnown: 1, operations: 'done' },
    { hours: 2.2, status: 'pending', sync_state: 'pending', isKnown: 0, operations: 'pending' },
  ]);
});
