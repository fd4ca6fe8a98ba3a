/*
 * Takes a stored command through its execution: it is leased to an executor, then completed,
 * ignored or failed by that same owner. Each of these steps is one transaction that changes the
 * row and writes the journal, and a final outcome adds a receipt for the server. A failure with
 * attempts left goes back to waiting, from where the command can be leased again.
 */
import type { SqliteConnection } from '#platform/sqlite';
import type { PlainRecord } from '@/utils/plainData';
import { type OfficeMoment, type OfficeTime, officeTime } from '@/utils/time';
import { allEqual, type Columns } from '../../sql';
import type {
  ClaimRequest,
  FailureReport,
  IgnoredCommandState,
  MobileAgentCommand,
  MobileAgentCommandState,
  StateAfterFailure,
} from '../types';
import { assertNonEmpty, assertScope } from './checks';
import { appendJournal, COMMANDS, findCommand, mapCommand, updateCommand } from './commandRows';
import { type ConnectionSource, transact } from './context';
import { DEFAULT_LEASE_MS, IS_CLAIMABLE, leaseEnd, NO_ERROR, NO_LEASE, requireLeased } from './leases';
import { insertReceipt } from './receipts';
import { ownerColumns } from './rows';

/**
 * Applies when the failure names no time for the next attempt.
 */
const RETRY_DELAY_MS = 15_000;

/** When a command begins and ends is the office's to say. */
type CommandClaim = Omit<ClaimRequest, 'limit' | 'now'> & { now?: OfficeTime };

/** Also hands out commands of another generation, cancelled and expired ones: the executor closes them. */
export async function claimNextCommand(
  source: ConnectionSource,
  { scope, owner, now = officeTime.now(), leaseMs = DEFAULT_LEASE_MS }: CommandClaim,
): Promise<MobileAgentCommand | null> {
  assertScope(scope);
  assertNonEmpty(owner, 'owner');
  const ofOwner = ownerColumns(scope);
  // Choosing the row and marking it belong in one transaction; otherwise two executors could pick
  // the same command.
  return transact(source, 'claim_next_command', async (db) => {
    // The values are positional: after the owner's come five times `now`, the last two for
    // expires_at and not_before, those before them for IS_CLAIMABLE. A change to the placeholders
    // of that fragment has to be matched in this list. `server_sequence IS NULL` is 0 for numbered
    // commands and 1 for the rest, which puts the unnumbered last, where SQLite would by default
    // sort NULL first.
    const row = await db.first<Columns>(
      `SELECT * FROM ${COMMANDS.table} INDEXED BY idx_mobile_agent_commands_lease
        WHERE ${allEqual(ofOwner)} AND ${IS_CLAIMABLE}
          AND (cancelled_at IS NOT NULL OR expires_at <= ? OR not_before IS NULL OR not_before <= ?)
        ORDER BY server_sequence IS NULL, server_sequence, created_at, rowid LIMIT 1`,
      [...Object.values(ofOwner), now, now, now, now, now],
    );
    if (!row) return null;
    const { commandId, state, attemptCount: earlierAttempts } = mapCommand(row);
    // An attempt counts from the moment of leasing, so an executor that dies without reporting has
    // used one up.
    const attemptCount = earlierAttempts + 1;
    const leaseExpiresAt = leaseEnd(now, leaseMs);
    const lease = { claimed_by: owner, lease_expires_at: leaseExpiresAt, next_attempt_at: null };
    await updateCommand(db, commandId, { ...lease, state: 'processing', attempt_count: attemptCount }, now);
    // The state is the one read before the update. A row found in 'processing' was left behind by
    // an owner whose lease ran out.
    const outcome = state === 'processing' ? 'stale_lease_reclaimed' : 'claimed';
    const metadata = { owner, leaseExpiresAt };
    await appendJournal(db, { commandId, attemptCount }, { stage: 'claim', outcome, metadata, now });
    return findCommand(db, commandId);
  });
}

/** A cancellation that came while the command ran does not stop this: what was done is done. */
export function completeCommand(
  source: ConnectionSource,
  commandId: string,
  owner: string,
  state: 'succeeded' | IgnoredCommandState,
  result: PlainRecord = {},
  now: OfficeMoment = officeTime.now(),
): Promise<void> {
  return transact(source, 'complete_command', async (db) => {
    // Throws if this owner does not hold the lease, before anything is written. An executor that
    // was too slow therefore cannot overwrite the outcome of the one that took over.
    const command = mapCommand(await requireLeased(db, COMMANDS, commandId, owner));
    await updateCommand(db, commandId, { ...NO_LEASE, ...NO_ERROR, state, completed_at: now }, now);
    await appendJournal(db, command, { stage: 'execute', outcome: state, metadata: result, now });
    await insertCommandResultReceipt(db, command, state, result, now);
  });
}

/**
 * An omitted result or time is passed on as undefined, which makes the defaults of completeCommand
 * apply.
 */
export function markCommandSucceeded(
  source: ConnectionSource,
  commandId: string,
  owner: string,
  result?: PlainRecord,
  now?: number,
): Promise<void> {
  return completeCommand(source, commandId, owner, 'succeeded', result, now);
}

export function markCommandIgnored(
  source: ConnectionSource,
  commandId: string,
  owner: string,
  state: IgnoredCommandState,
  details: PlainRecord,
  now?: number,
): Promise<void> {
  return completeCommand(source, commandId, owner, state, details, now);
}

export function markCommandFailed(
  source: ConnectionSource,
  failure: FailureReport & { commandId: string },
): Promise<StateAfterFailure> {
  const { commandId, errorCode, errorMessage, now = officeTime.now() } = failure;
  return transact(source, 'fail_command', async (db) => {
    const command = mapCommand(await requireLeased(db, COMMANDS, commandId, failure.owner));
    // With maxAttempts 2 the first failure has 1 < 2 and is retried; the second has 2 < 2 and ends
    // as dead_letter. A failure that is not retryable ends there at once.
    const isRetried = failure.retryable && command.attemptCount < command.maxAttempts;
    const state = isRetried ? 'retry_waiting' : 'dead_letter';
    const changes = {
      ...NO_LEASE,
      state,
      next_attempt_at: isRetried ? (failure.nextRetryAt ?? now + RETRY_DELAY_MS) : null,
      completed_at: isRetried ? null : now,
      last_error_code: errorCode,
      last_error_message: errorMessage,
    };
    await updateCommand(db, commandId, changes, now);
    await appendJournal(db, command, { stage: 'execute', outcome: state, metadata: { errorCode, errorMessage }, now });
    // A retry stays silent because the receipt id is the same for each result of a command in its
    // generation: it is kept for the outcome that counts.
    if (!isRetried) await insertCommandResultReceipt(db, command, state, { errorCode, errorMessage }, now);
    return state;
  });
}

export async function getCommand(source: ConnectionSource, commandId: string): Promise<MobileAgentCommand | null> {
  return findCommand(await source.getDb(), commandId);
}

/**
 * Has to run in the transaction that closes the command, so that neither exists without the other.
 * The default id depends on command and generation; a caller with a second result to report passes
 * its own.
 */
export function insertCommandResultReceipt(
  db: SqliteConnection,
  command: MobileAgentCommand,
  state: MobileAgentCommandState,
  result: PlainRecord,
  completedAt: number,
  receiptId = `command_result:${command.commandId}:${command.sessionGeneration}`,
): Promise<void> {
  const { commandId, commandType, attemptCount } = command;
  // For other states this is false, and spreading false into the payload adds nothing.
  const tombstone = state === 'ignored_cancelled' && tombstoneNamedBy(result);
  const payload = { commandId, commandType, state, ...tombstone, attemptCount, completedAt, result };
  return insertReceipt(db, { receiptId, commandId, scope: command, kind: 'command_result', payload, now: completedAt });
}

/**
 * A field of the wrong type is left out here but stays visible in `result`, which is sent
 * unchanged.
 */
function tombstoneNamedBy({ tombstoneId, cancelledAt, reasonCode }: PlainRecord): PlainRecord {
  return {
    ...(typeof tombstoneId === 'string' && { tombstoneId }),
    ...(typeof cancelledAt === 'number' && { cancelledAt }),
    ...(typeof reasonCode === 'string' && { reasonCode }),
  };
}
