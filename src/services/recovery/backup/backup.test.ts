/*
 * Exercises local backups from capture through encryption to import, with the real ledger, key
 * store and files of a simulated phone. Most import tests follow one path: record visits, write a
 * backup, empty the phone, import, and compare the whole state with a snapshot taken earlier.
 * Refused imports are held to the same comparison, because an import has to take effect completely
 * or not at all. The ledger and the stores are shared, so each test starts from an emptied phone.
 * Backup files and the secure store survive that emptying, which is what lets a test import
 * afterwards.
 */
import { createHash } from 'node:crypto';
import { addPoints } from '@simulator/bench/ledger';
import { phone } from '@simulator/testing/phone';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { clock } from '#platform/clock';
import { files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import { secureStore } from '#platform/secureStore';
import type { SqliteConnection } from '#platform/sqlite';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { addEmptiedPoints } from '@/database/offlineV2/testing/emptiedPoints';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { ANDREI, COMPANY, HOUR, ION, recordVisit } from '@/services/offlineSync/testing/visits';
import { recordVisits } from '../testing/onPhone';
import { localRecoveryBackupService as service } from '.';
import { writeEncryptedBackupFile } from './backupFiles';
import { buildPayload, exportOfflineV2Snapshot } from './capture';
import { decryptEnvelope } from './cipher';
import { CAPTURED_KEYS, type LocalBackupPayload, type OfflineV2Snapshot } from './payload';

const PASSPHRASE = 'o parolă lungă';
const PASSPHRASE_KEY = 'offline_v2_auto_backup_passphrase_v1';
const [POINTER, SECOND_POINTER] = ['@time_tracking_active_session', '@active_work_session'];
const WRONG = 'Parola este gresita sau fisierul de backup este corupt.';

const scenario = phoneProcesses<typeof import('./backup.scenario')>(require.resolve('./backup.scenario'));
const parsed = <T>({ plain }: { plain: Uint8Array }): T => JSON.parse(new TextDecoder().decode(plain));
/**
 * Reads the ledger through the same export that a backup uses, so the comparisons cover what a
 * backup can carry.
 */
const readLedger = async () => parsed<OfflineV2Snapshot>((await exportOfflineV2Snapshot())!);
const sql = async (text: string) => (await offlineV2SqliteClient.getDb()).exec(text);
/**
 * The ledger comes first and the captured keys follow in the order of `CAPTURED_KEYS`. One test
 * below takes the values apart by position and depends on that order.
 */
const everything = async () => [
  await readLedger(),
  ...(await Promise.all(CAPTURED_KEYS.map((key) => keyValue.getItem(key)))),
];
/**
 * An import compares shift pointers with the worker stored here, so a pointer of somebody else is
 * refused.
 */
const signIn = (workerId: string) => secureStore.setItem('auth_user', JSON.stringify({ workerId, companyId: COMPANY }));
const importFile = (path: string) => service.importEncryptedBackup(path, PASSPHRASE);

/**
 * The GPS archive is deleted separately, chunks before the streams they refer to. Removing every
 * key also removes the marks of the last backup run, so the next automatic backup is due at once.
 */
async function emptyThePhone(): Promise<void> {
  await offlineV2Store.clearAllData();
  await sql('DELETE FROM gps_archive_chunks_v1; DELETE FROM gps_archive_streams_v1');
  await keyValue.multiRemove(await keyValue.getAllKeys());
}

async function openShift(workerId: string = ION, key = POINTER): Promise<void> {
  await recordVisit({ workerId, checkIn: clock.now() - HOUR, checkOut: null });
  // The pointer has to name the ids that the ledger gave the open entry, so they are read back
  // after recording. An entry of another worker or one with a check-out does not qualify.
  const entry = (await readLedger()).timeEntries!.find((one) => one.workerId === workerId && !one.checkOutTs)!;
  await keyValue.setItem(key, JSON.stringify({ offlineV2EntryId: entry.entryId, offlineV2SessionId: entry.sessionId }));
}

/** A backup of the phone as it is, changed as an older or a damaged writer would have made it. */
async function backUp(change: (payload: LocalBackupPayload) => unknown = () => undefined): Promise<string> {
  const captured = await buildPayload({ strictOfflineV2: true });
  const payload = parsed<LocalBackupPayload>(captured);
  // The change is made before encryption, so the file still decrypts. The manifest inside keeps
  // describing the captured rows, and an altered row is therefore noticed unless the manifest is
  // removed too.
  change(payload);
  const plain = new TextEncoder().encode(JSON.stringify(payload));
  return (await writeEncryptedBackupFile({ ...captured, plain }, PASSPHRASE, 'backup')).filePath;
}

/** A row with a value in every column that needs one. */
async function insertEvidence(table: string, given: Record<string, string | number | Uint8Array>): Promise<void> {
  const db = await offlineV2SqliteClient.getDb();
  // Asks SQLite itself which columns are required and have no default, so that a test names just
  // the values it cares about.
  const needed = await db.all<{ name: string }>(
    `SELECT name FROM pragma_table_info(?) WHERE "notnull" AND dflt_value IS NULL`,
    [table],
  );
  // Later spreads win: the filler 1 gives way to the company, and both give way to what the caller
  // passed.
  const row = { ...Object.fromEntries(needed.map(({ name }) => [name, 1])), company_id: COMPANY, ...given };
  const columns = Object.keys(row);
  await db.run(
    `INSERT INTO ${table} (${columns.join()}) VALUES (${columns.map(() => '?').join()})`,
    Object.values(row),
  );
}

beforeEach(async () => {
  await emptyThePhone();
  await signIn(ION);
  // `emptyThePhone` leaves files alone, and an automatic backup of an earlier test would otherwise
  // count among those kept or pruned here.
  for (const path of await service.listAutomaticBackupFiles()) await files.remove(path);
});
afterEach(() => {
  jest.restoreAllMocks();
  phone.time.setWallError(0);
});
afterAll(() => offlineV2SqliteClient.destroy());

describe('automatic backups', () => {
  test('one is written a day, two remain beside a manual export, and nothing can be read in them', async () => {
    await recordVisits(1);
    const manual = await service.exportEncryptedBackup(PASSPHRASE);
    const start = clock.now();
    const written = [];
    for (const hours of [0, 23, 25, 20, 50]) {
      jest.spyOn(clock, 'now').mockReturnValue(start + hours * HOUR);
      // Two calls at the same moment must share one backup, so at most one of each pair reports
      // that it created something.
      const runs = await Promise.all([service.createAutomaticBackupIfDue(), service.createAutomaticBackupIfDue()]);
      written.push(...runs.filter(({ created }) => created));
    }
    // The hours are clock readings, not steps. 23 is less than a day after 0, and 25 is due. 20 is
    // the clock set back by five hours, which does not end the wait. 50 is 25 hours after the last
    // run, so it is due again.
    expect(written.map(({ createdAt }) => (createdAt! - start) / HOUR)).toEqual([0, 25, 50]);
    const [first, second, third] = written.map(({ filePath }) => filePath!);
    // Two are kept, newest first, so the third run prunes the first one. The manual export is
    // neither counted nor pruned.
    expect([written[2]!.prunedFiles, await service.listAutomaticBackupFiles()]).toEqual([[first], [third, second]]);
    expect(await files.exists(manual.filePath)).toBe(true);

    const text = await files.readText(third!);
    // The cipher text is also turned back from hex into bytes, one character for each, because
    // plain words hidden in the hex would not be found in the text itself.
    expect(text + Buffer.from(JSON.parse(text).cipherHex, 'hex').toString('latin1')).not.toMatch(/Titan|worker_ion/);
    const payload = await decryptEnvelope(JSON.parse(text), await service.getAutomaticBackupPassphrase());
    // One finished visit is two operations, a check-in and a check-out.
    expect(payload.recoveryManifest).toMatchObject({ workerIds: [ION], highWatermark: { operationCount: 2 } });
  });

  test('one is written, and stays, as soon as a clock that was days ahead is set right', async () => {
    const start = clock.now();
    // The second forced run leaves a last-run mark eight days in the future. Waiting for it would
    // mean no backup for more than a week, so a mark that far ahead must not hold the next one
    // back.
    for (const days of [9, 8]) {
      jest.spyOn(clock, 'now').mockReturnValue(start + days * 24 * HOUR);
      await service.createAutomaticBackupIfDue({ force: true });
    }
    jest.spyOn(clock, 'now').mockReturnValue(start);
    const { created, filePath } = await service.createAutomaticBackupIfDue();
    // By its own time the new backup is the oldest of the three, and ordering by that alone would
    // prune it immediately. It has to be listed first and stay.
    expect([created, (await service.listAutomaticBackupFiles())[0]]).toEqual([true, filePath]);
  });

  test('the existing ones open, and others follow, after the phone has forgotten their passphrase', async () => {
    const { filePath } = await service.createAutomaticBackupIfDue();
    // With files present, a missing passphrase is a reason to refuse and not to make a new one.
    // That the forced backup succeeds, and the old file opens, shows that the passphrase was
    // recovered from elsewhere than this key.
    await secureStore.deleteItem(PASSPHRASE_KEY);
    expect(await service.createAutomaticBackupIfDue({ force: true })).toMatchObject({ created: true });
    const envelope = JSON.parse(await files.readText(filePath!));
    await decryptEnvelope(envelope, await service.getAutomaticBackupPassphrase());
  });

  test('one that Android killed leaves nothing behind, and is tried again the next day', async () => {
    const folder = newTemporaryPhoneFolder();
    // A killed process never reaches the step that removes its mark of a try. The next run finds
    // the mark, clears the unfinished file and writes nothing, since a phone too small for the
    // backup would be killed again with each pass. An interval of 0 stands for the day that has to
    // go by.
    await expect(scenario.run(folder, 'backUp', { isKilled: true })).rejects.toThrow('SIGKILL');
    expect(await scenario.run(folder, 'backUp', {})).toEqual({ created: false, names: [] });
    expect(await scenario.run(folder, 'backUp', { minIntervalMs: 0 })).toEqual({
      created: true,
      names: ['auto_backup_.json'],
    });
  });

  test('one that failed is tried again with the next pass', async () => {
    // Unlike a kill, an error lets the process remove its mark of a try, and no run is recorded as
    // done. The next call is therefore due without being forced.
    phone.storage.setFaults([{ store: 'files', operation: 'write', matching: 'unfinished', effect: 'full' }]);
    await expect(service.createAutomaticBackupIfDue()).rejects.toThrow('ENOSPC');
    phone.storage.setFaults([]);
    expect(await service.createAutomaticBackupIfDue()).toMatchObject({ created: true });
  });

  test('one that fills the phone gives the room back at once: attendance needs it', async () => {
    const { appendBytes } = files;
    const append = jest.spyOn(files, 'appendBytes');
    // The first piece is really written and the second fails, so there is a partial file to clean
    // up. Exactly two calls mean that nothing more was attempted on a full phone.
    append.mockImplementationOnce(appendBytes).mockRejectedValueOnce(new Error('ENOSPC'));
    await expect(service.createAutomaticBackupIfDue()).rejects.toThrow('ENOSPC');
    expect(append).toHaveBeenCalledTimes(2);
    expect(await files.list(`${files.documentsDirectory()}offline-recovery-backups/`)).not.toContain('unfinished.part');
  });

  test('a check-in neither waits for the reading of the ledger nor shows in it', async () => {
    await recordVisits(1);
    const count = (db: SqliteConnection) => db.first('SELECT COUNT(*) AS visits FROM time_entries_v2');
    const seen = await offlineV2SqliteClient.readAside(async (db) => {
      const before = await count(db);
      // The check-in completes while the reading is still open, so it did not wait for it. The
      // reader goes on seeing one visit, and the ordinary connection sees two afterwards.
      await openShift();
      return [before, await count(db)];
    });
    expect([...seen, await count(await offlineV2SqliteClient.getDb())]).toEqual([
      { visits: 1 },
      { visits: 1 },
      { visits: 2 },
    ]);
  });

  test.each<[string, () => unknown]>([
    [
      'the secure store cannot be read',
      () => jest.spyOn(secureStore, 'getItem').mockRejectedValue(new Error('locked')),
    ],
    ['the passphrase is gone', () => jest.spyOn(secureStore, 'getItem').mockResolvedValue(null)],
    [
      'the passphrase is gone and the folder cannot be listed',
      () => [
        jest.spyOn(secureStore, 'getItem').mockResolvedValue(null),
        jest.spyOn(files, 'list').mockRejectedValue(new Error('io')),
      ],
    ],
  ])('the key to the existing files is kept when %s', async (_, fail) => {
    // The first backup makes the passphrase and a file that depends on it. Each failure then has
    // to end in a refusal: a new passphrase would leave that file unreadable. In the last case
    // even the check for existing files fails, and that must not be taken for an empty folder.
    const { filePath } = await service.createAutomaticBackupIfDue();
    const passphrase = await secureStore.getItem(PASSPHRASE_KEY);
    fail();
    await expect(service.createAutomaticBackupIfDue({ force: true })).rejects.toThrow();
    // The real stores have to be back before the passphrase is read, or the expectation would see
    // the mocked answer.
    jest.restoreAllMocks();
    expect([await secureStore.getItem(PASSPHRASE_KEY), await service.listAutomaticBackupFiles()]).toEqual([
      passphrase,
      [filePath],
    ]);
  });
});

describe('an import', () => {
  test('gives an empty ledger back its visits, its open shift and its GPS chunks with their expiry', async () => {
    await recordVisits(3);
    await openShift();
    await insertEvidence('gps_archive_streams_v1', { stream_id: 's' });
    // JSON has no bytes, so they travel as hex: 0 and 255 become 00FF. The expiry of 99 is long
    // past and must still come back unchanged.
    const chunk = { chunk_id: 'c', stream_id: 's', compressed_bytes: Uint8Array.of(0, 255), raw_expires_at_utc: 99 };
    await insertEvidence('gps_archive_chunks_v1', chunk);
    const before = await everything();
    expect(before[0]).toMatchObject({ gpsArchiveChunks: [{ compressed_bytes_hex: '00FF', raw_expires_at_utc: 99 }] });
    const path = await backUp();
    await emptyThePhone();
    // The native core has to scan once, because the import brought back an open shift that it does
    // not know of.
    const scan = jest.spyOn(attendanceCoreModule, 'forceRecoveryScan');

    expect(await importFile(path)).toMatchObject({ containsOfflineV2: true, restoredAsyncKeys: 7 });
    expect([await everything(), scan.mock.calls.length]).toEqual([before, 1]);
  });

  test('brings back every position that still says something, and the chain that they are archived in', async () => {
    const positions = { companyId: COMPANY, workerId: ION, projectId: 'site', everyMs: 60_000 };
    const ledger = await offlineV2SqliteClient.getDb();
    await addEmptiedPoints(ledger, { ...positions, count: 600, firstAt: clock.now() - 50 * 24 * HOUR });
    await addPoints(ledger, positions, { count: 1100, everyMs: 60_000, firstAt: clock.now() - 24 * HOUR });
    const before = await readLedger();
    // The 600 emptied positions are left out of the snapshot and the 1100 others are carried,
    // oldest first.
    expect([before.locationActivitySamples!.length, before.gpsArchiveChunks]).toEqual([1100, []]);
    const times = before.locationActivitySamples!.map((row) => Number(row.created_at));
    expect(times).toEqual(times.toSorted((one, other) => one - other));
    const path = await backUp();
    await emptyThePhone();

    await importFile(path);
    const after = await readLedger();
    expect(after).toEqual(before);
    // The stream's counters come back although no chunk does. `next_ordinal` still stands at 600,
    // so later positions continue the chain after the emptied ones instead of starting it again.
    expect(after.gpsArchiveStreams).toMatchObject([{ next_sequence: 3, next_ordinal: 600 }]);
  });

  test('of an old backup reopens no finished shift and removes no unsent work', async () => {
    await openShift();
    await keyValue.setItem('@expired_token_queue', JSON.stringify([{ id: 'both', tries: 0 }, { id: 'old' }]));
    const path = await backUp();
    // The shift ends after the backup was made, and the phone is not emptied, so the import meets
    // a newer state of the same rows.
    await sql(`UPDATE time_entries_v2 SET check_out_ts = check_in_ts + 1, operational_state = 'closed'`);
    await keyValue.removeItem(POINTER);
    await keyValue.setItem(SECOND_POINTER, 'of today');
    await keyValue.setItem('@expired_token_queue', JSON.stringify([{ id: 'new' }, { id: 'both', tries: 3 }]));
    await keyValue.setItem('@sync_queue_dead_letter_v1', '[{"deadLetterId":"kept"}]');
    const scan = jest.spyOn(attendanceCoreModule, 'forceRecoveryScan');

    await importFile(path);
    const [ledger, pointer, secondPointer, , expired, deadLetters] = await everything();
    expect(ledger).toMatchObject({ timeEntries: [{ operationalState: 'closed' }] });
    // The finished shift gets no pointer back, the newer second pointer is kept, and the core is
    // not asked to scan, since no shift was reopened.
    expect([pointer, secondPointer, scan.mock.calls.length]).toEqual([null, 'of today', 0]);
    // The phone's entries come first and win for an equal id, so `both` keeps its 3 tries and not
    // the 0 of the backup. Just `old`, which the phone lacks, is added at the end.
    expect(JSON.parse(String(expired))).toEqual([{ id: 'new' }, { id: 'both', tries: 3 }, { id: 'old' }]);
    expect(deadLetters).toBe('[{"deadLetterId":"kept"}]');
  });

  test.each([
    ['its server entry', `UPDATE time_entries_v2 SET server_entry_id = 'on-server'`, 60_000],
    ['its time of arrival', 'SELECT 1', 500],
  ])(
    'does not reopen a shift that ended under new ids after the ledger was lost, known by %s',
    async (_, link, off) => {
      // The two rows separate the ways of recognising the shift. In the first, the check-ins lie
      // 60,000 ms apart and the shared server entry connects them. In the second there is no such
      // entry, and a distance of 500 ms has to be enough.
      await openShift();
      await sql(link);
      const checkIn = Number((await readLedger()).timeEntries![0]!.checkInTs) + off;
      const path = await backUp();
      await emptyThePhone();
      await recordVisit({ checkIn, checkOut: checkIn + HOUR / 2 });
      // Everything on the phone is marked as sent, because unsent work that the backup lacks would
      // block the import before the shifts were compared.
      await sql(`${link}; UPDATE time_entries_v2 SET sync_state = 'synced'; UPDATE outbox_v2 SET state = 'done'`);
      const visits = async () => {
        const { sessions, timeEntries, outbox } = await readLedger();
        return [sessions, timeEntries, outbox, await keyValue.getItem(POINTER)];
      };
      const before = await visits();

      await importFile(path);
      expect(await visits()).toEqual(before);
    },
  );

  test('hands the native core no shift whose check-out waits in it', async () => {
    await openShift();
    const { checkInTs } = (await readLedger()).timeEntries![0]!;
    const path = await backUp();
    await emptyThePhone();
    const row = { outboxId: 'left', operationId: 'left', idempotencyKey: 'left', companyId: COMPANY, workerId: ION };
    // Puts a check-out into the native core that names the same check-in time as the backed-up
    // shift. The ledger is empty and does not know that the shift has ended.
    await attendanceCoreModule.restoreNativeAttendanceSnapshot({
      outbox: [{ ...row, payload: { action: 'checkout', checkInTs } }],
    });
    // The spy is set after the preparation above, which uses the same call and would otherwise be
    // counted.
    const handOver = jest.spyOn(attendanceCoreModule, 'restoreNativeAttendanceSnapshot');

    await importFile(path);
    await attendanceCoreModule.ackAttendanceOutboxResult({ outboxId: 'left', status: 'done' });
    expect(await readLedger()).toMatchObject({ timeEntries: [{ checkInTs }] });
    // The visit itself is restored, but it gets no pointer and is not handed over as an open
    // shift, because the waiting check-out already ends it.
    expect([await keyValue.getItem(POINTER), handOver.mock.calls]).toEqual([null, []]);
  });

  test('takes a backup that was made between a check-out and the removal of its pointer', async () => {
    await openShift();
    // Closes the entry and leaves the pointer in place, which is the state between the two steps
    // of a check-out. The ledger has to come back whole and the stale pointer not at all.
    await sql(`UPDATE time_entries_v2 SET check_out_ts = check_in_ts + 1, operational_state = 'closed'`);
    const ledger = await readLedger();
    const path = await backUp();
    await emptyThePhone();

    await importFile(path);
    expect([await readLedger(), await keyValue.getItem(POINTER)]).toEqual([ledger, null]);
  });

  test('of an older file skips rows without a company, and puts a settled review before the office again', async () => {
    await recordVisits(1);
    const path = await backUp((payload) => {
      const { sessions, outbox } = payload.offlineV2!;
      // An undefined field is dropped by `JSON.stringify`, so the file looks like one that was
      // written without a manifest.
      payload.recoveryManifest = undefined;
      sessions!.push({ ...sessions![0], sessionId: 'nobody’s', companyId: undefined });
      // The second operation is the check-out. Its settled state comes back as a dead letter, and
      // the entry is marked for review again, while the check-in simply waits to be sent.
      outbox![1]!.state = 'resolved_by_review';
    });
    await emptyThePhone();
    await importFile(path);
    expect(await readLedger()).toMatchObject({
      sessions: [{ companyId: COMPANY }],
      timeEntries: [{ needsReview: 1, status: 'pending_review', syncState: 'failed' }],
      outbox: [{ state: 'pending' }, { state: 'dead_letter' }],
    });
  });

  // Without the manifest the integrity check cannot reject the altered rows first, so each case
  // reaches the particular rule that it is about.
  const unverified = (change: (snapshot: Required<NonNullable<LocalBackupPayload['offlineV2']>>) => unknown) => () =>
    backUp((payload) => {
      payload.recoveryManifest = undefined;
      change(payload.offlineV2 as never);
    });
  // Changes the cipher text after encryption, as damage to the stored file would.
  const withEnvelope = (change: (cipherHex: string) => string) => async () => {
    const path = await backUp();
    const envelope = JSON.parse(await files.readText(path));
    await files.writeText(path, JSON.stringify({ ...envelope, cipherHex: change(envelope.cipherHex) }));
    return path;
  };
  // Fails the queries that contain the given text and passes the others on to the bound original,
  // so the import breaks at one chosen read.
  const failReadOf = (text: string) => async () => {
    const db = await offlineV2SqliteClient.getDb();
    const all = db.all.bind(db);
    jest
      .spyOn(db, 'all')
      .mockImplementation((query, values) =>
        query.includes(text) ? Promise.reject(new Error('disk')) : all(query, values),
      );
  };

  // Each case gives the way to make the file, a part of the expected message and, where needed, a
  // change to the phone after it was emptied. The digit case turns 0 into 1 and anything else into
  // 0, so the first digit differs whatever it was. Dropping a digit leaves an odd length, which is
  // refused as hex.
  test.each<[string, () => Promise<string>, string, (() => unknown)?]>([
    ['another passphrase', async () => (await service.exportEncryptedBackup('altă parolă')).filePath, WRONG],
    ['one changed digit', withEnvelope((hex) => (hex[0] === '0' ? '1' : '0') + hex.slice(1)), WRONG],
    ['a missing digit', withEnvelope((hex) => hex.slice(1)), 'Invalid hex length'],
    [
      'a changed row',
      () => backUp(({ offlineV2 }) => offlineV2!.outbox!.pop()),
      'Recovery manifest integrity mismatch',
    ],
    [
      'a newer schema',
      () => backUp((payload) => Object.assign(payload.recoveryManifest!, { offlineV2SchemaVersion: 999 })),
      'Unsupported',
    ],
    [
      'a made-up departure',
      unverified(({ timeEntries }) => Object.assign(timeEntries[0]!, { operationalState: 'interrupted' })),
      'fabricated departure',
    ],
    [
      'a pointer to a closed visit',
      unverified(({ timeEntries }) => Object.assign(timeEntries[1]!, { checkOutTs: 1 })),
      'inactive/interrupted visit',
    ],
    [
      'a column that is a statement',
      unverified(({ policyViolations }) => policyViolations.push({ 'a") --': 1 })),
      'Invalid evidence column',
    ],
    ['an entry without its session', unverified(({ sessions }) => sessions.shift()), 'FOREIGN KEY'],
    [
      'a colleague’s shift in the second pointer',
      () => openShift(ANDREI, SECOND_POINTER).then(() => backUp()),
      'worker does not match',
    ],
    ['an unreadable signed-in worker', backUp, 'unreadable', () => secureStore.setItem('auth_user', '{')],
    [
      'a locked secure store',
      backUp,
      'locked',
      async () => {
        // Just the signed-in worker is locked. Other secrets go through the original function,
        // kept before the spy replaces it.
        const read = secureStore.getItem;
        jest
          .spyOn(secureStore, 'getItem')
          .mockImplementation((key, options) =>
            key === 'auth_user' ? Promise.reject(new Error('locked')) : read(key, options),
          );
      },
    ],
    ['unsent work that it lacks', backUp, 'merge blocked', () => recordVisit({ checkIn: clock.now(), checkOut: null })],
    ['unsent work that cannot be read', backUp, 'disk', failReadOf('LIMIT 25')],
  ])('changes nothing for %s', async (_, makeFile, message, prepare = () => undefined) => {
    await recordVisits(1);
    await openShift();
    const path = await makeFile();
    await emptyThePhone();
    await prepare();
    // Taken after the preparation, so that what the case itself put on the phone belongs to the
    // state that must remain.
    const before = await everything();
    await expect(importFile(path)).rejects.toThrow(message);
    expect(await everything()).toEqual(before);
  });

  test('takes its keys back when one of them cannot be written', async () => {
    await keyValue.setItem('@sync_queue', 'old');
    await keyValue.setItem('@auth_transition_timeline_v1', 'old');
    const path = await backUp();
    await emptyThePhone();
    // The phone now has a newer value than the backup. The fault lets this key be written and
    // stops another one, and the import then has to put back `new` and not leave a mixture. The
    // faults are lifted before the value is read.
    await keyValue.setItem('@sync_queue', 'new');
    phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: '@auth_transition', effect: 'fail' }]);
    await expect(importFile(path)).rejects.toThrow();
    phone.storage.setFaults([]);
    expect(await keyValue.getItem('@sync_queue')).toBe('new');
  });
});

// Builds a file of the older format by hand, independently of the cipher module, so that reading
// it is checked against the format and not against the module's own writing.
test('a file of the older format is read, with its own passphrase only', async () => {
  const sha256 = (text: string) => createHash('sha256').update(text).digest();
  const text = JSON.stringify({ version: 1, createdAt: 5, asyncStorage: { '@note': 'șantier, de la poartă' } });
  let seed = `${PASSPHRASE}|aa|orvanta-local-recovery-backup`;
  // Each round hashes the hex text of the round before, not its raw bytes, and the reader has to
  // do the same to arrive at the same seed.
  for (let round = 0; round < 2048; round += 1) seed = sha256(seed).toString('hex');
  // A counter makes each block of 32 bytes different. The text is 78 bytes long in UTF-8, where
  // its two accented letters take two bytes each, so three blocks with 96 bytes cover it.
  const keystream = Buffer.concat([0, 1, 2].map((counter) => sha256(`${seed}:bb:${counter}`)));
  const cipherHex = Buffer.from(Buffer.from(text).map((byte, index) => byte ^ keystream[index]!)).toString('hex');
  const format = { version: 1, createdAt: 5, algorithm: 'sha256-xor-v1', saltHex: 'aa', nonceHex: 'bb' };
  // The checksum is taken of the plain text. Another passphrase gives another keystream and so a
  // text that does not match it, which is how the wrong one is told apart.
  const envelope = { ...format, cipherHex, checksumHex: sha256(text).toString('hex') };
  expect(await decryptEnvelope(envelope, PASSPHRASE)).toEqual(JSON.parse(text));
  await expect(decryptEnvelope(envelope, 'altă parolă')).rejects.toThrow(WRONG);
});
