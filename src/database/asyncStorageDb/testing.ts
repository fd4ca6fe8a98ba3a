/*
 * Supplies the tests with a filled database, a catalogue of typical writes and a check of what
 * must survive them. `fillTables` stores the starting rows, and the entries of `WRITES` rely on
 * them: each has a `run` that performs one operation and an `isIn` that tells from the tables in
 * memory whether it took effect. `assertSound` holds for the starting rows both with and without
 * any one of these writes, so it can be applied after a restart at any point.
 */
import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import { OfflineDatabase, type OfflineTimeEntry } from './index';
import { rowsOf, TABLE_NAMES, type TableRow } from './tables';

export const COMPANY = 'company';
export const WORKER = 'worker';

/** The answer of work that may wait for the phone's clock. */
export async function whileTimePasses<T>(work: Promise<T>): Promise<T> {
  let isSettled = false;
  const settle = () => {
    isSettled = true;
  };
  // Both outcomes end the loop, and handling the rejection here keeps it from counting as
  // unhandled. The caller still receives it through the returned promise.
  work.then(settle, settle);
  while (!isSettled) {
    // The short pause lets pending callbacks run before the phone's clock moves on by a second. A
    // limit of 30,000 ms is thus reached after about 30 rounds.
    await new Promise((resume) => setTimeout(resume, 2));
    if (!isSettled) await phone.time.advance(1000);
  }
  return work;
}

/**
 * `changes` is spread last, so it overrides any default, the id included.
 */
export function entry(id: string, changes: Partial<OfflineTimeEntry> = {}): OfflineTimeEntry {
  const now = clock.now();
  return {
    id,
    company_id: COMPANY,
    worker_id: WORKER,
    project_id: 'site',
    date: now,
    check_in: now,
    synced: 0,
    created_at: now,
    ...changes,
  };
}

export async function startDatabase(): Promise<OfflineDatabase> {
  const db = new OfflineDatabase();
  await db.initialize();
  return db;
}

/** What every phone of these tests already holds. */
export async function fillTables(): Promise<void> {
  const db = await startDatabase();
  for (const id of ['open', 'sent', 'other']) await db.insertTimeEntry(entry(id));
  // 'other' becomes the one synced entry, which the purge is to remove, while 'open' and 'sent'
  // stay unsynced.
  await db.markTimeEntrySynced('other', 'server-other');
  for (const id of ['open', 'sent', 'other']) await db.queueSyncOperation('update', 'time_entries', id, { id });
  await db.insertProject({ convex_id: 'site', company_id: COMPANY, name: 'Site' });
  await db.insertLocationSample(sample(1));
}

/**
 * Minute 1 gives the timestamp 60,000 that `assertSound` looks for, and minute 9 gives 540,000 for
 * the sample write.
 */
const sample = (minute: number) => ({ company_id: COMPANY, worker_id: WORKER, timestamp: minute * 60_000 });

const itemOf = (db: OfflineDatabase, record: string) => db.syncQueueCache.find(({ record_id }) => record_id === record);

interface Write {
  run(db: OfflineDatabase): Promise<unknown>;
  /** Whether the tables hold what the operation was to bring about. */
  isIn(db: OfflineDatabase): boolean;
}

export const WRITES = {
  'check-in': {
    run: (db) => db.insertTimeEntry(entry('new')),
    isIn: (db) => db.timeEntriesCache.some(({ id }) => id === 'new'),
  },
  'check-out': {
    // Uses an id that is already stored, so the insert has to replace the row; a second row with
    // the id 'open' would fail `assertSound`.
    run: (db) => db.insertTimeEntry(entry('open', { check_out: 5 })),
    isIn: (db) => db.timeEntriesCache.some(({ id, check_out }) => id === 'open' && check_out === 5),
  },
  'queued change': {
    run: (db) => db.queueSyncOperation('create', 'time_entries', 'new', {}),
    isIn: (db) => itemOf(db, 'new') !== undefined,
  },
  'entry taken in by the server': {
    run: (db) => db.markTimeEntrySynced('sent', 'server'),
    // Tests for the absence of an unsynced 'sent', so it holds whether the row keeps its id or
    // takes another. The queued change must mention the server's id as well.
    isIn: (db) =>
      !db.timeEntriesCache.some(({ id, synced }) => id === 'sent' && synced === 0) &&
      itemOf(db, 'sent')?.data.includes('server') === true,
  },
  'change that failed': {
    // The `!` relies on `fillTables` having queued an item for this record.
    run: (db) => db.markSyncItemFailed(itemOf(db, 'open')!.id, 'refused'),
    isIn: (db) => itemOf(db, 'open')?.last_error === 'refused',
  },
  'change that was sent': {
    run: (db) => db.markSyncItemComplete(itemOf(db, 'other')!.id),
    isIn: (db) => itemOf(db, 'other') === undefined,
  },
  project: {
    run: (db) => db.bulkUpsertProjects([{ convex_id: 'new', company_id: COMPANY, name: 'New' }]),
    isIn: (db) => db.projectsCache.some(({ id }) => id === 'new'),
  },
  sample: {
    run: (db) => db.insertLocationSample(sample(9)),
    isIn: (db) => db.locationSamplesCache.some(({ timestamp }) => timestamp === 9 * 60_000),
  },
  'purge of a worker': {
    run: (db) => db.purgeWorkers(COMPANY, [WORKER]),
    isIn: (db) => !db.timeEntriesCache.some(({ synced }) => synced === 1),
  },
} satisfies Record<string, Write>;

export type WriteName = keyof typeof WRITES;

/** What a phone may never lose, whatever was under way: each row once. */
export function assertSound(db: OfflineDatabase): void {
  for (const name of TABLE_NAMES) {
    const ids = rowsOf(db, name).map(({ id }: TableRow) => id);
    // The set keeps the first of each id in order, so [a, b, a] is compared with [a, b] and fails.
    expect(ids).toEqual([...new Set(ids)]);
  }
  expect(db.timeEntriesCache.map(({ id }) => id)).toEqual(expect.arrayContaining(['open']));
  // 'other' is not asked for, because the write that completes its item takes it out of the queue.
  expect(db.syncQueueCache.map(({ record_id }) => record_id)).toEqual(expect.arrayContaining(['open', 'sent']));
  expect(db.projectsCache.map(({ id }) => id)).toContain('site');
  expect(db.locationSamplesCache.map(({ timestamp }) => timestamp)).toContain(60_000);
}
