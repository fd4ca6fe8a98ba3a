import type { SqliteConnection } from '#platform/sqlite';
import type { EncryptedStorageDependencies } from '../../encryptedDatabaseOpener';
import { OFFLINE_V2_ENCRYPTION_PROFILE } from '../client/attendanceOpener';
import type { LegacyTenantScopeDependencies } from '../legacyOwner';
import { OFFLINE_V2_DB_NAME } from '../schema';

const KEY = '7e'.repeat(32);

/** Puts a ledger on a phone, encrypted under a stored key or as plain as old builds wrote it. */
export async function writeLedger(
  { sqlite, secureStore }: EncryptedStorageDependencies,
  script: string,
  form: 'encrypted' | 'plaintext' = 'encrypted',
): Promise<void> {
  const db = await sqlite.open(OFFLINE_V2_DB_NAME);
  if (form === 'encrypted') {
    const { keyAlias, keychainService } = OFFLINE_V2_ENCRYPTION_PROFILE;
    await secureStore.setItem(keyAlias, KEY, { service: keychainService });
    await db.applyKey(KEY);
  }
  await db.exec(`BEGIN;${script};COMMIT`);
  await db.close();
}

/** The sign-in and the server's answer that prove the rows of the old ledgers to be worker_1's. */
export const provenOwner: LegacyTenantScopeDependencies = {
  readOwner: async () => ({ workerId: 'worker_1', companyId: 'company_1' }),
  readCurrent: async () => ({
    workerId: 'worker_1',
    companyId: 'company_1',
    sessionToken: 'token',
    sessionGeneration: '3',
  }),
  readSessionValidation: async () => ({
    valid: true,
    workerId: 'worker_1',
    companyId: 'company_1',
    worker: { _id: 'worker_1', companyId: 'company_1' },
    company: { _id: 'company_1' },
    expiresAt: 1_900_000_000_000,
  }),
};

/** The unsent work of the old ledgers, with the visits it belongs to. */
export async function readUnsentWork(db: SqliteConnection): Promise<{ outbox_id: string }[]> {
  return db.all(`SELECT o.outbox_id, o.state, o.company_id, o.payload_json, e.entry_id, e.check_in_ts, e.check_out_ts,
      s.session_id, s.status
    FROM outbox_v2 AS o JOIN time_entries_v2 AS e USING (entry_id) JOIN sessions AS s ON s.session_id = o.session_id
    WHERE o.state NOT IN ('done', 'resolved_by_review') ORDER BY o.outbox_id`);
}
