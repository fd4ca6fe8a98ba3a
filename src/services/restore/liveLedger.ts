import type { SqliteConnection } from '#platform/sqlite';
import { openOfflineV2Database } from '@/database/findLedger';
import { boundedRecoveryCall } from '@/services/recovery';
import { demand } from '@/services/recovery/formats';

/** The ledger in which this phone records attendance, as against the one that a restore builds beside it. */
export async function openLiveLedger(): Promise<SqliteConnection> {
  const ledger = await boundedRecoveryCall(openOfflineV2Database());
  demand(ledger, 'recovery_restore_update_required');
  return ledger;
}
