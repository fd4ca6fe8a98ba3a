/*
 * Compares a phone with a year of data against one with a month of it: the time to open the
 * ledger, to run a retention pass and to make a backup, and the memory that a backup uses. Both
 * ledgers are laid down in a temporary folder and closed, so that openings can be timed first;
 * then both stay open for the rest. The backup works through shared objects, so a ledger has to be
 * put in place before its run.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { crypto } from '#platform/crypto';
import type { SqliteConnection } from '#platform/sqlite';
import { OfflineV2SqliteClient, offlineV2SqliteClient, runOfflineV2Retention } from '@/database/offlineV2';
import { removeEmptiedEvidence } from '@/database/offlineV2/emptiedEvidence';
import { addEmptiedPoints } from '@/database/offlineV2/testing/emptiedPoints';
import { storageOf } from '@/platform/node/storageOf';
import { localRecoveryBackupService } from '@/services/recovery/backup';
import { compare, type Measure } from './compare';
import { withEverythingAuthorised } from './evidenceMeasures';
import { addPoints, addVisits, HOUR, OWNER, VISITS_A_DAY } from './ledger';
import { megabytesInUse, putInPlace } from './syncMeasures';

const DAY = 24 * HOUR;
const POINTS_A_DAY = 730;
/**
 * Rounded down to whole milliseconds: 86,400,000 / 730 gives 118,356, a point about every two
 * minutes.
 */
const EVERY_MS = Math.floor(DAY / POINTS_A_DAY);
/** Retention empties what is older. */
const DAYS_WITH_CONTENT = 30;

/** As often as it runs in the phone's life, which takes away what it no longer needs. */
async function tidy(ledger: SqliteConnection): Promise<void> {
  await runOfflineV2Retention(ledger);
  await removeEmptiedEvidence(ledger);
}

async function layDown(folder: string, days: number): Promise<void> {
  const client = new OfflineV2SqliteClient({ storage: () => storageOf(folder) });
  const ledger = await client.getDb();
  await ledger.exec('PRAGMA synchronous = OFF');
  await addVisits(ledger, days * VISITS_A_DAY);
  // The start of the points with content, not their end: an hour inside the 30 days, so that they
  // are not yet too old. From here 29 days of points, 21,170 in all, run until about 23 hours ago.
  const latest = Date.now() - DAYS_WITH_CONTENT * DAY + HOUR;
  const points = { ...OWNER, everyMs: EVERY_MS };
  await addPoints(ledger, OWNER, { count: (DAYS_WITH_CONTENT - 1) * POINTS_A_DAY, everyMs: EVERY_MS, firstAt: latest });
  // Runs before the emptied points are added, so it touches only those with content.
  await ledger.run(`UPDATE location_activity_samples_v2 SET archive_state = 'verified', synced_location = 1,
    archive_stream_id = 'stream', archive_ordinal = rowid, archive_chunk_id = 'chunk_' || rowid / 256`);
  // A year gives 335 * 730 = 244,550 emptied points, placed so that they end one step before the
  // first with content. A month gives 0 and skips them.
  const emptied = (days - DAYS_WITH_CONTENT) * POINTS_A_DAY;
  if (emptied > 0) await addEmptiedPoints(ledger, { ...points, count: emptied, firstAt: latest - emptied * EVERY_MS });
  const countRows = async () =>
    (await ledger.first<{ rows: number }>('SELECT COUNT(*) AS rows FROM location_activity_samples_v2'))!.rows;
  // Tidies until a pass leaves the number of rows as it was, say 1000, 600, 600, so that the timed
  // passes later meet a ledger that has settled. An empty table ends the loop before any pass.
  for (let before = 0, rows = await countRows(); rows !== before; rows = await countRows()) {
    before = rows;
    await tidy(ledger);
  }
  // The server's copy begins afresh from time to time, and this log of changes with it.
  await ledger.run('DELETE FROM recovery_export_changes_v1');
  await client.destroy();
}

async function openPhone(folder: string): Promise<OfflineV2SqliteClient> {
  const client = new OfflineV2SqliteClient({ storage: () => storageOf(folder) });
  await client.getDb();
  return client;
}

const opening = (folder: string) => ({ run: async () => (await openPhone(folder)).destroy() });

const backupOf = (client: OfflineV2SqliteClient, ledger: SqliteConnection) => ({
  // Both phones share these objects and the last one prepared holds them, so this must come right
  // before the runs of its own ledger.
  prepare() {
    putInPlace(ledger);
    Object.assign(offlineV2SqliteClient, { readAside: client.readAside.bind(client) });
  },
  run: () => localRecoveryBackupService.createAutomaticBackupIfDue({ force: true, keepLatest: 1 }),
});

/** The most that was in use when a table had been read, or the whole was sealed. */
async function memoryOf({ prepare, run }: ReturnType<typeof backupOf>): Promise<number> {
  const { sha256, encryptAesGcm } = crypto;
  let most = 0;
  // Passes arguments and answers through unchanged and takes the memory after each call has
  // answered, keeping the highest value.
  const measured =
    <Args extends unknown[], Answer>(work: (...args: Args) => Promise<Answer>) =>
    async (...args: Args): Promise<Answer> => {
      const answer = await work(...args);
      most = Math.max(most, megabytesInUse());
      return answer;
    };
  Object.assign(crypto, { sha256: measured(sha256), encryptAesGcm: measured(encryptAesGcm) });
  prepare();
  await run();
  // The plain functions go back, so that the next measurement does not wrap the wrappers of this
  // one.
  Object.assign(crypto, { sha256, encryptAesGcm });
  return most;
}

/** What a phone has after a year of work, against one that is a month old. */
export async function measureYear(): Promise<Measure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-bench-'));
  const [year, month] = [join(folder, 'year'), join(folder, 'month')];
  return withEverythingAuthorised(async () => {
    await layDown(year, 365);
    await layDown(month, 30);
    const openings = await compare(opening(year), opening(month), 10);

    const [ofYear, ofMonth] = [await openPhone(year), await openPhone(month)];
    const [yearLedger, monthLedger] = [await ofYear.getDb(), await ofMonth.getDb()];
    const passes = await compare({ run: () => tidy(yearLedger) }, { run: () => tidy(monthLedger) }, 100);
    const [yearBackup, monthBackup] = [backupOf(ofYear, yearLedger), backupOf(ofMonth, monthLedger)];
    const { measured, reference } = await compare(yearBackup, monthBackup, 6);
    const seconds = { measured: measured / 1000, reference: reference / 1000 };
    // After the timings, which the wrapped functions would otherwise burden, and one phone after
    // the other, as both replace the same functions.
    const memory = { measured: await memoryOf(yearBackup), reference: await memoryOf(monthBackup) };
    await Promise.all([ofYear.destroy(), ofMonth.destroy()]);
    rmSync(folder, { recursive: true });

    const against = { referenceName: "with a month's", goal: 1.5 };
    return [
      { name: "Opening the ledger with a year's data", ...against, ...openings, unit: 'ms' },
      { name: "A retention pass with a year's data", ...against, ...passes, unit: 'ms' },
      { name: "An automatic backup with a year's data", ...against, ...seconds, unit: 's' },
      { name: "Memory in use for a backup with a year's data", ...against, ...memory, unit: 'MB' },
    ];
  });
}
