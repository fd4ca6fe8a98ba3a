import { type FileStore, files } from '#platform/files';
import { openText, sealText } from '@/platform/seal';
import { isRecord, recordsOf } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { withTimeLimit } from '@/utils/timeLimit';
import type { OfflineDatabase } from './index';
import { copiesById } from './mergeRows';
import { isUnfinished } from './states';
import { rowsOf, type TableName, type TableRow } from './tables';
import type { CriticalDataBackup } from './types';

const BACKUP_FILE = 'critical_backup.json';
/** Names the backup whose rows were deleted since, so that they do not come back. */
const VOID_FILE = 'critical_backup_void.txt';
const VOID_LIMIT_MS = 5000;

const TABLES_OF_BACKUP = { timeEntries: 'time_entries', syncQueue: 'sync_queue' } as const satisfies Record<
  string,
  TableName
>;

export interface RestoredRows {
  timeEntries: number;
  syncQueue: number;
}

export function getFileSystemModule(): FileStore {
  return files;
}

function pathOf(name: string): string {
  return `${getFileSystemModule().documentsDirectory() ?? ''}${name}`;
}

async function readFile(name: string): Promise<string | null> {
  const fileSystem = getFileSystemModule();
  return (await fileSystem.exists(pathOf(name))) ? fileSystem.readText(pathOf(name)) : null;
}

async function readBackup(): Promise<Record<string, unknown> | null> {
  const backup: unknown = JSON.parse(await openText((await readFile(BACKUP_FILE)) ?? 'null'));
  return isRecord(backup) && backup.version === 1 ? backup : null;
}

/** Copies the unsent work to where it can be found when the key-value store does not answer. Never fails. */
export async function exportCriticalDataBackup(db: OfflineDatabase): Promise<void> {
  // A table that the start could not read would take the place of a whole backup with a part of it.
  if (Object.values(TABLES_OF_BACKUP).some((name) => db.unreadTables.has(name))) return;
  const backup: CriticalDataBackup = {
    version: 1,
    timestamp: phoneTime.now(),
    timeEntries: db.timeEntriesCache.filter((entry) => entry.synced === 0),
    syncQueue: db.syncQueueCache.filter(isUnfinished),
  };
  if (backup.timeEntries.length === 0 && backup.syncQueue.length === 0) return;
  try {
    const text = JSON.stringify(backup);
    const sealed = sealText(text, async () => true);
    // Without the keystore it is worth more in the clear than not at all.
    await getFileSystemModule().writeText(pathOf(BACKUP_FILE), await sealed.catch(() => text));
  } catch {
    // The next export comes soon.
  }
}

/** Adds to the tables what they lack of the backup. Never fails. */
export async function importCriticalDataBackup(db: OfflineDatabase): Promise<RestoredRows> {
  try {
    const backup = await readBackup();
    if (!backup || (await readFile(VOID_FILE)) === String(backup.timestamp)) return { timeEntries: 0, syncQueue: 0 };
    return {
      timeEntries: addMissing(db, 'time_entries', backup.timeEntries),
      syncQueue: addMissing(db, 'sync_queue', backup.syncQueue),
    };
  } catch {
    return { timeEntries: 0, syncQueue: 0 };
  }
}

function addMissing(db: OfflineDatabase, name: TableName, list: unknown): number {
  const rows = rowsOf(db, name);
  const ids = new Set(rows.map(({ id }) => id));
  const missing = (recordsOf(list) as TableRow[]).filter(({ id }) => id && !ids.has(id));
  rows.push(...missing);
  if (db.unreadTables.has(name)) db.backupRows.set(name, copiesById(missing));
  return missing.length;
}

/** Keeps the rows of the present backup from coming back; the file itself stays. Never fails. */
export async function voidCriticalDataBackup(): Promise<void> {
  const markVoid = async () => {
    const backup = await readBackup();
    if (backup) await getFileSystemModule().writeText(pathOf(VOID_FILE), String(backup.timestamp));
  };
  // A backup that cannot be read now can hardly be restored later.
  await withTimeLimit(markVoid(), VOID_LIMIT_MS, 'critical_backup_timeout').catch(() => undefined);
}
