import type { SqliteConnection } from '#platform/sqlite';
import { readSchemaMeta, SCHEMA_META_KEYS } from '@/database/offlineV2/schemaMeta';
import { RESTORE_ACTIVATION_KEY } from '../activation/activationRecord';
import { dropInactiveLedger } from './candidateLedger';
import { STAGING_TABLES } from './tables';

/** From its hold on, a restore is the only one that this phone may finish. */
export async function isRestoreCommitted(ledger: SqliteConnection): Promise<boolean> {
  const hold = await readSchemaMeta(ledger, SCHEMA_META_KEYS.restoreCaptureHold);
  return hold !== null || (await readSchemaMeta(ledger, RESTORE_ACTIVATION_KEY)) !== null;
}

/** The file has room for one candidate: what an abandoned restore left would refuse every later one. */
export async function emptyStaging(db: SqliteConnection): Promise<void> {
  await dropInactiveLedger(db);
  for (const { name } of STAGING_TABLES) await db.exec(`DELETE FROM ${name}`);
}
