import { phone } from '@simulator/testing/phone';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { provenOwner } from '../testing/oldLedgers';
import { OfflineV2SqliteClient } from '.';

/** Opens the ledger on a phone whose process dies on the way, right before the given write. */
export async function openAndDie(write: Pick<StorageFault, 'store' | 'matching' | 'after'>): Promise<void> {
  phone.storage.setFaults([{ ...write, operation: 'write', effect: 'die' }]);
  const client = new OfflineV2SqliteClient({ migratePlaintext: true, legacyTenantScopeDependencies: provenOwner });
  await client.getDb();
}
