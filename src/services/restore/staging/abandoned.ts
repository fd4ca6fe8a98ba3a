import type { SqliteConnection } from '#platform/sqlite';
import { readSchemaMeta, SCHEMA_META_KEYS } from '@/database/offlineV2/schemaMeta';
import { dropInactiveLedger } from './candidateLedger';
import { STAGING_TABLES } from './tables';

/** While its hold stands, a restore is the only one that this phone may finish. */
export async function isRestoreCommitted(ledger: SqliteConnection): Promise<boolean> {
  return (await readSchemaMeta(ledger, SCHEMA_META_KEYS.restoreCaptureHold)) !== null;
}

/** The file has room for one candidate: what an abandoned or finished restore left would refuse every later one. */
export async function emptyStaging(db: SqliteConnection): Promise<void> {
  await dropInactiveLedger(db);
  for (const { name } of STAGING_TABLES) await db.exec(`DELETE FROM ${name}`);
}
