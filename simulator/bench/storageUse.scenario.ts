/*
 * Commits a given number of times to a phone's ledger while its storage use is counted.
 */
import { sqlite } from '#platform/sqlite';
import { phoneFolder } from '@/platform/node/phoneFolder';
import { countStorageUse } from './storageUse';

export async function write(times: number): Promise<void> {
  countStorageUse(phoneFolder());
  const ledger = await sqlite.open('offline_v2.db');
  await ledger.exec('PRAGMA journal_mode = WAL');
  // The process id keeps the table names apart when several processes write to one ledger in turn.
  for (let time = 0; time < times; time += 1) await ledger.exec(`CREATE TABLE visits_${process.pid}_${time} (day)`);
  // Each statement counts what the one before it has written, so the last table needs one more
  // statement after it.
  await ledger.all('SELECT * FROM sqlite_master');
}
