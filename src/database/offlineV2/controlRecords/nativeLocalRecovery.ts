/*
 * Keeps one JSON control record in schema_meta that is either ready or held. Publishing checks the
 * ledger's own meta rows, compares the digest of the stored text with the one the challenge names,
 * and then writes a ready record. Invalidating turns a ready record into a held one with a higher
 * generation. Both go through the same strict reader and the same compare-and-replace helper, so a
 * malformed record stops either path. No transaction is opened here: a throw has to roll back the
 * caller's.
 */
import { crypto } from '#platform/crypto';
import type { SqliteConnection } from '#platform/sqlite';
import { phoneTime } from '@/utils/time';
import { OFFLINE_V2_SCHEMA_VERSION } from '../schema';
import { SCHEMA_META_KEYS } from '../schemaMeta';
import {
  isInvalidationReason,
  type LocalRecoveryBinding,
  type LocalRecoveryChallenge,
  type LocalRecoveryControl,
  type LocalRecoveryInvalidationReason,
  localRecoveryInvalid,
  MOST_RECORD_BYTES,
  parseLocalRecoveryChallenge,
  parseLocalRecoveryControl,
} from './localRecoveryRecords';
import type { CurrencyCheck } from './restoreCaptureHold';

export const NATIVE_LOCAL_RECOVERY_KEY = 'ios_native_local_recovery_v1';

/**
 * Hashed in place of the record when no row exists, so a first challenge also has a prior state to
 * name. Another text here changes that digest, and a challenge built on the old one is then
 * refused.
 */
const ABSENT_RECORD = 'ios_native_local_recovery_absent_v1';

/** While these stay the same, a new proof continues the generation of the old one. */
const AUTHORITY_MEMBERS = [
  'nativeDatabaseEpoch',
  'companyId',
  'workerId',
  'sessionGeneration',
  'nativeContextRevision',
  'ledgerEpoch',
  'ledgerFileIdentity',
  'schemaVersion',
] as const satisfies readonly (keyof LocalRecoveryBinding)[];

function demand(condition: boolean): asserts condition {
  if (!condition) throw localRecoveryInvalid();
}

/**
 * Vouches, inside the caller's transaction, that this ledger is sound and bound to the native side's context. The native
 * side named the record that it expects to be replaced; any other means that somebody changed it in between.
 */
export async function publishNativeLocalRecoveryReadyTx(
  connection: SqliteConnection,
  challengeValue: unknown,
  check: CurrencyCheck,
): Promise<void> {
  const given = parseLocalRecoveryChallenge(challengeValue);
  // The check is repeated between the awaits because the caller's work can go stale during each of
  // them. The last one comes after the write, so stale work still throws before the caller can
  // commit.
  await check();
  await requireQualifiedLedger(connection, given);
  const storedText = await readStoredText(connection);
  await check();
  const digest = `sha256:${await crypto.sha256(storedText ?? ABSENT_RECORD)}`;
  demand(digest === given.expectedPriorRecordHash);
  await check();

  const stored = storedText === null ? null : parseLocalRecoveryControl(storedText);
  demand(!stored || stored.lineageId === given.lineageId);
  // With no record the challenge has to say 1. Over a ready record of generation 4 it has to say 4
  // if all authority members match, and 5 if one of them differs or the record is held.
  demand(given.generation === nextGeneration(stored, given));

  const { challenge, expectedPriorRecordHash, ...binding } = given;
  // The text goes through the parser before it is written, because a record that the reader
  // refuses would block every later publish and invalidation.
  const text = JSON.stringify({ ...binding, state: 'ready', proofNonce: challenge });
  parseLocalRecoveryControl(text);
  await check();
  await replaceRecord(connection, storedText, text);
  await check();
}

/** Withdraws the voucher inside the caller's transaction, if one stands. */
export async function invalidateNativeLocalRecoveryTx(
  connection: SqliteConnection,
  reason: LocalRecoveryInvalidationReason,
): Promise<void> {
  demand(isInvalidationReason(reason));
  const storedText = await readStoredText(connection);
  const stored = storedText === null ? null : parseLocalRecoveryControl(storedText);
  // An absent or already held record is left as it is, so invalidating twice raises the generation
  // once.
  if (stored?.state !== 'ready') return;
  // The next generation is this one plus 1 and has to stay exact as a number.
  demand(stored.generation < Number.MAX_SAFE_INTEGER);
  const { proofNonce, ...kept } = stored;
  const text = JSON.stringify({ ...kept, state: 'held', generation: stored.generation + 1, reason });
  parseLocalRecoveryControl(text);
  await replaceRecord(connection, storedText, text);
}

/** For files that may be older than the table of control records. */
export async function invalidateNativeLocalRecoveryIfPresentTx(
  connection: SqliteConnection,
  reason: LocalRecoveryInvalidationReason,
): Promise<void> {
  const table = await connection.first("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'schema_meta'");
  if (table) await invalidateNativeLocalRecoveryTx(connection, reason);
}

function nextGeneration(stored: LocalRecoveryControl | null, given: LocalRecoveryChallenge): number {
  if (!stored) return 1;
  const continues = stored.state === 'ready' && AUTHORITY_MEMBERS.every((member) => stored[member] === given[member]);
  return continues ? stored.generation : stored.generation + 1;
}

async function requireQualifiedLedger(connection: SqliteConnection, given: LocalRecoveryChallenge): Promise<void> {
  const { schemaVersion, databaseEpoch, restoreCaptureHold, quarantineRecoveryRequired } = SCHEMA_META_KEYS;
  const rows = await connection.all<{ key: string; value: string; type: string }>(
    'SELECT key, value, typeof(value) AS type FROM schema_meta WHERE key IN (?, ?, ?, ?)',
    [schemaVersion, databaseEpoch, restoreCaptureHold, quarantineRecoveryRequired],
  );
  // The comparisons below are between strings, so a number or blob in one of these cells is
  // refused first. A missing schema version or epoch fails its own comparison, a missing
  // quarantine flag counts as '0', and the restore hold has to be missing.
  demand(rows.every((row) => row.type === 'text'));
  const meta = new Map(rows.map((row) => [row.key, row.value]));
  demand(meta.get(schemaVersion) === String(OFFLINE_V2_SCHEMA_VERSION));
  demand(meta.get(databaseEpoch) === given.ledgerEpoch);
  demand(!meta.has(restoreCaptureHold));
  demand((meta.get(quarantineRecoveryRequired) ?? '0') === '0');
}

/** The exact text: the next challenge names its digest. */
async function readStoredText(connection: SqliteConnection): Promise<string | null> {
  // An empty or oversized value comes back as null beside its type. That keeps a damaged row,
  // which throws, apart from no row, which is a plain null.
  const row = await connection.first<{ type: string; value: string | null }>(
    `SELECT typeof(value) AS type, CASE WHEN octet_length(value) BETWEEN 1 AND ${MOST_RECORD_BYTES} THEN value END AS value
      FROM schema_meta WHERE key = ?`,
    [NATIVE_LOCAL_RECOVERY_KEY],
  );
  if (!row) return null;
  demand(row.type === 'text' && row.value !== null);
  parseLocalRecoveryControl(row.value);
  return row.value;
}

async function replaceRecord(connection: SqliteConnection, before: string | null, text: string): Promise<void> {
  if (before === null) {
    await connection.run('INSERT INTO schema_meta (key, value, updated_at) VALUES (?, ?, ?)', [
      NATIVE_LOCAL_RECOVERY_KEY,
      text,
      phoneTime.now(),
    ]);
  } else {
    // The old text in the condition makes this a compare-and-swap: if the row has changed, nothing
    // is updated. The reading back below notices that, since the stored text then differs from the
    // new one.
    await connection.run('UPDATE schema_meta SET value = ?, updated_at = ? WHERE key = ? AND value = ?', [
      text,
      phoneTime.now(),
      NATIVE_LOCAL_RECOVERY_KEY,
      before,
    ]);
  }
  demand((await readStoredText(connection)) === text);
}
