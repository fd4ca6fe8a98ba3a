import type { SqliteConnection } from '#platform/sqlite';
import { errorText } from '@/utils/errorText';
import { phoneTime } from '@/utils/time';
import { isDamageReport } from '../../encryptedDatabaseOpener/connections';
import { runOpeningTransaction } from '../../openingTransaction';
import { readSchemaMeta, SCHEMA_META_KEYS, writeSchemaMeta } from '../schemaMeta';
import { besideDatabase } from './fence';
import { ReadableRows } from './readableRows';
import { rememberSalvaged, UnfinishedWork } from './unfinishedWork';

export interface SalvageSupport {
  /** The key under which a quarantined file is read; empty for a plaintext one. */
  keyForFile(path: string): Promise<string>;
  report(message: string, context: Record<string, unknown>): void;
}

/**
 * Copies unfinished work out of the quarantined file, which is never deleted. Answers false when some may be left in it:
 * that is owed, and the next open tries again.
 */
export async function salvageQuarantinedPunchesIfRequired(
  db: SqliteConnection,
  pathOfThisOpen: string | null,
  support: SalvageSupport,
): Promise<boolean> {
  const quarantinePath = pathOfThisOpen ?? (await readOwedPath(db));
  if (!quarantinePath) return true;
  const attach = async () => db.attach(quarantinePath, 'quarantine', await support.keyForFile(quarantinePath));
  const detach = () => db.exec('DETACH DATABASE quarantine').catch(() => undefined);
  try {
    await attach();
    const found = await salvageWhole(db);
    await settleDebt(db, quarantinePath);
    support.report('offline_v2_quarantine_salvage', { quarantinePath, ...found, salvagedAt: phoneTime.now() });
    return true;
  } catch (error) {
    support.report('offline_v2_quarantine_salvage', { quarantinePath, salvageError: errorText(error ?? 'unknown') });
    const reopen = async () => {
      await detach();
      await attach();
    };
    await salvageVisitByVisit(db, reopen).catch(() => undefined);
    // Any other failure may pass, and may have kept back what can be read.
    if (!isDamageReport(error)) return false;
    return settleUnlessOwed(db, quarantinePath, reopen).catch(() => false);
  } finally {
    await detach();
  }
}

/** A debt that no later start can pay would be tried again at each, and would forbid the phone a restore for ever. */
async function settleUnlessOwed(
  db: SqliteConnection,
  quarantinePath: string,
  reopen: () => Promise<void>,
): Promise<boolean> {
  const isReadable = await reopen().then(
    () => true,
    (error) => {
      // The key is another one than the file's, or the first page is torn.
      if (/not a database/i.test(errorText(error))) return false;
      throw error;
    },
  );
  if (isReadable && (await new UnfinishedWork(db, 'quarantine').isAnyUnsent())) return false;
  await settleDebt(db, quarantinePath);
  return true;
}

async function salvageWhole(db: SqliteConnection) {
  const work = new UnfinishedWork(db, 'quarantine');
  const salvagedUnfinishedAttendanceRows = await work.countOutboxRows();
  const salvagedUnfinishedSafetyRows = await work.countReports();
  const visits = await work.listVisits();
  if (visits.length > 0 || salvagedUnfinishedSafetyRows > 0) {
    await runOpeningTransaction(db, async () => {
      if (visits.length > 0) await work.copyVisits(visits);
      if (salvagedUnfinishedSafetyRows > 0) await work.copyReports(await work.listReports());
    });
  }
  return { salvagedUnfinishedAttendanceRows, salvagedUnfinishedSafetyRows };
}

/** A visit whose check-in or end is on an unreadable page would reach the backend torn: it waits for the whole. */
const READABLE_VISITS = `SELECT entry_id AS id FROM readable.time_entries_v2 AS entry
  WHERE session_id IN (SELECT session_id FROM readable.sessions)
    AND (server_entry_id IS NOT NULL OR EXISTS (SELECT 1 FROM readable.outbox_v2 AS sent
      WHERE sent.entry_id = entry.entry_id AND sent.event_type = 'checkin_create'))
    AND ((check_out_ts IS NULL AND operational_state IS NOT 'interrupted') OR EXISTS (
      SELECT 1 FROM readable.outbox_v2 AS sent
      WHERE sent.entry_id = entry.entry_id
        AND sent.event_type = iif(entry.check_out_ts IS NULL, 'session_interrupted', 'checkout_update')))`;

/** One unreadable page must not hold back the hours on all the others. */
async function salvageVisitByVisit(db: SqliteConnection, reopen: () => Promise<void>): Promise<void> {
  await reopen();
  await db.attach(':memory:', 'readable', '');
  try {
    const rows = new ReadableRows(db, reopen);
    await rows.gather('outbox_v2', 'outbox_id');
    const running = 'SELECT entry_id FROM quarantine.time_entries_v2 NOT INDEXED WHERE check_out_ts IS NULL';
    await rows.gather('time_entries_v2', 'entry_id', 'SELECT entry_id FROM readable.outbox_v2', running);
    await rows.gather('sessions', 'session_id', 'SELECT session_id FROM readable.time_entries_v2');
    await rows.gather('dead_letter_v2', 'operation_id', 'SELECT operation_id FROM readable.outbox_v2');
    await rows.gather('operation_journal_v2', 'operation_id', 'SELECT operation_id FROM readable.outbox_v2');

    const work = new UnfinishedWork(db, 'readable');
    const unfinished = await work.listVisits();
    for (const { id } of await db.all<{ id: string }>(READABLE_VISITS)) {
      if (!unfinished.includes(id)) continue;
      await runOpeningTransaction(db, async () => {
        await work.copyVisits([id]);
        await rememberSalvaged(db, [id]);
      }).catch(() => undefined);
    }

    await rows.gather('safety_incident_outbox_v1', 'outbox_id');
    const reports = await work.listReports();
    await runOpeningTransaction(db, async () => {
      await work.copyReports(reports);
      await rememberSalvaged(db, reports);
    });
  } finally {
    await db.exec('DETACH DATABASE readable').catch(() => undefined);
  }
}

/** A file that was quarantined before its own salvage was complete hands that debt on. */
async function settleDebt(db: SqliteConnection, salvagedPath: string): Promise<void> {
  const { quarantineRecoveryRequired, quarantinePath, quarantineSalvagedIds } = SCHEMA_META_KEYS;
  const rows = await db
    .all<{ key: string; value: string }>('SELECT key, value FROM quarantine.schema_meta')
    .catch(() => []);
  const older = new Map(rows.map(({ key, value }) => [key, value]));
  const storedPath = older.get(quarantinePath);
  const olderPath = storedPath && besideDatabase(storedPath, salvagedPath);
  const isOwed = older.get(quarantineRecoveryRequired) === '1' && olderPath && olderPath !== salvagedPath;
  await writeSchemaMeta(db, quarantineSalvagedIds, (isOwed && older.get(quarantineSalvagedIds)) || '[]');
  if (isOwed) await writeSchemaMeta(db, quarantinePath, olderPath);
  await writeSchemaMeta(db, quarantineRecoveryRequired, isOwed ? '1' : '0');
}

async function readOwedPath(db: SqliteConnection): Promise<string | null> {
  if ((await readSchemaMeta(db, SCHEMA_META_KEYS.quarantineRecoveryRequired)) !== '1') return null;
  const path = (await readSchemaMeta(db, SCHEMA_META_KEYS.quarantinePath))?.trim();
  if (!path) await writeSchemaMeta(db, SCHEMA_META_KEYS.quarantineRecoveryRequired, '0');
  return path ? besideDatabase(path, db.databasePath) : null;
}
