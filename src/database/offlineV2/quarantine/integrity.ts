import type { SqliteConnection } from '#platform/sqlite';
import { errorText } from '@/utils/errorText';
import { firstText, isDamageReport } from '../../encryptedDatabaseOpener/connections';

/** What the engine says about the file, or null when it could not tell (busy, unreadable storage). */
export async function readIntegrityCheckResult(db: SqliteConnection): Promise<string | null> {
  try {
    return firstText(await db.first('PRAGMA integrity_check'));
  } catch (error) {
    return isDamageReport(error) ? errorText(error) : null;
  }
}

export function reportsDamage(integrityResult: string | null): integrityResult is string {
  return integrityResult !== null && integrityResult.toLowerCase() !== 'ok';
}
