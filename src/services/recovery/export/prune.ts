/*
 * Deletes feed records that a new copy has made unnecessary, on an order that must agree with
 * three things: the caller's scope, the clock and the active epoch in the database. Any mismatch
 * returns 0 instead of throwing. One call removes at most one page, so the caller repeats it until
 * 0 comes back.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import type { PlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { agreeIn, importHash, importObject, isPositive, MAX_PACK_RECORDS } from '../formats';
import {
  assertRecoveryOwner,
  type IsCurrent,
  OF_PROJECT,
  projectKey,
  type RecoveryProjectScope,
  SCOPE_MEMBERS,
} from '../scope';
import { byteBoundedPrefix, bytesOf, type Sized } from './budget';
import { readActiveEpoch, type SelectedEpoch } from './epochs';

const LONGEST_ORDER_MS = 30_000;

/**
 * The upper bound matters as much as the lower: an order that claims to last longer than 30
 * seconds from now is refused too.
 */
function isLive({ expiresAt }: PlainRecord): boolean {
  const now = phoneTime.now();
  return isPositive(expiresAt) && expiresAt > now && expiresAt <= now + LONGEST_ORDER_MS;
}

/**
 * Checks the order against what the caller knows, before the database is asked.
 */
function isOrderFor(order: PlainRecord, scope: RecoveryProjectScope, databaseEpoch: string): boolean {
  return (
    order.version === 1 &&
    order.source === 'offline_v2' &&
    order.oldEpoch === databaseEpoch &&
    agreeIn(order, scope, [...SCOPE_MEMBERS, 'projectId', 'epoch']) &&
    isPositive(order.throughSequence) &&
    isPositive(order.baselineSequence) &&
    importHash(order.baselinePackId)
  );
}

/**
 * Ties the order to the one epoch that is active now, including the exact cut, so an order for an
 * earlier draft does not match.
 */
function namesEpoch(order: PlainRecord, active: SelectedEpoch): boolean {
  return (
    order.epoch === active.epoch &&
    order.draftId === active.draft_id &&
    order.throughSequence === active.source_cut_sequence &&
    order.baselineSequence === active.baseline_sequence &&
    order.baselinePackId === active.baseline_pack_id
  );
}

/** Deletes the oldest records that an active new copy has replaced. An order that is not exactly right deletes nothing. */
export async function pruneRecoveryExportPage(
  db: SqliteConnection,
  scope: RecoveryProjectScope,
  databaseEpoch: string,
  order: unknown,
  isCurrent: IsCurrent,
  limit = MAX_PACK_RECORDS,
): Promise<number> {
  assertRecoveryOwner(scope);
  // NaN and infinite limits become 0 and delete nothing; leaving the limit out gives a full page.
  const count = Number.isFinite(limit) ? Math.min(Math.floor(limit), MAX_PACK_RECORDS) : 0;
  if (!isCurrent() || count <= 0 || !importObject(order)) return 0;
  return runAtomicTransaction(db, 'recovery_prune_export_page', async () => {
    // Checked inside the transaction, as the worker or the time may have changed while it waited
    // to start.
    if (!isCurrent() || !isLive(order) || !isOrderFor(order, scope, databaseEpoch)) return 0;
    const active = await readActiveEpoch(db, scope);
    if (!active || !namesEpoch(order, active)) return 0;
    const upTo = `FROM recovery_export_changes_v1 WHERE ${OF_PROJECT} AND sequence <= ?`;
    const rows = await db.all<Sized & { sequence: number }>(
      `SELECT sequence, ${bytesOf('record_json')} ${upTo} ORDER BY sequence LIMIT ?`,
      [...projectKey(scope), active.source_cut_sequence, count],
    );
    const pruned = byteBoundedPrefix(rows, () => 0);
    // Last check before the delete, because the reads above took time as well.
    if (pruned === 0 || !isCurrent() || !isLive(order)) return 0;
    // The rows were read in ascending order from the oldest, so deleting up to the last one
    // counted removes just those and leaves no hole among the rest.
    await db.run(`DELETE ${upTo}`, [...projectKey(scope), rows[pruned - 1]!.sequence]);
    return pruned;
  });
}
