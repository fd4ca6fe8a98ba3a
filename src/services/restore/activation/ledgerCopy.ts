/*
 * Copies the candidate's rows from staging into the target ledger, table by table in the order of
 * the export sources. It first adds up what the rows will take and lowers that sum with each row
 * written, so the demand for free space shrinks as the copy proceeds. Rows are listed in small
 * pages of ids and sizes, then read and inserted one at a time. The caller supplies the expected
 * row counts, and requireRoom is also handed out for writes that follow the copy.
 */
import type { SqliteConnection } from '#platform/sqlite';
import {
  RECOVERY_EXPORT_SOURCES,
  type RecoveryExportSource,
  recoveryRecordJson,
} from '@/database/offlineV2/schema/recoveryExport';
import { insertRow, type StoredRow } from '@/database/offlineV2/store/rows';
import { findRow } from '@/database/sql';
import { demand, importInteger, type RestoreScope } from '@/services/recovery/formats';
import { MOST_COUNTED_ROWS, RESTORE_ATTENDANCE_RESERVE } from '../staging/limits';
import type { ActivationServices, CandidateRowCounts } from '../types';

const ROWS_PER_PAGE = 10;
/**
 * Held against each single row, its surcharge included; a row of exactly this size still passes.
 */
const MOST_PAGE_BYTES = 1_048_576;
const ROW_BYTES = 4096;
/**
 * Never subtracted again: once all counted rows are copied, remaining is back at this amount and
 * keeps room for later writes.
 */
const COPY_BYTES = 1_048_576;
const MOST_COLUMNS = 64;
const CHANGED = 'recovery_restore_candidate_changed';

/**
 * The expression needs the table under the alias r. It counts bytes, not characters, and adds the
 * surcharge: a record of 1000 bytes counts as 5096.
 */
const sizeOf = (source: RecoveryExportSource) => `octet_length(${recoveryRecordJson(source, 'r')}) + ${ROW_BYTES}`;

/** Copies the candidate into the live ledger, as long as the phone has room for all that is still to come. */
export async function createLedgerCopy(
  staging: SqliteConnection,
  target: SqliteConnection,
  scope: RestoreScope,
  services: Pick<ActivationServices, 'availableBytes' | 'current'>,
) {
  let remaining = COPY_BYTES;
  for (const source of RECOVERY_EXPORT_SOURCES) {
    const rows = await staging.first<{ bytes: number }>(
      `SELECT ifnull(sum(bytes), 0) AS bytes
        FROM (SELECT ${sizeOf(source)} AS bytes FROM ${source.table} r LIMIT ${MOST_COUNTED_ROWS})`,
    );
    // NaN spoils the sum for good, so a missing answer ends in the demand below and is not taken
    // for an empty table.
    remaining += rows?.bytes ?? Number.NaN;
  }
  demand(importInteger(remaining), 'recovery_restore_storage_unknown');

  /** Before every write. */
  async function requireRoom(): Promise<void> {
    const free = await services.availableBytes();
    // Four times the outstanding bytes must be free on top of the reserve: 2 MiB left to copy ask
    // for the reserve plus 8 MiB. An unknown amount of free space counts as too little.
    const suffices = Number.isFinite(free) && free >= RESTORE_ATTENDANCE_RESERVE + 4 * remaining;
    demand(suffices, 'recovery_restore_storage_reserve');
    // Comes after the wait for the free space, as the last thing before the caller writes.
    services.current();
  }

  async function copyRow({ table, keyColumn }: RecoveryExportSource, id: string, bytes: number): Promise<void> {
    const row = await findRow<StoredRow>(staging, table, { [keyColumn]: id });
    // A row that has vanished since its page was listed fails here as well.
    const isOwn = row?.company_id === scope.companyId && row.worker_id === scope.workerId;
    demand(isOwn, 'recovery_restore_candidate_scope');
    await requireRoom();
    await insertRow(target, table, row);
    // Lowered only after the insert, so the row being written is still part of its own demand for
    // room.
    remaining -= bytes;
  }

  async function copyTable(source: RecoveryExportSource, expected: number): Promise<void> {
    const { table, keyColumn } = source;
    await requireSameColumns(staging, target, table);
    let afterId = '';
    for (let copied = 0; copied < expected; ) {
      const page = await staging.all<{ id: string; bytes: number }>(
        `SELECT ${keyColumn} AS id, ${sizeOf(source)} AS bytes FROM ${table} r
          WHERE ${keyColumn} > ? ORDER BY ${keyColumn} LIMIT ${ROWS_PER_PAGE}`,
        [afterId],
      );
      // With 12 rows expected, the pages hold 10 and 2. A thirteenth row makes the second page 3
      // long and fails; with only 11 rows, the third page is empty and fails.
      demand(page.length > 0 && copied + page.length <= expected, CHANGED);
      for (const { id, bytes } of page) {
        const isBounded = importInteger(bytes) && bytes <= MOST_PAGE_BYTES;
        demand(isBounded, 'recovery_restore_candidate_payload_size');
        await copyRow(source, id, bytes);
        copied += 1;
        afterId = id;
      }
    }
  }

  return {
    requireRoom,
    async copyAll(counts: CandidateRowCounts): Promise<void> {
      // The counts have no names: each belongs to the source at the same index, so both lists must
      // keep one order.
      for (const [index, source] of RECOVERY_EXPORT_SOURCES.entries()) await copyTable(source, counts[index]!);
    },
  };
}

/** Their order differs between files that began at different versions. */
async function requireSameColumns(staging: SqliteConnection, target: SqliteConnection, table: string): Promise<void> {
  const namesIn = async (db: SqliteConnection) => {
    const columns = await db.all<{ name: string }>('SELECT name FROM pragma_table_info(?) ORDER BY name', [table]);
    return columns.map(({ name }) => name);
  };
  const names = await namesIn(staging);
  // SQLite reports no columns for a table that does not exist, so without the first condition a
  // table missing on both sides would pass as equal.
  const isSound =
    names.length > 0 &&
    names.length <= MOST_COLUMNS &&
    names.every((name) => /^[a-z][a-z0-9_]*$/.test(name)) &&
    names.join() === (await namesIn(target)).join();
  demand(isSound, 'recovery_restore_target_schema');
}
