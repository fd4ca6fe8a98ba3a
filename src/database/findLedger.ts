import type { SqliteConnection } from '#platform/sqlite';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { attempt } from '@/utils/attempt';
import type { OfflineV2Store } from './offlineV2';

type LedgerModule = typeof import('./offlineV2');

let loadedLedger: LedgerModule | null | undefined;

function findLedgerModule(): LedgerModule | null {
  if (!isOfflineV2Enabled()) return null;
  if (loadedLedger === undefined) {
    loadedLedger = attempt(() => require('./offlineV2') as LedgerModule) ?? null;
  }
  return loadedLedger;
}

/** The attendance ledger; null while it is switched off, or when this phone cannot load it. */
export function findOfflineV2Store(): OfflineV2Store | null {
  return findLedgerModule()?.offlineV2Store ?? null;
}

/** The ledger's connection, for what the store does not offer; null without a ledger. Fails when it cannot be opened. */
export async function openOfflineV2Database(): Promise<SqliteConnection | null> {
  return (await findLedgerModule()?.offlineV2SqliteClient.getDb()) ?? null;
}
