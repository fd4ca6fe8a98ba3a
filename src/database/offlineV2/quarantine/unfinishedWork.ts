import type { SqliteConnection } from '#platform/sqlite';
import { phoneTime } from '@/utils/time';
import { byClock, byOffice } from '@/utils/time/captureSkew';
import { sqlList } from '../../sql';
import { OUTBOX_STATES, REPORT_STATES } from '../schema/states';
import { readSchemaMeta, SCHEMA_META_KEYS, writeSchemaMeta } from '../schemaMeta';
import { interruptOpenEntry } from '../store/commits';
import { OPEN_ENTRY } from '../store/isAttendanceOperationallyActive';
import { CLOCK_OFFSET } from '../store/openSessions';

const UNFINISHED_ATTENDANCE = `(${sqlList(OUTBOX_STATES.unsettled)})`;
const UNFINISHED_REPORTS = `(${sqlList(REPORT_STATES.unfinished)})`;

/** In any firm: whose settings hold is not known yet when the ledger is opened. */
const LONGEST_SHIFT_ANYWHERE_MS = 86_400_000;

const CHOSEN = '(SELECT value FROM json_each(?1))';

const JOURNAL_COLUMNS = [
  'operation_id',
  'aggregate_type',
  'aggregate_id',
  'stage',
  'outcome',
  'error_code',
  'metadata_json',
  'created_at',
];

/**
 * Copies unfinished work into the ledger from an attached database that has the ledger's tables.
 * Its indexes are never asked: a stale one answers without an error, and without the rows that it missed.
 */
export class UnfinishedWork {
  /**
   * The worker of the visit e was told that he is not at work, and has recorded another since: the source lacks that. No
   * time tells it, as the phone's clock may have been ahead.
   */
  private readonly hasComeAgain: string;

  constructor(
    private readonly db: SqliteConnection,
    private readonly source: string,
  ) {
    this.hasComeAgain = `newer.worker_id = e.worker_id
      AND newer.entry_id NOT IN (SELECT entry_id FROM ${source}.time_entries_v2 NOT INDEXED)`;
  }

  countOutboxRows(): Promise<number> {
    return this.count('outbox_v2', UNFINISHED_ATTENDANCE);
  }

  async countReports(): Promise<number> {
    const table = await this.db.first(
      `SELECT 1 FROM ${this.source}.sqlite_master WHERE type = 'table' AND name = 'safety_incident_outbox_v1'`,
    );
    return table ? this.count('safety_incident_outbox_v1', UNFINISHED_REPORTS) : 0;
  }

  /**
   * Also where everything was sent, but the worker is still at work: his departure needs its visit. Once he has come
   * again, that visit has ended elsewhere.
   */
  async listVisits(): Promise<string[]> {
    const isRunning = `check_out_ts IS NULL AND check_in_ts > ${phoneTime.now() - LONGEST_SHIFT_ANYWHERE_MS}
      AND NOT EXISTS (SELECT 1 FROM main.time_entries_v2 AS newer WHERE ${this.hasComeAgain})`;
    const running = await this.list('entry_id', 'time_entries_v2', isRunning);
    return [...new Set([...(await this.listUnsentVisits()), ...running])];
  }

  private listUnsentVisits(): Promise<string[]> {
    return this.list('entry_id', 'outbox_v2', `state IN ${UNFINISHED_ATTENDANCE}`);
  }

  async isAnyUnsent(): Promise<boolean> {
    if ((await this.listUnsentVisits()).length > 0) return true;
    return (await this.countReports()) > 0 && (await this.listReports()).length > 0;
  }

  listReports(): Promise<string[]> {
    return this.list('outbox_id', 'safety_incident_outbox_v1', `state IN ${UNFINISHED_REPORTS}`);
  }

  /** Everything about these entries comes along, also what was sent already. */
  async copyVisits(entryIds: readonly string[]): Promise<void> {
    const { source } = this;
    const rowsOfVisits = `${source}.outbox_v2 NOT INDEXED WHERE entry_id IN ${CHOSEN}`;
    const copy = (table: string, key: string, condition: string) =>
      this.copyMissingRows(table, key, condition, entryIds);
    await copy(
      'sessions',
      'session_id',
      `lost.session_id IN (SELECT session_id FROM ${rowsOfVisits}
        UNION SELECT session_id FROM ${source}.time_entries_v2 NOT INDEXED WHERE entry_id IN ${CHOSEN})`,
    );
    await copy('time_entries_v2', 'entry_id', `lost.entry_id IN ${CHOSEN}`);
    await copy('outbox_v2', 'outbox_id', `lost.entry_id IN ${CHOSEN}`);
    await copy('dead_letter_v2', 'dead_letter_id', `lost.outbox_id IN (SELECT outbox_id FROM ${rowsOfVisits})`);
    const isSameRow = JOURNAL_COLUMNS.map((column) => `kept.${column} IS lost.${column}`).join(' AND ');
    await this.db.run(
      `INSERT INTO main.operation_journal_v2 (${JOURNAL_COLUMNS.join(', ')})
        SELECT ${JOURNAL_COLUMNS.map((column) => `lost.${column}`).join(', ')}
        FROM ${source}.operation_journal_v2 AS lost NOT INDEXED
        WHERE lost.operation_id IN (SELECT operation_id FROM ${rowsOfVisits}
            UNION SELECT operation_id FROM ${source}.time_entries_v2 NOT INDEXED WHERE entry_id IN ${CHOSEN})
          AND NOT EXISTS (SELECT 1 FROM main.operation_journal_v2 AS kept WHERE ${isSameRow})
        ORDER BY lost.id`,
      [JSON.stringify(entryIds)],
    );
    await this.interruptVisitsLeftBehind(entryIds);
  }

  /** An unsent visit has to reach the office, but must not run on beside the next one: people settle its hours. */
  private async interruptVisitsLeftBehind(entryIds: readonly string[]): Promise<void> {
    const visits = await this.db.all<{
      companyId: string;
      workerId: string;
      cameAt: number;
      clockOffsetMs: number | null;
      cameAgainAt: number;
      nextOffsetMs: number | null;
    }>(
      `SELECT e.company_id AS companyId, e.worker_id AS workerId, e.check_in_ts AS cameAt,
          ${CLOCK_OFFSET} AS clockOffsetMs,
          min(newer.check_in_ts) AS cameAgainAt,
          (SELECT ${CLOCK_OFFSET} FROM main.time_entries_v2 AS e WHERE e.entry_id = newer.entry_id) AS nextOffsetMs
        FROM main.time_entries_v2 AS e
        JOIN main.sessions AS s ON s.session_id = e.session_id AND s.status = 'active_local'
        JOIN main.time_entries_v2 AS newer ON ${this.hasComeAgain}
        WHERE e.entry_id IN ${CHOSEN} AND ${OPEN_ENTRY} GROUP BY e.entry_id`,
      [JSON.stringify(entryIds)],
    );
    for (const { companyId, workerId, cameAt, clockOffsetMs, cameAgainAt, nextOffsetMs } of visits) {
      const cameAgain = byOffice(cameAgainAt, nextOffsetMs ?? clockOffsetMs);
      const checkInTs = Math.max(cameAt, byClock(cameAgain, clockOffsetMs ?? nextOffsetMs));
      await interruptOpenEntry(this.db, { companyId, workerId, checkInTs }, phoneTime.now());
    }
  }

  /** Whoever was sending a report is gone: its claim is dropped and the report goes out again. */
  async copyReports(outboxIds: readonly string[]): Promise<void> {
    const now = phoneTime.now();
    const whenSending = (value: string, column: string) =>
      `CASE WHEN lost.state = 'processing' THEN ${value} ELSE lost.${column} END`;
    await this.copyMissingRows('safety_incident_outbox_v1', 'outbox_id', `lost.outbox_id IN ${CHOSEN}`, outboxIds, {
      processing_started_at: 'NULL',
      claim_owner: 'NULL',
      lease_expires_at: 'NULL',
      state: whenSending("'retrying'", 'state'),
      next_retry_at: whenSending(String(now), 'next_retry_at'),
      updated_at: whenSending(String(now), 'updated_at'),
      last_error_code: whenSending("'quarantine_recovered_processing'", 'last_error_code'),
    });
  }

  /**
   * By column name, as two files of one version may order their columns differently. Only a row that is already here is
   * passed over: any other collision has to fail, or its hours would be dropped in silence.
   */
  private async copyMissingRows(
    table: string,
    key: string,
    condition: string,
    chosen: readonly string[],
    changed: Record<string, string> = {},
  ): Promise<void> {
    // A file that was damaged before an update lacks the columns that are new.
    const columns = await this.db.all<{ name: string }>(
      "SELECT name FROM pragma_table_info(?1, 'main') WHERE name IN (SELECT name FROM pragma_table_info(?1, ?2))",
      [table, this.source],
    );
    const names = columns.map(({ name }) => name);
    await this.db.run(
      `INSERT INTO main.${table} (${names.join(', ')})
        SELECT ${names.map((name) => changed[name] ?? `lost."${name}"`).join(', ')} FROM ${this.source}.${table} AS lost NOT INDEXED
        WHERE ${condition} AND NOT EXISTS (SELECT 1 FROM main.${table} AS kept WHERE kept.${key} = lost.${key})`,
      [JSON.stringify(chosen)],
    );
  }

  private async count(table: string, states: string): Promise<number> {
    const row = await this.db.first<{ found: number }>(
      `SELECT count(*) AS found FROM ${this.source}.${table} NOT INDEXED WHERE state IN ${states}`,
    );
    return row?.found ?? 0;
  }

  /** Without what an earlier, partial salvage brought over: it may have been sent and cleared away since. */
  private async list(key: string, table: string, condition: string): Promise<string[]> {
    const rows = await this.db.all<{ id: string }>(
      `SELECT DISTINCT ${key} AS id FROM ${this.source}.${table} AS e NOT INDEXED WHERE ${condition}`,
    );
    const salvaged = await readSalvagedIds(this.db);
    return rows.map(({ id }) => id).filter((id) => !salvaged.includes(id));
  }
}

async function readSalvagedIds(db: SqliteConnection): Promise<string[]> {
  return JSON.parse((await readSchemaMeta(db, SCHEMA_META_KEYS.quarantineSalvagedIds)) ?? '[]') as string[];
}

export async function rememberSalvaged(db: SqliteConnection, ids: readonly string[]): Promise<void> {
  const all = [...(await readSalvagedIds(db)), ...ids];
  await writeSchemaMeta(db, SCHEMA_META_KEYS.quarantineSalvagedIds, JSON.stringify(all));
}
