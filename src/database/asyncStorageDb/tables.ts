import type { OfflineDatabase } from './index';

/** Each table is one JSON list under one key, and whole in memory. */
export const TABLES = {
  projects: { key: '@offline_projects', cache: 'projectsCache' },
  workers: { key: '@offline_workers', cache: 'workersCache' },
  time_entries: { key: '@offline_time_entries', cache: 'timeEntriesCache' },
  daily_logs: { key: '@offline_daily_logs', cache: 'dailyLogsCache' },
  sync_queue: { key: '@offline_sync_queue', cache: 'syncQueueCache' },
  location_samples: { key: '@offline_location_samples', cache: 'locationSamplesCache' },
} as const;

export type TableName = keyof typeof TABLES;
export type TableRow = { id: string | number };

export const TABLE_NAMES = Object.keys(TABLES) as TableName[];
export const SAMPLES_KEY = TABLES.location_samples.key;

/** The new value while a write is under way, and the value that it replaces. */
export function companionsOf(key: string): [temp: string, backup: string] {
  return [`${key}_temp`, `${key}_backup`];
}

export function tableOfKey(key: string): TableName | undefined {
  return TABLE_NAMES.find((name) => TABLES[name].key === key);
}

/**
 * The table itself. It is changed in place, so that a write which waits for its turn stores the table as it then stands;
 * only a clearing puts a new list in its place, and leaves whatever is still under way with the old one.
 */
export function rowsOf(db: OfflineDatabase, name: TableName): TableRow[] {
  return db[TABLES[name].cache];
}

export function emptyTable(db: OfflineDatabase, name: TableName): void {
  db[TABLES[name].cache] = [];
}

export function replaceRows<Row>(rows: Row[], next: readonly Row[]): void {
  const kept = [...next];
  rows.length = 0;
  for (const row of kept) rows.push(row);
}

/** How many went. */
export function removeRows<Row>(rows: Row[], isDoomed: (row: Row) => boolean): number {
  const before = rows.length;
  replaceRows(
    rows,
    rows.filter((row) => !isDoomed(row)),
  );
  return before - rows.length;
}

/** Takes the place of the known row, or the end of the table. */
export function putRow<Row>(rows: Row[], known: Row | undefined, row: Row): Row[] {
  const place = known === undefined ? -1 : rows.indexOf(known);
  if (place < 0) rows.push(row);
  else rows[place] = row;
  return rows;
}
