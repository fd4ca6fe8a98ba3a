import type { SqliteConnection } from '#platform/sqlite';
import { phoneTime } from '@/utils/time';

/** The file's own records; other subsystems keep control records of theirs beside them. */
export const SCHEMA_META_KEYS = {
  schemaVersion: 'schema_version',
  quarantineRecoveryRequired: 'offline_v2_quarantine_recovery_required',
  quarantinePath: 'offline_v2_quarantine_path',
  /** Visits and reports that came out of a file of which the rest is still owed. */
  quarantineSalvagedIds: 'offline_v2_quarantine_salvaged_ids',
  restoreCaptureHold: 'attendance_restore_capture_hold_v1',
  databaseEpoch: 'recovery_database_epoch_v1',
} as const;

export async function readSchemaMeta(db: SqliteConnection, key: string): Promise<string | null> {
  const row = await db.first<{ value: string }>('SELECT value FROM schema_meta WHERE key = ?', [key]);
  return row?.value ?? null;
}

export async function writeSchemaMeta(db: SqliteConnection, key: string, value: string): Promise<void> {
  await db.run('INSERT OR REPLACE INTO schema_meta (key, value, updated_at) VALUES (?, ?, ?)', [
    key,
    value,
    phoneTime.now(),
  ]);
}
