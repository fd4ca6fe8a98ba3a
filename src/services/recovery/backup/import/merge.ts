/*
 * Merges a snapshot into the OfflineV2 ledger within one atomic transaction. The insertions are
 * planned beforehand; inside the transaction the phone's unresolved rows are compared with the
 * backup, and one without an exact twin there ends the merge before the first insert. Visits that
 * the ledger knows under other ids are then left out, as are rows without a company where a
 * trigger demands one, and the rest is inserted. A refused merge returns false from the
 * transaction and becomes an error only after it.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { offlineV2SqliteClient, runAtomicTransaction } from '@/database/offlineV2';
import { fieldOf, selectAsRecord } from '@/database/offlineV2/columns';
import { type PlainRecord, recordsOf, trimmedOrNull } from '@/utils/plainData';
import { demand, isAbsent } from '../../formats';
import type { OfflineV2Snapshot } from '../payload';
import { LEDGER_TABLES } from '../tables';
import { type Insertion, planInsertions } from './insertions';
import { withoutKnownOpenVisits } from './knownVisits';
import { assertSnapshotOperationalTruth } from './snapshotChecks';

const GUARDED_ROWS = 25;
const OWNER = ['company_id', 'worker_id'];
const OPERATION = ['operation_id', 'idempotency_key', ...OWNER];

/** What the phone has not settled yet, and the columns in which the backup must hold the very same. */
const UNRESOLVED = [
  {
    member: 'outbox',
    where: `state <> 'done'`,
    identity: ['outbox_id', ...OPERATION, 'payload_hash', 'session_generation'],
  },
  { member: 'timeEntries', where: `sync_state <> 'synced' OR needs_review = 1`, identity: ['entry_id', ...OPERATION] },
  { member: 'sessions', where: `status = 'active_local'`, identity: ['session_id', ...OWNER] },
] as const;

/**
 * Makes a ledger value and a backup value comparable. A generation of 3 equals one of '3', as both
 * become the number 3, while one that is not numeric becomes NaN, which equals nothing, so its row
 * never finds a twin. In the other fields whatever is not a string counts as null, so a null
 * column agrees with a field that the backup lacks.
 */
function comparable(field: string, value: unknown): string | number | null {
  if (field === 'sessionGeneration') return isAbsent(value) ? null : Number(value);
  return typeof value === 'string' ? value : null;
}

async function holdsAllUnresolvedWork(db: SqliteConnection, snapshot: OfflineV2Snapshot): Promise<boolean> {
  for (const { member, where, identity } of UNRESOLVED) {
    const rows = await db.all<PlainRecord>(
      `SELECT ${selectAsRecord(identity)} FROM ${LEDGER_TABLES[member].table} WHERE ${where} LIMIT ${GUARDED_ROWS}`,
    );
    const fields = identity.map(fieldOf);
    const isTwin = (a: PlainRecord, b: PlainRecord) =>
      fields.every((field) => comparable(field, a[field]) === comparable(field, b[field]));
    const saved = recordsOf(snapshot[member]);
    // Only the phone's rows need a twin: further rows in the backup do no harm, and a phone with
    // nothing unresolved passes, since every is true for an empty list.
    if (!rows.every((row) => saved.some((other) => isTwin(row, other)))) return false;
  }
  return true;
}

/** Their triggers would end the whole merge at a row without a company, where a broken rule only skips the row. */
async function tablesThatDemandACompany(db: SqliteConnection): Promise<Set<string>> {
  // Matches by name alone: for time_entries_v2 the trigger has to be called
  // trg_time_entries_v2_company_insert.
  const triggers = await db.all<{ tbl_name: string }>(
    `SELECT tbl_name FROM sqlite_master WHERE type = 'trigger' AND name = 'trg_' || tbl_name || '_company_insert'`,
  );
  return new Set(triggers.map((trigger) => trigger.tbl_name));
}

async function insert(db: SqliteConnection, { table, values, reopensReview }: Insertion): Promise<void> {
  const columns = Object.keys(values).map((column) => `"${column}"`);
  // Names and placeholders are part of the text, the values are bound. Object.keys and
  // Object.values list one object in the same order, so each value meets its own column.
  const { changes } = await db.run(
    `INSERT OR IGNORE INTO ${table} (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})`,
    Object.values(values),
  );
  // No change means that the ledger did not take the row. The visit then keeps its present status,
  // or a second import of the same file would reopen a review that has been settled on the phone
  // since.
  if (!reopensReview || changes === 0) return;
  await db.run(
    `UPDATE time_entries_v2 SET needs_review = 1, status = 'pending_review', sync_state = 'failed'
     WHERE entry_id = ? AND company_id = ? AND worker_id = ?`,
    [values.entry_id ?? null, values.company_id ?? null, values.worker_id ?? null],
  );
}

/** Adds the rows that the ledger lacks and overwrites none. Answers how many it looked at. */
export async function importOfflineV2Snapshot(snapshot: OfflineV2Snapshot): Promise<number> {
  demand(isOfflineV2Enabled(), 'OfflineV2 snapshot import requires OfflineV2 to be enabled.');
  // With false, missing operational fields are let pass, because a file without a manifest may
  // lack them. In importEncryptedBackup, a snapshot with a manifest has been through the stricter
  // check already, if its schema version calls for it.
  assertSnapshotOperationalTruth(snapshot, false);
  const insertions = planInsertions(snapshot);
  const db = await offlineV2SqliteClient.getDb();
  const isMerged = await runAtomicTransaction(db, 'local_backup_import', async () => {
    // In the same turn as the merge, so that no check-in comes between the two.
    if (!(await holdsAllUnresolvedWork(db, snapshot))) return false;
    const strict = await tablesThatDemandACompany(db);
    for (const insertion of await withoutKnownOpenVisits(db, insertions)) {
      if (!strict.has(insertion.table) || trimmedOrNull(insertion.values.company_id)) await insert(db, insertion);
    }
    return true;
  });
  demand(
    isMerged,
    'OfflineV2 recovery merge blocked because existing unresolved attendance work does not exactly match the backup identities.',
  );
  return insertions.length;
}
