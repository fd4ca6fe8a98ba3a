/*
 * Stores one hold row in schema_meta, the canonical JSON of a restore scope, and installs triggers
 * that abort writes to the attendance tables while that row exists. Acquiring and releasing run in
 * transactions of their own and also withdraw the native recovery record. Opening for an
 * activation works inside the caller's transaction and hands back the function that restores the
 * row. Scopes are compared by their canonical text, so a hold of another scope makes all three
 * fail.
 */
import type { RestoreHoldScope } from '#platform/attendanceCore';
import type { SqliteConnection } from '#platform/sqlite';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { runAtomicTransaction } from '../../atomicTransaction';
import { OFFLINE_V2_SCHEMA_VERSION } from '../schema';
import { readSchemaMeta, SCHEMA_META_KEYS } from '../schemaMeta';
import { invalidateNativeLocalRecoveryTx } from './nativeLocalRecovery';

export type { RestoreHoldScope };

/** Throws when the caller's work is no longer current. */
export type CurrencyCheck = () => void | Promise<void>;

export const RESTORE_CAPTURE_HOLD_KEY = SCHEMA_META_KEYS.restoreCaptureHold;

/**
 * Read twice: for the triggers and for the question whether the ledger holds attendance. A table
 * added here is both frozen by a hold and counted as something to lose.
 */
const GUARDED_TABLES = [
  'sessions',
  'time_entries_v2',
  'outbox_v2',
  'native_checkout_claims_v2',
  'operation_journal_v2',
];

const MOST_HOLD_BYTES = 4096;
const MOST_ID_CHARACTERS = 256;

/** The one text that stands for a scope; a hold stored in any other form is no hold of ours. */
export function restoreCaptureScopeJson(scope: RestoreHoldScope): string {
  // The members are picked one by one, so extra ones are dropped and the order in the text is
  // fixed. Holds are compared as text: another order or version here would make those already
  // stored unreadable.
  const { companyId, workerId, installKeyId, restoreId, candidateHash } = scope;
  const ids: unknown[] = [companyId, workerId, installKeyId, restoreId];
  const isSound =
    ids.every((id) => typeof id === 'string' && id.trim() !== '' && id.length <= MOST_ID_CHARACTERS) &&
    typeof candidateHash === 'string' &&
    /^[0-9a-f]{64}$/.test(candidateHash);
  if (!isSound) throw new Error('restore_hold_scope_invalid');
  return JSON.stringify({ version: 1, companyId, workerId, installKeyId, restoreId, candidateHash });
}

/** Silent while no hold is stored. */
export async function installRestoreCaptureGuards(connection: SqliteConnection): Promise<void> {
  for (const table of GUARDED_TABLES) {
    for (const change of ['insert', 'update', 'delete']) {
      // The trigger looks for the hold row at each write, so storing or deleting that row switches
      // all the guards without touching the schema. With IF NOT EXISTS a repeated installation
      // does nothing, which also means that a changed body needs a new trigger name to reach files
      // that have the old one.
      await connection.exec(
        `CREATE TRIGGER IF NOT EXISTS restore_capture_hold_${table}_${change} BEFORE ${change.toUpperCase()} ON ${table}
          WHEN EXISTS (SELECT 1 FROM schema_meta WHERE key = '${RESTORE_CAPTURE_HOLD_KEY}')
          BEGIN SELECT RAISE(ABORT, 'attendance_restore_held'); END`,
      );
    }
  }
}

export async function readRestoreCaptureHold(connection: SqliteConnection): Promise<RestoreHoldScope | null> {
  // A value above the limit comes back as null in a row that exists, so it ends as corrupt and is
  // not mistaken for no hold.
  const row = await connection.first<{ value: unknown }>(
    `SELECT CASE WHEN octet_length(value) <= ${MOST_HOLD_BYTES} THEN value END AS value FROM schema_meta WHERE key = ?`,
    [RESTORE_CAPTURE_HOLD_KEY],
  );
  if (!row) return null;
  const stored = row.value;
  const hold = typeof stored === 'string' ? attempt((): unknown => JSON.parse(stored)) : undefined;
  if (!isRecord(hold) || hold.version !== 1) throw new Error('restore_hold_corrupt');
  const { companyId, workerId, installKeyId, restoreId, candidateHash } = hold as unknown as RestoreHoldScope;
  const scope = { companyId, workerId, installKeyId, restoreId, candidateHash };
  // Rebuilding the text and comparing it refuses what merely parses: an extra member, another
  // order or a single space after a colon is corrupt, even if all five ids are right.
  if (restoreCaptureScopeJson(scope) !== stored) throw new Error('restore_hold_corrupt');
  return scope;
}

export async function requireRestoreCaptureHold(
  connection: SqliteConnection,
  scope: RestoreHoldScope,
): Promise<string> {
  const wanted = restoreCaptureScopeJson(scope);
  const stored = await readRestoreCaptureHold(connection);
  // No hold and a hold of another scope give the same error. On success the canonical text is
  // returned, which equals the stored value and can serve to delete the row and put it back.
  if (!stored || restoreCaptureScopeJson(stored) !== wanted) throw new Error('restore_hold_scope_changed');
  return wanted;
}

/** Freezes an empty ledger while another installation's rows are restored into it. */
export async function acquireRestoreCaptureHold(
  connection: SqliteConnection,
  scope: RestoreHoldScope,
  check: CurrencyCheck,
): Promise<void> {
  const wanted = restoreCaptureScopeJson(scope);
  await runAtomicTransaction(connection, 'restore_capture_hold', async () => {
    await check();
    await requireLedger(connection);
    const stored = await readRestoreCaptureHold(connection);
    // Acquiring the same scope again is allowed. The insert is then skipped, but the ledger still
    // has to be empty and the recovery record is withdrawn again.
    if (stored && restoreCaptureScopeJson(stored) !== wanted) throw new Error('restore_hold_scope_changed');
    await requireNothingToLose(connection);
    // Withdrawn in the same transaction that stores the hold. From then on publishing refuses too,
    // because it demands that the hold's key is absent.
    await invalidateNativeLocalRecoveryTx(connection, 'restore');
    await installRestoreCaptureGuards(connection);
    if (!stored) await storeHold(connection, wanted);
    await check();
  });
}

/** Runs inside the activation's transaction. The answer puts the hold back, and has to run before the commit. */
export async function openRestoreCaptureForActivationTx(
  connection: SqliteConnection,
  scope: RestoreHoldScope,
): Promise<() => Promise<void>> {
  const held = await requireRestoreCaptureHold(connection, scope);
  // Once the row is gone, the triggers let the activation's own writes through within this
  // transaction. A commit without the returned function would leave the ledger unfrozen.
  await connection.run('DELETE FROM schema_meta WHERE key = ? AND value = ?', [RESTORE_CAPTURE_HOLD_KEY, held]);
  return () => storeHold(connection, held);
}

export async function releaseRestoreCaptureHold(
  connection: SqliteConnection,
  scope: RestoreHoldScope,
  check: CurrencyCheck,
): Promise<void> {
  // Called for its throw alone: an unsound scope is refused even when no hold is stored and the
  // scope would not be compared with anything.
  restoreCaptureScopeJson(scope);
  await runAtomicTransaction(connection, 'restore_capture_release', async () => {
    await check();
    const stored = await readRestoreCaptureHold(connection);
    // Runs whether or not a hold is stored, so a release that finds none still withdraws a ready
    // record and then succeeds. A hold of another scope throws below, which undoes this step as
    // well.
    await invalidateNativeLocalRecoveryTx(connection, 'restore');
    if (stored) {
      await requireRestoreCaptureHold(connection, scope);
      await connection.run('DELETE FROM schema_meta WHERE key = ?', [RESTORE_CAPTURE_HOLD_KEY]);
    }
    await check();
  });
}

async function storeHold(connection: SqliteConnection, scopeText: string): Promise<void> {
  await connection.run('INSERT INTO schema_meta (key, value, updated_at) VALUES (?, ?, ?)', [
    RESTORE_CAPTURE_HOLD_KEY,
    scopeText,
    phoneTime.now(),
  ]);
}

/** The restore's own staging file has the same tables: it must never be taken for the ledger. */
async function requireLedger(connection: SqliteConnection): Promise<void> {
  const version = await readSchemaMeta(connection, SCHEMA_META_KEYS.schemaVersion);
  const staging = await connection.first(
    "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'restore_jobs_v1'",
  );
  if (version !== String(OFFLINE_V2_SCHEMA_VERSION) || staging) throw new Error('recovery_restore_target_invalid');
}

async function requireNothingToLose(connection: SqliteConnection): Promise<void> {
  // Salvage is owed on the exact text '1'; a missing row does not block the restore.
  const owesSalvage = (await readSchemaMeta(connection, SCHEMA_META_KEYS.quarantineRecoveryRequired)) === '1';
  if (owesSalvage || (await holdsAttendance(connection))) throw new Error('recovery_restore_target_not_empty');
}

/** Under which a phone keeps what it asks of the server for a worker. The ids of company, worker and install key follow. */
export const RESTORE_INTENT_PREFIX = 'recovery_restore_intent_v1:';

/** He has asked for the copy of his old phone, which can only go onto one without attendance. */
export async function isWaitingForCopy(
  connection: SqliteConnection,
  { companyId, workerId }: Pick<RestoreHoldScope, 'companyId' | 'workerId'>,
): Promise<boolean> {
  // Cuts the closing bracket off the JSON array and adds a comma, to match any install key of this
  // worker. For c1 and w1 the key ends in ["c1","w1", and the quote and comma keep w10 from
  // matching.
  const key = `${RESTORE_INTENT_PREFIX}${JSON.stringify([companyId, workerId]).slice(0, -1)},`;
  // The prefix is compared with substr because % and _ in an id would act as wildcards in LIKE. A
  // request counts as open while cancellation, transfer and isRejected are all missing or null.
  const isOpen = await connection.first(
    `SELECT 1 FROM schema_meta WHERE substr(key, 1, length(?1)) = ?1 AND json_valid(value)
      AND coalesce(value ->> 'cancellation', value ->> 'transfer', value ->> 'isRejected') IS NULL`,
    [key],
  );
  return isOpen !== null && !(await holdsAttendance(connection));
}

export async function holdsAttendance(connection: SqliteConnection): Promise<boolean> {
  for (const table of GUARDED_TABLES) {
    if (await connection.first(`SELECT 1 FROM ${table} LIMIT 1`)) return true;
  }
  return false;
}
