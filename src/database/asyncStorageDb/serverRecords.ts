/*
 * Keeps local copies of projects, workers and daily logs that come from the server. Writers first
 * ask whether writing is blocked, then change the cached rows and save the table; a blocked insert
 * answers an empty id and a blocked removal answers 0. Inserts and bulk updates share one matching
 * rule, and both removals share another. Readers work on the caches alone and do not go to
 * storage.
 */
import type { OfflineDatabase } from './index';
import { isWriteBlocked } from './readOnlyMode';
import { saveTable } from './storedTables';
import { putRow, removeRows } from './tables';
import type { OfflineDailyLog, OfflineProject, OfflineWorker, Unsaved } from './types';

type ServerRecord = { id: string; convex_id?: string | null };

/** The new record takes the place of the old one whole. */
function upsert<Row extends ServerRecord>(db: OfflineDatabase, rows: Row[], record: Unsaved<Row>): string {
  // The server's id becomes the row id. An empty or missing one gets a generated id instead.
  const id = record.convex_id || db.generateId();
  // A row stored as 'local_1' with server id 'p9' is found by 'p9' and takes that as its new id.
  // The check on `row.convex_id` stops two rows without a server id from matching on null.
  const known = rows.find((row) => row.id === id || (row.convex_id && row.convex_id === record.convex_id));
  putRow(rows, known, { ...record, id } as Row);
  return id;
}

function removeStale(rows: ServerRecord[], keptIds: readonly string[]): number {
  const kept = new Set(keptIds);
  // Rows without a server id stay, since the server's list cannot mention them. With 'a', 'b' and
  // one local row, keeping ['a'] removes only 'b'. An empty list removes each row that has a
  // server id, so callers must pass the complete list.
  return removeRows(rows, ({ convex_id }) => Boolean(convex_id) && !kept.has(convex_id!));
}

export async function insertProject(db: OfflineDatabase, project: Unsaved<OfflineProject>): Promise<string> {
  if (isWriteBlocked(db, 'insertProject')) return '';
  const id = upsert(db, db.projectsCache, project);
  await saveTable(db, 'projects');
  return id;
}

export async function bulkUpsertProjects(db: OfflineDatabase, projects: Unsaved<OfflineProject>[]): Promise<void> {
  if (isWriteBlocked(db, 'bulkUpsertProjects')) return;
  // All rows are changed before the single save. If one server id occurs twice, the later record
  // wins.
  for (const project of projects) upsert(db, db.projectsCache, project);
  await saveTable(db, 'projects');
}

/** Forgets the projects that the server no longer lists. */
export async function removeStaleProjects(db: OfflineDatabase, serverIds: string[]): Promise<number> {
  if (isWriteBlocked(db, 'removeStaleProjects')) return 0;
  const removed = removeStale(db.projectsCache, serverIds);
  // An unchanged table is not written again.
  if (removed > 0) await saveTable(db, 'projects');
  return removed;
}

export async function getProjects(db: OfflineDatabase, companyId?: string): Promise<OfflineProject[]> {
  // A missing or empty company id gives the projects of all companies.
  return db.projectsCache.filter((project) => !companyId || project.company_id === companyId);
}

export async function getProjectById(db: OfflineDatabase, id: string): Promise<OfflineProject | null> {
  // Accepts either id, so a caller that knows only the server's id finds the project too.
  return db.projectsCache.find((project) => project.id === id || project.convex_id === id) ?? null;
}

export async function getGeofencedProjects(db: OfflineDatabase, companyId: string): Promise<OfflineProject[]> {
  // Coordinates are compared with null and not tested for truth, because 0 is a valid latitude or
  // longitude.
  return db.projectsCache.filter(
    (project) =>
      project.company_id === companyId &&
      project.geofence_enabled === 1 &&
      project.location_lat !== null &&
      project.location_lng !== null,
  );
}

export async function insertWorker(db: OfflineDatabase, worker: Unsaved<OfflineWorker>): Promise<string> {
  if (isWriteBlocked(db, 'insertWorker')) return '';
  const id = upsert(db, db.workersCache, worker);
  await saveTable(db, 'workers');
  return id;
}

export async function bulkUpsertWorkers(db: OfflineDatabase, workers: Unsaved<OfflineWorker>[]): Promise<void> {
  if (isWriteBlocked(db, 'bulkUpsertWorkers')) return;
  // Follows the same pattern as the projects: the table is saved once, after the last worker.
  for (const worker of workers) upsert(db, db.workersCache, worker);
  await saveTable(db, 'workers');
}

/**
 * Needs the complete list of server ids, as for projects; workers known only locally stay.
 */
export async function removeStaleWorkers(db: OfflineDatabase, serverIds: string[]): Promise<number> {
  if (isWriteBlocked(db, 'removeStaleWorkers')) return 0;
  const removed = removeStale(db.workersCache, serverIds);
  if (removed > 0) await saveTable(db, 'workers');
  return removed;
}

export async function getWorkers(db: OfflineDatabase, companyId: string): Promise<OfflineWorker[]> {
  // The company is required here and inactive workers are included.
  return db.workersCache.filter((worker) => worker.company_id === companyId);
}

export async function getActiveWorkers(db: OfflineDatabase, companyId: string): Promise<OfflineWorker[]> {
  return db.workersCache.filter((worker) => worker.company_id === companyId && worker.is_active === 1);
}

export async function insertDailyLog(db: OfflineDatabase, log: Unsaved<OfflineDailyLog>): Promise<string> {
  if (isWriteBlocked(db, 'insertDailyLog')) return '';
  const id = upsert(db, db.dailyLogsCache, log);
  await saveTable(db, 'daily_logs');
  return id;
}

/**
 * Sorts in descending order: for dates 100 and 200 the result is positive, which puts 200 first.
 */
const newestFirst = (one: OfflineDailyLog, other: OfflineDailyLog) => other.date - one.date;

export async function getDailyLogs(db: OfflineDatabase, projectId: string): Promise<OfflineDailyLog[]> {
  // `filter` gives a new array, so this sort does not reorder the cache.
  return db.dailyLogsCache.filter((log) => log.project_id === projectId).sort(newestFirst);
}

export async function getRecentDailyLogs(db: OfflineDatabase, limit = 20): Promise<OfflineDailyLog[]> {
  return db.dailyLogsCache.sort(newestFirst).slice(0, limit);
}
