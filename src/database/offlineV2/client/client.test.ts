/*
 * Runs the client of the offline V2 ledger against files in a temporary phone folder, with storage
 * faults set on demand. Most cases write a ledger from a fixture, spoil its file, key or fence,
 * and open it through a client. They then check what the opened ledger holds, what was moved aside
 * and what was reported. Bytes are changed while no client has the file open, which is why clients
 * are destroyed first. A further client on the same phone plays the next start of the app.
 */
import { copyFileSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SqliteConnection } from '#platform/sqlite';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { StorageFaults } from '@/platform/node/storageFaults';
import { storageOf } from '@/platform/node/storageOf';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { acquireRestoreCaptureHold } from '../controlRecords';
import { provenOwner, readUnsentWork, writeLedger } from '../testing/oldLedgers';
import { OFFLINE_V2_ENCRYPTION_PROFILE, OfflineV2SqliteClient, type OfflineV2SqliteClientOptions } from '.';

const fixture = (version: number) => readFileSync(join(__dirname, `../migrations/fixtures/v${version}.sql`), 'utf8');

type Form = 'encrypted' | 'plaintext';

/**
 * The storage, faults and reports belong to the phone, so what one client leaves behind is met by
 * the next. The form decides just how look opens the file; the ledger itself is written by the
 * test. A folder can be given to set up a phone over files that exist.
 */
function newPhone(form: Form = 'encrypted', folder = newTemporaryPhoneFolder()) {
  const faults = new StorageFaults(() => undefined);
  const storage = storageOf(folder, faults);
  const reports: { message: string; [name: string]: unknown }[] = [];
  const client = (options: OfflineV2SqliteClientOptions = {}) =>
    new OfflineV2SqliteClient({
      storage: () => storage,
      migratePlaintext: true,
      legacyTenantScopeDependencies: provenOwner,
      // The context is spread beside the message, so that a test can match its fields directly.
      report: (message, context) => reports.push({ message, ...context }),
      ...options,
    });
  const { keyAlias, keychainService: service } = OFFLINE_V2_ENCRYPTION_PROFILE;
  const key = () => storage.secureStore.getItem(keyAlias, { service });
  return {
    folder,
    faults,
    reports,
    storage,
    client,
    key,
    setKey: (value: string) => storage.secureStore.setItem(keyAlias, value, { service }),
    // The key has a copy under an alias and a service of its own. Both entries have to go for the
    // key to count as lost.
    async forgetKey() {
      await storage.secureStore.deleteItem(keyAlias, { service });
      await storage.secureStore.deleteItem(`${keyAlias}.copy`, { service: `${service}.copy` });
    },
    file: (name: string) => join(folder, 'databases', name),
    // Overwrites length bytes beginning at from: tear(100, 3000) changes bytes 100 to 3099 and
    // keeps the rest.
    tear(from: number, length: number) {
      const path = join(folder, 'databases', 'offline_v2.db');
      writeFileSync(path, readFileSync(path).fill(0xa5, from, from + length));
    },
    quarantined: () =>
      readdirSync(join(folder, 'databases'))
        .filter((name) => /\.corrupt\.\d+$/.test(name))
        .sort(),
    /** The ledger as it lies there, past the client. */
    async look<T>(read: (db: SqliteConnection) => Promise<T>): Promise<T> {
      const db = await storage.sqlite.open('offline_v2.db');
      // A fixed key and not the one from the key store, so the ledger can still be read after a
      // test has damaged or replaced the stored key.
      if (form === 'encrypted') await db.applyKey('7e'.repeat(32));
      const found = await read(db);
      await db.close();
      return found;
    },
  };
}

const unsentIds = async (db: SqliteConnection) => (await readUnsentWork(db)).map((work) => work.outbox_id);
/**
 * The rows of sqlite_master are included, so that a change of the schema shows up as well as one
 * of the data.
 */
const dump = async (db: SqliteConnection) => [
  await db.all("SELECT * FROM schema_meta WHERE key = 'schema_version'"),
  await db.all('SELECT * FROM sessions'),
  await db.all('SELECT * FROM time_entries_v2'),
  await db.all('SELECT * FROM outbox_v2'),
  await db.all('SELECT type, name, sql FROM sqlite_master'),
];

type Phone = ReturnType<typeof newPhone>;
/**
 * Writes the quarantine record beside the ledger. Without a change it names a file ending in
 * .corrupt.17 that was not created; fields in change replace the defaults, because they are spread
 * last.
 */
const fence = (phone: Phone, change: object) =>
  writeFileSync(
    `${phone.file('offline_v2.db')}.quarantine.json`,
    JSON.stringify({
      ...{ version: 1, databasePath: phone.file('offline_v2.db') },
      ...{ quarantinePath: `${phone.file('offline_v2.db')}.corrupt.17`, status: 'relocated', ...change },
    }),
  );

test.each<[string, (phone: Phone) => unknown, object]>([
  [
    'a newer schema',
    (phone) => phone.look((db) => db.exec("UPDATE schema_meta SET value = '32' WHERE key = 'schema_version'")),
    { message: 'OfflineV2 schema version 32 is newer than app-supported 31. OTA downgrade blocked.' },
  ],
  ['a damaged key', (phone) => phone.setKey('12'), { code: 'key_invalid' }],
  ['a fence whose file is gone', (phone) => fence(phone, {}), { message: 'offline_v2_quarantine_incomplete' }],
  [
    'a fence that points elsewhere',
    (phone) => fence(phone, { quarantinePath: '/etc/passwd', status: 'recovered' }),
    { message: 'offline_v2_quarantine_incomplete' },
  ],
])('%s is refused, and the ledger stays as it was', async (_, spoil, refusal) => {
  const phone = newPhone();
  await writeLedger(phone.storage, fixture(25));
  await spoil(phone);
  // Taken after the spoiling, so the comparison at the end asks whether the refused openings
  // altered anything, not whether the ledger was sound.
  const before = [await phone.look(dump), await phone.key()];
  const client = phone.client();
  await expect(client.getDb()).rejects.toMatchObject(refusal);
  // The second call shows that a refusal is no passing state: the first one has not changed
  // anything that would let the next through.
  await expect(client.getDb()).rejects.toMatchObject(refusal);
  expect([await phone.look(dump), await phone.key()]).toEqual(before);
});

test('a disk that fills up during an upgrade stops it at the last whole step, and the next open goes on from there', async () => {
  const phone = newPhone();
  await writeLedger(phone.storage, fixture(10));
  // The fault strikes at the write that mentions this index. The upgrade from version 10 has then
  // stored 24, and a step that was begun but not finished must not raise that number.
  phone.faults.set([{ store: 'databases', operation: 'write', matching: 'idx_safety_outbox_local', effect: 'full' }]);
  await expect(phone.client().getDb()).rejects.toThrow('SQLITE_FULL');
  expect(await phone.look((db) => db.first("SELECT value FROM schema_meta WHERE key = 'schema_version'"))).toEqual({
    value: '24',
  });
  phone.faults.set([]);
  // A new client on the freed disk has to take up the upgrade from version 24 and still bring both
  // unsent operations along.
  const client = phone.client();
  expect(await unsentIds(await client.getDb())).toEqual(['outbox_2', 'outbox_3']);
  await client.destroy();
});

test('callers share one opening; a client destroyed meanwhile publishes nothing and can open again', async () => {
  const client = newPhone().client();
  // Not awaited yet, so that destroy comes while both calls are under way. allSettled takes up
  // their rejections, which would otherwise go unhandled.
  const overtaken = Promise.allSettled([client.getDb(), client.getDb()]);
  await client.destroy();
  const again = client.getDb();
  expect((await overtaken).map((outcome) => outcome.status)).toEqual(['rejected', 'rejected']);
  // The same connection object is expected, not merely one to the same file.
  expect(await client.getDb()).toBe(await again);
  await client.destroy();
});

test('finished rows that the native core filed under its own name go, the others stay', async () => {
  const phone = newPhone();
  await writeLedger(phone.storage, fixture(30));
  // Both visits get the native name and the sync state 'synced', so the outbox decides. The
  // operations of entry_1 are done and its session goes; entry_2 has a dead letter, which still
  // counts as unsent, and stays with session_2.
  await phone.look((db) =>
    db.exec(`UPDATE sessions SET worker_id = 'native_attendance_core';
      UPDATE time_entries_v2 SET worker_id = 'native_attendance_core', sync_state = 'synced';
      UPDATE outbox_v2 SET worker_id = 'native_attendance_core', state = 'done' WHERE entry_id = 'entry_1';
      UPDATE outbox_v2 SET worker_id = 'native_attendance_core', state = 'dead_letter' WHERE entry_id = 'entry_2'`),
  );
  const client = phone.client();
  const db = await client.getDb();
  expect(await db.all('SELECT session_id FROM sessions')).toEqual([{ session_id: 'session_2' }]);
  expect(await unsentIds(db)).toEqual(['outbox_3']);
  await client.destroy();
});

/** Overwrites a page of a table, as a dying flash chip does. Answers the file as it was. */
async function damageTable(phone: Phone, table: string, where = 0.5): Promise<Buffer> {
  const leaves = await phone.look((db) =>
    db.all<{ page: number }>("SELECT pageno AS page FROM dbstat WHERE name = ? AND pagetype = 'leaf' ORDER BY path", [
      table,
    ]),
  );
  const { page } = leaves[Math.floor(leaves.length * where)];
  const whole = readFileSync(phone.file('offline_v2.db'));
  const torn = Buffer.from(whole);
  // Page numbers begin at 1 and a page has 4096 bytes here, so page 3 starts at byte 8192. The
  // first 600 bytes of the page are overwritten.
  torn.fill(0xa5, (page - 1) * 4096, (page - 1) * 4096 + 600);
  writeFileSync(phone.file('offline_v2.db'), torn);
  return whole;
}

/**
 * Opening the fixture through a client first brings it to the current schema, so the changes can
 * use current tables. The client is destroyed before the phone is handed out, which leaves the
 * file free to be damaged.
 */
async function phoneWithFinishedLedger(changes = '', form: Form = 'encrypted'): Promise<Phone> {
  const phone = newPhone(form);
  await writeLedger(phone.storage, fixture(30), form);
  // Keeps a plaintext ledger in plaintext, so that the damage is done to a file of the wanted
  // form.
  const client = phone.client({ migratePlaintext: false });
  await (await client.getDb()).exec(changes);
  await client.destroy();
  return phone;
}

test.each<Form>(['encrypted', 'plaintext'])(
  'a damaged page: the %s file is moved aside whole, and the new ledger has all unfinished work',
  async (form) => {
    // Sets up one visit with unfinished work: the check-out of entry_1 is a dead letter, while
    // outbox_3 of entry_2 is done. The safety incident is left claimed by an owner that is gone.
    const phone = await phoneWithFinishedLedger(
      `
    INSERT INTO dead_letter_v2 (dead_letter_id, operation_id, outbox_id, reason_code, payload_json, created_at)
      VALUES ('dead_1', 'op_out_1', 'outbox_2', 'rejected', '{}', 5);
    UPDATE outbox_v2 SET state = 'dead_letter' WHERE outbox_id = 'outbox_2';
    UPDATE outbox_v2 SET state = 'done' WHERE outbox_id = 'outbox_3';
    UPDATE safety_incident_outbox_v1 SET state = 'processing', claim_owner = 'gone', lease_expires_at = 9;
    INSERT INTO operation_journal_v2 (operation_id, aggregate_type, aggregate_id, stage, outcome, created_at)
      VALUES ('op_out_1', 'outbox', 'outbox_2', 'sync_dead_letter', 'failure', 5)`,
      form,
    );
    await damageTable(phone, 'policy_violations_v2');
    const damaged = readFileSync(phone.file('offline_v2.db'));

    const client = phone.client();
    const db = await client.getDb();
    // A visit comes over whole: outbox_1 is done and still comes, because outbox_2 of the same
    // visit is unfinished. The finished outbox_3 stays behind.
    expect(await db.all('SELECT outbox_id, state FROM outbox_v2 ORDER BY 1')).toEqual([
      { outbox_id: 'outbox_1', state: 'done' },
      { outbox_id: 'outbox_2', state: 'dead_letter' },
    ]);
    expect(await db.all('SELECT entry_id, session_id, hours_worked FROM time_entries_v2')).toEqual([
      { entry_id: 'entry_1', session_id: 'session_1', hours_worked: 9 },
    ]);
    expect(await db.all('SELECT dead_letter_id FROM dead_letter_v2')).toHaveLength(1);
    expect(await db.all('SELECT stage FROM operation_journal_v2')).toEqual([{ stage: 'sync_dead_letter' }]);
    // The claim is dropped together with its lease, and the row returns to 'retrying' so that it
    // can be taken up again.
    expect(
      await db.first('SELECT state, last_error_code, claim_owner, lease_expires_at FROM safety_incident_outbox_v1'),
    ).toEqual({
      ...{ state: 'retrying', last_error_code: 'quarantine_recovered_processing' },
      ...{ claim_owner: null, lease_expires_at: null },
    });
    expect(phone.reports).toMatchObject([
      { message: 'offline_v2_integrity_issue' },
      {
        message: 'offline_v2_quarantine_salvage',
        salvagedUnfinishedAttendanceRows: 1,
        salvagedUnfinishedSafetyRows: 1,
      },
    ]);
    // Compared byte by byte with the copy from before the opening: the salvage must not write into
    // the file it reads from.
    expect(readFileSync(phone.file(phone.quarantined()[0])).equals(damaged)).toBe(true);
    await client.destroy();

    // A second start finds the salvage completed. The number of reports stays at two, so nothing
    // was checked out as damaged or salvaged again.
    const next = phone.client();
    await next.getDb();
    expect(phone.reports).toHaveLength(2);
    await next.destroy();
  },
);

test.each<[string, Form, (phone: Phone) => unknown]>([
  ['the key is lost', 'encrypted', (phone) => phone.forgetKey()],
  ['the stored key is another', 'encrypted', (phone) => phone.setKey('12'.repeat(32))],
  ['a page of its schema is torn', 'encrypted', (phone) => damageTable(phone, 'sqlite_schema')],
  ['its first page is torn', 'encrypted', (phone) => phone.tear(100, 3000)],
  ['its first page is torn', 'plaintext', (phone) => phone.tear(100, 3000)],
  ['not even its header is left', 'encrypted', (phone) => phone.tear(0, 16)],
  ['not even its header is left', 'plaintext', (phone) => phone.tear(0, 16)],
])(
  'a ledger that nobody can read any more is moved aside, and the phone records again: %s (%s)',
  async (_, form, spoil) => {
    const phone = await phoneWithFinishedLedger('', form);
    await spoil(phone);
    const [unreadable, key] = [readFileSync(phone.file('offline_v2.db')), await phone.key()];
    // The first start must find no row 'again', as its ledger is new, and writes one. The second
    // must find exactly that row, which proves that the new ledger was kept and not replaced once
    // more. The loop variable is thus also the expected count.
    for (let start = 0; start < 2; start += 1) {
      const client = phone.client({
        migratePlaintext: form === 'encrypted',
        requireExistingDatabaseForStoredKey: true,
      });
      const db = await client.getDb();
      expect(await db.all("SELECT value FROM schema_meta WHERE key = 'again'")).toHaveLength(start);
      await db.exec("INSERT OR REPLACE INTO schema_meta (key, value, updated_at) VALUES ('again', '1', 1)");
      await client.destroy();
    }
    expect(phone.quarantined()).toHaveLength(1);
    expect(readFileSync(phone.file(phone.quarantined()[0])).equals(unreadable)).toBe(true);
    // Where a key was stored, the new ledger goes on with it. After forgetKey there was none to
    // compare.
    if (key) expect(await phone.key()).toBe(key);
    expect(phone.reports.filter(({ message }) => message === 'offline_v2_integrity_issue')).toHaveLength(1);
  },
);

test.each<[string, Omit<StorageFault, 'operation' | 'effect'>]>([
  ['the key store does not answer', { store: 'secureStore' }],
  ['the file is locked', { store: 'databases', message: 'SQLITE_BUSY: database is locked' }],
  ['the disk is full', { store: 'databases', message: 'SQLITE_FULL: database or disk is full' }],
  ['the memory is used up', { store: 'databases', message: 'SQLITE_NOMEM: out of memory' }],
  ['the storage fails', { store: 'databases' }],
])('a fault that passes moves no ledger aside: %s', async (_, fault) => {
  const phone = await phoneWithFinishedLedger();
  const client = phone.client();
  // Three openings run under the fault, with a different value of after for each. Whether one of
  // them fails is left open, hence the empty catch; what counts is that the ledger is still in
  // place once the fault is gone.
  for (let after = 0; after < 3; after += 1) {
    phone.faults.set([{ ...fault, operation: 'read', effect: 'fail', after }]);
    await client.getDb().catch(() => undefined);
    await client.destroy();
  }
  phone.faults.set([]);
  expect(await unsentIds(await client.getDb())).toEqual(['outbox_2', 'outbox_3']);
  // No file moved and no report made: a passing fault must not be taken for damage.
  expect([phone.quarantined(), phone.reports]).toEqual([[], []]);
  await client.destroy();
});

test.each(['policy_violations_v2', 'outbox_v2'])(
  'a damaged page of %s ends nobody’s shift: the running visit comes along, though its check-in was sent',
  async (table) => {
    // Four hours ago, so the visit is a recent one that still runs.
    const checkIn = Date.now() - 4 * 3_600_000;
    const phone = await phoneWithFinishedLedger(`UPDATE outbox_v2 SET state = 'done';
      UPDATE time_entries_v2 SET check_in_ts = ${checkIn}, server_entry_id = 'server_2' WHERE entry_id = 'entry_2'`);
    await damageTable(phone, table);
    const client = phone.client();
    const db = await client.getDb();
    // The match needs exactly one row, so the finished entry_1 has not come along. The join shows
    // that the session of the running visit came too; without it the visit would be missing from
    // the result.
    expect(
      await db.all(
        'SELECT entry_id, e.check_in_ts, s.status FROM time_entries_v2 AS e JOIN sessions AS s USING (session_id)',
      ),
    ).toMatchObject([{ entry_id: 'entry_2', check_in_ts: checkIn, status: 'active_local' }]);
    expect(await unsentIds(db)).toEqual([]);
    await client.destroy();
  },
);

test.each<[string, (phone: Phone) => unknown]>([
  ['its key is lost, as on a phone set up from another’s backup', (phone) => phone.forgetKey()],
  ['its first page is torn', (phone) => phone.tear(100, 3000)],
  [
    'a page is torn that holds only what was sent',
    async (phone) => {
      // After this neither outbox has work left to send, so the torn page of visits can hide
      // nothing that is owed.
      await phone.look((db) =>
        db.exec("UPDATE outbox_v2 SET state = 'done'; UPDATE safety_incident_outbox_v1 SET state = 'accepted'"),
      );
      await damageTable(phone, 'time_entries_v2');
    },
  ],
])('a ledger that can owe nothing is salvaged once, and the empty phone takes a restore: %s', async (_, spoil) => {
  const phone = await phoneWithFinishedLedger();
  await spoil(phone);
  const client = phone.client();
  await client.getDb();
  await client.destroy();
  // Counted after the first opening, to show below that the second adds no report.
  const reported = phone.reports.length;
  const ids = { companyId: 'company_1', workerId: 'worker_1', installKeyId: 'install_1', restoreId: 'restore_1' };
  const restore = { ...ids, candidateHash: 'ab'.repeat(32) };
  // The hold must be granted on the replacing ledger. An unsettled salvage or leftover work would
  // be a reason to refuse it, so this call succeeding is part of the test.
  await acquireRestoreCaptureHold(await client.getDb(), restore, () => undefined);
  expect([phone.quarantined().length, phone.reports.length]).toEqual([1, reported]);
  await client.destroy();
});

test('a morning under a clock that was ahead does not end the visit that runs when the ledger is damaged', async () => {
  // The visit of the morning began 100 minutes ago but is stamped a day later, while the running
  // one began about 67 minutes ago with a right clock. By the bare stamps entry_1 is the newer
  // visit, yet entry_2 must not be ended by it.
  const [now, day] = [Date.now(), 86_400_000];
  const phone = await phoneWithFinishedLedger(`
    UPDATE time_entries_v2 SET check_in_ts = ${now - 6e6 + day}, check_out_ts = ${now - 5e6 + day},
        created_at = ${now - 6e6 + day}, updated_at = ${now - 5e6 + day} WHERE entry_id = 'entry_1';
    UPDATE time_entries_v2 SET check_in_ts = ${now - 4e6}, created_at = ${now - 4e6}, updated_at = ${now - 4e6}
      WHERE entry_id = 'entry_2'`);
  await damageTable(phone, 'policy_violations_v2');
  const client = phone.client();
  const db = await client.getDb();
  expect(await db.all("SELECT operational_state, status FROM time_entries_v2 WHERE entry_id = 'entry_2'")).toEqual([
    { operational_state: null, status: 'pending' },
  ]);
  expect(await unsentIds(db)).toEqual(['outbox_2', 'outbox_3']);
  await client.destroy();
});

// The columns are the case, the state of the check-in of entry_2, the visits expected from the
// late salvage, and how far the clock was ahead in milliseconds. 7,200,000 is two hours.
test.each([
  ['was sent', 'done', [], 0],
  ['was sent, and the clock was ahead', 'done', [], 7_200_000],
  ['was not', 'pending', ['entry_2'], 0],
  ['was not, and the clock was ahead', 'pending', ['entry_2'], 7_200_000],
])(
  'a visit that is salvaged late does not run on when its worker has come again since: its check-in %s',
  async (_, state, salvaged, aheadMs) => {
    const now = Date.now();
    // With the clock two hours ahead, the check-in of four hours ago is stamped as two hours ago
    // and so seems to follow the next one, of three hours ago. The offset in the payload, here
    // minus two hours, puts them in order again.
    const [checkIn, nextCheckIn] = [now - 4 * 3_600_000, now - 3 * 3_600_000];
    const phone = await phoneWithFinishedLedger(`UPDATE outbox_v2 SET state = 'done';
    UPDATE outbox_v2 SET state = '${state}', payload_json = json_set(payload_json, '$.device_clock_offset_ms', ${-aheadMs})
      WHERE entry_id = 'entry_2';
    UPDATE time_entries_v2 SET check_in_ts = ${checkIn + aheadMs}, updated_at = ${checkIn + aheadMs}
      WHERE entry_id = 'entry_2'`);
    const whole = await damageTable(phone, 'outbox_v2');
    const first = phone.client();
    // The worker's next visit, finished and sent, is recorded in the replacing ledger while the
    // old visit is still unreadable.
    await (await first.getDb()).exec(`
    INSERT INTO sessions (session_id, company_id, worker_id, project_id, project_name, check_in_ts, check_out_ts, status,
        created_at, updated_at)
      VALUES ('session_3', 'company_1', 'worker_1', 'project_2', 'Hala 7', ${nextCheckIn}, ${now}, 'closed_local', ${now}, ${now});
    INSERT INTO time_entries_v2 (entry_id, session_id, company_id, worker_id, project_id, project_name, date_key,
        check_in_ts, check_out_ts, status, operation_id, idempotency_key, fallback_step, needs_review, sync_state,
        created_at, updated_at)
      VALUES ('entry_3', 'session_3', 'company_1', 'worker_1', 'project_2', 'Hala 7', '2025-03-04', ${nextCheckIn}, ${now},
        'synced', 'op_3', 'key_3', 'A', 0, 'synced', ${nextCheckIn}, ${now});
    INSERT INTO outbox_v2 (outbox_id, operation_id, idempotency_key, company_id, worker_id, project_id, entry_id, session_id,
        event_type, payload_json, state, retry_count, created_at, updated_at)
      VALUES ('outbox_4', 'op_3', 'key_3', 'company_1', 'worker_1', 'project_2', 'entry_3', 'session_3', 'checkin_create',
        '{"device_clock_offset_ms":0}', 'done', 0, ${now}, ${now})`);
    await first.destroy();

    // The sound bytes go into the quarantined file, so the next opening can read what the first
    // could not.
    writeFileSync(phone.file(phone.quarantined()[0]), whole);
    const second = phone.client();
    const db = await second.getDb();
    expect(
      await db.all(
        "SELECT entry_id, operational_state, interrupted_at FROM time_entries_v2 WHERE entry_id <> 'entry_3'",
      ),
    ).toEqual(
      salvaged.map((id) => ({ entry_id: id, operational_state: 'interrupted', interrupted_at: nextCheckIn + aheadMs })),
    );
    expect(await db.all("SELECT event_type FROM outbox_v2 WHERE state = 'pending' ORDER BY created_at")).toEqual(
      salvaged.flatMap(() => [{ event_type: 'checkin_create' }, { event_type: 'session_interrupted' }]),
    );
    await second.destroy();
  },
);

test.each([
  ['gave all', 'policy_violations_v2', ['outbox_2', 'outbox_3']],
  ['still owes some', 'outbox_v2', []],
])('a ledger opens on a full disk also where it has replaced a damaged one, which %s', async (_, table, unsent) => {
  const phone = await phoneWithFinishedLedger();
  await damageTable(phone, table);
  const client = phone.client();
  await client.getDb();
  await client.destroy();
  // Writes of files and inserts into a database both fail now. An opening that had to note
  // something first, even for a salvage that is still owed, could not succeed.
  phone.faults.set([
    { store: 'files', operation: 'write', effect: 'full' },
    { store: 'databases', operation: 'write', matching: 'INSERT', effect: 'full' },
  ]);
  expect(await unsentIds(await client.getDb())).toEqual(unsent);
  await client.destroy();
});

test('a ledger that was damaged before an update gives its unsent work to the new version', async () => {
  const phone = newPhone();
  // No client opens the ledger before it is damaged, so it is still at version 25 and the salvage
  // has to deal with the older schema.
  await writeLedger(phone.storage, fixture(25));
  await damageTable(phone, 'policy_violations_v2');
  const client = phone.client();
  expect(await unsentIds(await client.getDb())).toEqual(['outbox_2', 'outbox_3']);
  await client.destroy();
});

test('an index that lost a row is damage too, though a quick check sees nothing', async () => {
  const phone = await phoneWithFinishedLedger();
  await phone.look(async (db) => {
    const { sql } = (await db.first<{ sql: string }>(
      "SELECT sql FROM sqlite_master WHERE name = 'idx_sessions_project_status'",
    ))!;
    // Swaps the columns in the definition while the stored index keeps its entries, so these no
    // longer agree with the table. SQLite's quick check does not compare index contents with table
    // rows, which the full check does.
    await db.exec(`PRAGMA writable_schema = ON;
      UPDATE sqlite_master SET sql = 'CREATE INDEX idx_sessions_project_status ON sessions (status, project_id)'
        WHERE name = 'idx_sessions_project_status'`);
    // Makes sure that the definition had the other order before; otherwise the swap would have
    // changed nothing.
    expect(sql).toContain('(project_id, status)');
  });
  const client = phone.client();
  expect(await unsentIds(await client.getDb())).toEqual(['outbox_2', 'outbox_3']);
  expect(phone.reports.map((report) => report.message)).toEqual([
    'offline_v2_integrity_issue',
    'offline_v2_quarantine_salvage',
  ]);
  await client.destroy();
});

test('indexes that missed the last write hide no visit from the salvage', async () => {
  // The table later keeps a copy of outbox_3, so that the row can be put back once the file
  // without it has been saved.
  const phone = await phoneWithFinishedLedger(
    "CREATE TABLE later AS SELECT * FROM outbox_v2 WHERE outbox_id = 'outbox_3'; DELETE FROM outbox_v2 WHERE outbox_id = 'outbox_3'",
    'plaintext',
  );
  const before = readFileSync(phone.file('offline_v2.db'));
  const pages = await phone.look(async (db) => {
    await db.exec('INSERT INTO outbox_v2 SELECT * FROM later');
    return db.all<{ page: number }>(
      "SELECT rootpage AS page FROM sqlite_master WHERE type = 'index' AND tbl_name = 'outbox_v2'",
    );
  });
  const stale = readFileSync(phone.file('offline_v2.db'));
  // Takes the root pages of the indexes from the file saved before the insert and leaves the table
  // pages as they are now. The table then has outbox_3 and its indexes do not, so a salvage that
  // searched through them would miss it.
  for (const { page } of pages) before.copy(stale, (page - 1) * 4096, (page - 1) * 4096, page * 4096);
  writeFileSync(phone.file('offline_v2.db'), stale);

  const client = phone.client();
  expect(await unsentIds(await client.getDb())).toEqual(['outbox_2', 'outbox_3']);
  expect(phone.quarantined()).toHaveLength(1);
  await client.destroy();
});

test('work that cannot be read now is owed until it can, also when the replacing ledger is damaged in its turn', async () => {
  const phone = await phoneWithFinishedLedger();
  const whole = await damageTable(phone, 'outbox_v2');
  const first = phone.client();
  expect(await unsentIds(await first.getDb())).toEqual([]);
  // The failed read is reported, so the empty result above is known to be a debt and not an empty
  // ledger.
  expect(phone.reports.at(-1)).toMatchObject({ salvageError: expect.stringContaining('malformed') });
  await first.destroy();

  // Now the replacing ledger is damaged as well. What it knew of the first debt has to pass on to
  // its own successor.
  await damageTable(phone, 'policy_violations_v2');
  const second = phone.client();
  expect(await unsentIds(await second.getDb())).toEqual([]);
  await second.destroy();

  // The names are sorted, and the first must be the file of the first damage, since these are its
  // sound bytes. The third client finds the work there, two ledgers later.
  writeFileSync(phone.file(phone.quarantined()[0]), whole);
  const third = phone.client();
  expect(await unsentIds(await third.getDb())).toEqual(['outbox_2', 'outbox_3']);
  await third.destroy();
});

test('a ledger that was quarantined opens where an iPhone has moved it, and finds there what is owed', async () => {
  const before = await phoneWithFinishedLedger();
  const whole = await damageTable(before, 'outbox_v2');
  const first = before.client();
  await first.getDb();
  await first.destroy();

  const moved = `${before.folder}-moved`;
  // With the folder, the absolute paths that were noted at the quarantine lose their meaning. The
  // file has to be found beside the ledger at its new place.
  renameSync(before.folder, moved);
  const phone = newPhone('encrypted', moved);
  writeFileSync(phone.file(phone.quarantined()[0]), whole);
  // The first opening settles the debt. The second has none left and must not stumble over the old
  // path either.
  for (const opening of ['with the debt', 'without one']) {
    const client = phone.client();
    expect([opening, await unsentIds(await client.getDb())]).toEqual([opening, ['outbox_2', 'outbox_3']]);
    await client.destroy();
  }
});

test.each([[['checkin_create', 'checkout_update']], [['checkin_create', 'session_interrupted', 'checkout_update']]])(
  'an unreadable page holds back the visits (%j) on it alone, and what came over once does not come again',
  async (events) => {
    const steps = events.map((event, step) => `('${event}', ${step})`).join(', ');
    const owner = "'company_1', 'worker_1', 'project_1'";
    // Makes 20 visits, numbered 10 to 29, with one operation per event. printf pads a payload to
    // 900 characters, so the outbox spreads over many pages. The rows are ordered by step before
    // visit, which puts the check-in of a visit and its later operations on different pages.
    const phone = await phoneWithFinishedLedger(`
    DELETE FROM outbox_v2;
    CREATE TEMP TABLE day AS WITH RECURSIVE day (i) AS (VALUES (10) UNION ALL SELECT i + 1 FROM day WHERE i < 29)
      SELECT i FROM day;
    INSERT INTO sessions (session_id, company_id, worker_id, project_id, project_name, check_in_ts, check_out_ts, status,
        created_at, updated_at)
      SELECT 'session_' || i, ${owner}, 'Bloc A', i, i + 1, 'closed_local', i, i FROM day;
    INSERT INTO time_entries_v2 (entry_id, session_id, company_id, worker_id, project_id, project_name, date_key,
        check_in_ts, check_out_ts, status, operation_id, idempotency_key, fallback_step, needs_review, sync_state,
        created_at, updated_at)
      SELECT 'entry_' || i, 'session_' || i, ${owner}, 'Bloc A', '2025-03-' || i, i, i + 1, 'pending', 'op_' || i,
        'key_' || i, 'A', 0, 'pending', i, i FROM day;
    INSERT INTO outbox_v2 (outbox_id, operation_id, idempotency_key, company_id, worker_id, project_id, entry_id,
        session_id, event_type, payload_json, state, retry_count, created_at, updated_at)
      SELECT 'outbox_' || i || column1, 'op_' || i || column1, 'key_' || i || column1, ${owner}, 'entry_' || i,
        'session_' || i, column1, printf('%900d', 0), 'pending', 0, i, i
      FROM day, (VALUES ${steps}) ORDER BY column2, i`);
    // A leaf near the end holds operations of the last step. The check-ins of those visits can
    // still be read, but must not come over without the rest.
    const whole = await damageTable(phone, 'outbox_v2', 0.9);
    const openAndList = async (then = '') => {
      const client = phone.client();
      const db = await client.getDb();
      const visits = await db.all<{ id: string; operations: number }>(
        'SELECT entry_id AS id, count(*) AS operations FROM outbox_v2 GROUP BY entry_id',
      );
      // Runs after the listing, so a test can empty the ledger and see in the next one whether
      // something was salvaged again.
      await db.exec(then);
      await client.destroy();
      // No visit may come over in part: as many operations as events, two or three by the case.
      expect(visits.every((visit) => visit.operations === events.length)).toBe(true);
      return visits.map((visit) => visit.id);
    };

    // The visits that came over are deleted at once. The empty second opening then shows that they
    // were noted as taken and not just recognised by their rows.
    const readable = await openAndList('DELETE FROM outbox_v2; DELETE FROM time_entries_v2');
    expect(readable.length).toBeGreaterThan(15);
    expect(await openAndList()).toEqual([]);
    writeFileSync(phone.file(phone.quarantined()[0]), whole);
    const late = await openAndList();
    expect(late.length).toBeGreaterThan(1);
    // Joined and sorted, both lists must give the 20 visits, so none is missing and none came
    // twice.
    expect([...readable, ...late].sort()).toEqual(Array.from({ length: 20 }, (_, index) => `entry_${index + 10}`));
  },
);

test('an isolated transaction writes into the very file of the client, or not at all', async () => {
  const phone = newPhone();
  const iPhone = { requireExistingDatabaseForStoredKey: true };
  const client = phone.client(iPhone);
  const db = await client.getDb();
  const write = (connection: SqliteConnection): Promise<unknown> =>
    connection.run("INSERT INTO schema_meta (key, value, updated_at) VALUES ('written', 'yes', 1)");
  const written = (connection: SqliteConnection) =>
    connection.all("SELECT value FROM schema_meta WHERE key = 'written'");
  const assertCurrent = () => undefined;

  const ownerChanged = () => Promise.reject(new Error('owner_changed'));
  await expect(
    client.withIsolatedExistingLedgerTransaction({ assertCurrent: ownerChanged, work: write }),
  ).rejects.toThrow('owner_changed');
  // With a restore hold in place the isolated transaction is refused. The row is deleted again for
  // the cases that follow.
  await db.exec("INSERT INTO schema_meta VALUES ('attendance_restore_capture_hold_v1', '{}', 1)");
  await expect(client.withIsolatedExistingLedgerTransaction({ assertCurrent, work: write })).rejects.toThrow(
    'existing_connection_restore_held',
  );
  await db.exec("DELETE FROM schema_meta WHERE key = 'attendance_restore_capture_hold_v1'");
  // The write itself succeeds, but the client is destroyed before the transaction ends, so it must
  // be rejected and undone.
  const writeWhileClosing = async (connection: SqliteConnection) => {
    await write(connection);
    await client.destroy();
  };
  await expect(
    client.withIsolatedExistingLedgerTransaction({ assertCurrent, work: writeWhileClosing }),
  ).rejects.toThrow('existing_connection_lifecycle_changed');
  // One look covers the three refusals above. getDb opens the client anew here, as the last of
  // them has destroyed it.
  expect(await written(await client.getDb())).toEqual([]);

  await client.withIsolatedExistingLedgerTransaction({ assertCurrent, work: write });
  // Read through the client's own connection, which shows that the isolated one wrote into the
  // same file.
  expect(await written(await client.getDb())).toHaveLength(1);
  await client.destroy();

  // This client lacks the option that requires an existing database for a stored key, and its
  // isolated transactions are refused.
  const android = phone.client();
  await android.getDb();
  await expect(android.withIsolatedExistingLedgerTransaction({ assertCurrent, work: write })).rejects.toThrow(
    'existing_connection_epoch_unavailable',
  );
  await android.destroy();
});

test.each<[string, (phone: Phone, ledger: string) => unknown]>([
  ['is gone', () => undefined],
  ['has another in its place', (_, ledger) => copyFileSync(`${ledger}.moved`, ledger)],
])('nothing is read aside of a ledger that %s, and none is made', async (_, happen) => {
  const phone = newPhone();
  const client = phone.client();
  const { databasePath: ledger } = await client.getDb();
  // Works while the ledger is in place, so the rejection below comes from the move and not from
  // the way of reading.
  await client.readAside((db) => db.first('SELECT * FROM sessions'));
  renameSync(ledger, `${ledger}.moved`);
  await happen(phone, ledger);
  // An empty name gives the databases folder itself. The list is taken after the move, and the
  // refused read must leave no new file in it.
  const before = readdirSync(phone.file(''));
  await expect(client.readAside((db) => db.first('SELECT 1'))).rejects.toThrow();
  expect(readdirSync(phone.file(''))).toEqual(before);
  await client.destroy();
});
