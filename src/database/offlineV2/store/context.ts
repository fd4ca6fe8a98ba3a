import { crypto } from '#platform/crypto';
import type { SqliteConnection } from '#platform/sqlite';
import { isWaitOver, phoneTime } from '@/utils/time';
import { runAtomicTransaction } from '../../atomicTransaction';
import type { IsolatedTransactionOptions } from '../client';
import { trimmedText } from './values';

/** Least time between two retention passes that writes start. */
const RETENTION_INTERVAL_MS = 15 * 60_000;

/** How old rows and raw evidence leave the phone. */
export interface RetentionPolicy {
  /** One pass over the ledger, on the connection as it stands; opens no transaction of its own. */
  run(connection: SqliteConnection, now: number): Promise<unknown>;
  /** What earlier passes have emptied, in transactions of its own. */
  removeEmptied?(connection: SqliteConnection): Promise<void>;
}

export interface StorePartners {
  getDb(): Promise<SqliteConnection>;
  /** Without a policy every row stays. */
  retention?: RetentionPolicy;
  /** One transaction on a connection of its own to the very same file. */
  withIsolatedExistingLedgerTransaction?: IsolatedTransaction;
  now?(): number;
}

type IsolatedTransaction = <T>(options: IsolatedTransactionOptions<T>) => Promise<T>;

/** What every family of store operations works with. */
export interface StoreContext {
  getDb(): Promise<SqliteConnection>;
  now(): number;
  createId(kind: string): string;
  requireCompanyId(value: unknown, label: string): string;
  /** Called after a write. Starts a retention pass when one is due; never waits for it and never fails. */
  maybeRunRetention(connection: SqliteConnection): void;
  retention: RetentionPolicy | undefined;
  withIsolatedExistingLedgerTransaction: IsolatedTransaction;
}

export function createStoreContext({
  getDb,
  retention,
  withIsolatedExistingLedgerTransaction = refuseIsolatedTransaction,
  now = () => phoneTime.now(),
}: StorePartners): StoreContext {
  let lastRetentionRunAt = 0;

  async function runRetention(connection: SqliteConnection, at: number): Promise<void> {
    if (!retention) return;
    await runAtomicTransaction(connection, 'offline_v2_retention', () => retention.run(connection, at));
    await retention.removeEmptied?.(connection);
  }

  return {
    getDb,
    now,
    retention,
    withIsolatedExistingLedgerTransaction,
    createId: (kind) => `${kind}_${now()}_${randomPart()}`,
    requireCompanyId,
    maybeRunRetention(connection) {
      const at = now();
      if (!isWaitOver({ since: lastRetentionRunAt, lengthMs: RETENTION_INTERVAL_MS }, at)) return;
      lastRetentionRunAt = at;
      runRetention(connection, at).catch(() => undefined);
    },
  };
}

async function refuseIsolatedTransaction(): Promise<never> {
  throw new Error('existing_connection_unsupported');
}

export function requireCompanyId(value: unknown, label: string): string {
  const companyId = trimmedText(value);
  if (!companyId) throw new Error(`${label}_company_scope_required`);
  return companyId;
}

let idsWithoutRandomness = 0;

function randomPart(): string {
  try {
    return Array.from(crypto.randomBytes(12), (byte) => byte.toString(16).padStart(2, '0')).join('');
  } catch {
    idsWithoutRandomness = (idsWithoutRandomness + 1) % Number.MAX_SAFE_INTEGER;
    const microseconds = Math.floor(phoneTime.monotonic() * 1000);
    return [phoneTime.now(), idsWithoutRandomness, microseconds].map((part) => part.toString(36)).join('');
  }
}
