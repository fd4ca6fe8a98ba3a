/*
 * Times the listing of ready quantities in an outbox with 20,000 sent rows against one with none.
 * outboxWith builds each side in a temporary folder of its own, writes the rows through the same
 * client that the store then uses, and returns the run that is timed together with the close that
 * ends it.
 */
import { MobileAgentV1EncryptedDatabaseOpener } from '@/database/encryptedDatabaseOpener';
import {
  WORKSITE_QUANTITIES_ENCRYPTION_PROFILE,
  WorksiteQuantitiesV1SqliteClient,
} from '@/database/worksiteQuantities/client';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { storageOf } from '@/platform/node/storageOf';
import { WorksiteQuantitiesStore } from '@/services/worksiteQuantities/worksiteQuantitiesStore';
import { compare, type Measure } from './compare';
import { OWNER } from './ledger';

async function outboxWith(sent: number) {
  const storage = storageOf(newTemporaryPhoneFolder());
  const opener = new MobileAgentV1EncryptedDatabaseOpener(() => storage, WORKSITE_QUANTITIES_ENCRYPTION_PROFILE);
  const client = new WorksiteQuantitiesV1SqliteClient(opener);
  const db = await client.getDb();
  // The recursion counts to 20,000 whatever is asked, and the outer condition cuts the result down
  // to sent. That is how 0 gives no row, since a recursive query yields its first row regardless
  // of its limit. A number above 20,000 would still give 20,000 rows.
  await db.run(
    `INSERT INTO quantity_outbox_v1 (operation_key, company_id, worker_id, project_id, project_name, line_code,
        line_label, unit_label, day_key, quantity_delta_milli, photo_uris_json, photo_storage_ids_json, state,
        created_at, updated_at)
      WITH RECURSIVE quantity (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM quantity WHERE n < 20000)
      SELECT n, ?, ?, 'site', 'Site', '01.01', '01.01', 'mc', '2026-06-15', n, '[]', '[]', 'sent', n, n
      FROM quantity WHERE n <= ?`,
    [OWNER.companyId, OWNER.workerId, sent],
  );
  const store = new WorksiteQuantitiesStore(client);
  return { run: () => store.listReady(OWNER), close: () => db.close() };
}

export async function measureReadyQuantities(): Promise<Measure[]> {
  const [large, empty] = [await outboxWith(20_000), await outboxWith(0)];
  const times = await compare(large, empty, 300);
  await Promise.all([large.close(), empty.close()]);
  const name = 'Listing the ready quantities among 20,000 sent ones';
  return [{ name, referenceName: 'in an empty outbox', ...times, unit: 'ms', goal: 1.5 }];
}
