/*
 * Supplies what tests of the attendance store start from: check-in and check-out commands with
 * defaults that a test can override, and a store over a ledger of its own. `openTestStore` notes
 * every database in a list shared by the module, and the `afterEach` hook registered here closes
 * them. The readers it returns query the tables directly, so a test sees what was written without
 * going through the store.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { openFreshLedger } from '../testing/freshLedger';
import type { CheckInCommand, CheckOutCommand } from './commits';
import type { StorePartners } from './context';
import { OfflineV2Store } from './index';
import type { StoredRow } from './rows';

export const OWNER = { companyId: 'company', workerId: 'worker' };
/**
 * Months count from zero, so this is 1 July 2024 at 06:00 UTC, which is 09:00 in Romania's summer
 * time.
 */
export const NINE = Date.UTC(2024, 6, 1, 6);
export const HOUR = 3_600_000;

export function checkIn(id: string, changes: Partial<CheckInCommand> = {}): CheckInCommand {
  return {
    ...OWNER,
    projectId: 'site',
    projectName: 'Site',
    checkInTs: NINE,
    dateKey: '2024-07-01',
    operationId: `op-${id}`,
    idempotencyKey: `key-${id}`,
    sessionGeneration: 4,
    payload: { source: 'mobile' },
    ...changes,
  };
}

/**
 * The id alone makes the operation id and the key, so a check-in and a check-out of one test need
 * different ids: '1' gives `op-1` in both. `hoursWorked` is not worked out again when `changes`
 * moves `checkOutTs`.
 */
export function checkOut(
  visit: { sessionId: string; entryId: string },
  id: string,
  changes: Partial<CheckOutCommand> = {},
): CheckOutCommand {
  return {
    ...OWNER,
    ...visit,
    projectId: 'site',
    checkOutTs: NINE + 8 * HOUR,
    hoursWorked: 8,
    operationId: `op-${id}`,
    idempotencyKey: `key-${id}`,
    payload: { source: 'mobile' },
    ...changes,
  };
}

const opened: SqliteConnection[] = [];

afterEach(async () => {
  // `splice(0)` empties the list as it hands it over, so the next test does not close these again.
  for (const database of opened.splice(0)) await database.close();
});

/** A store over a new ledger file, with a clock that the test moves. */
export async function openTestStore(partners: Partial<StorePartners> = {}) {
  const database = await openFreshLedger();
  opened.push(database);
  // The store's clock reads this object at each call, so setting `time.now` takes effect at once.
  const time = { now: NINE };
  const store = new OfflineV2Store({
    getDb: async () => database,
    now: () => time.now,
    retention: { run: async () => undefined },
    ...partners,
  });
  return { database, store, time, ...ledgerReaders(database) };
}

function ledgerReaders(database: SqliteConnection) {
  const all = (table: string, condition = '1') =>
    database.all<StoredRow>(`SELECT * FROM ${table} WHERE ${condition} ORDER BY rowid`);
  return {
    sessions: () => all('sessions'),
    entries: () => all('time_entries_v2'),
    outbox: () => all('outbox_v2'),
    journalStages: async () => (await all('operation_journal_v2')).map((row) => row.stage),
    /** Everything that a failed write must leave alone. */
    snapshot: async () =>
      JSON.stringify(
        await Promise.all(
          ['sessions', 'time_entries_v2', 'outbox_v2', 'operation_journal_v2', 'gps_archive_close_requests_v1'].map(
            (table) => all(table),
          ),
        ),
      ),
  };
}
