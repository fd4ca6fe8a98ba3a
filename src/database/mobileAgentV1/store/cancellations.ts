/*
 * Looks up the server's cancellations and applies one to a stored command. What happens depends on
 * the state the command was in: one still open is closed and answered with a receipt, a running
 * one is just marked, and a finished one stays as it is. In each case the journal gets an entry.
 * The writes use the connection passed in and open no transaction, so the caller has to provide
 * one if they are to stand or fall together.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { findRow } from '../../sql';
import { COMMAND_STATES } from '../states';
import type { MobileAgentCommand, MobileAgentCommandState, StoredCommandCancellation } from '../types';
import { appendJournal, updateCommand } from './commandRows';
import { insertCommandResultReceipt } from './commands';
import type { ConnectionSource } from './context';
import { NO_LEASE } from './leases';
import { toRecord } from './rows';

export const CANCELLATIONS_TABLE = 'mobile_agent_command_cancellations_v1';

export type Cancellation = Pick<StoredCommandCancellation, 'tombstoneId' | 'cancelledAt' | 'reasonCode' | 'reason'>;

/**
 * Consulted just for commands that are no longer open. States not listed, such as dead_letter, are
 * journalled as 'observed_terminal'.
 */
const OUTCOME_WHEN_TOO_LATE: Partial<Record<MobileAgentCommandState, string>> = {
  succeeded: 'ignored_after_success',
  processing: 'execution_boundary_pending',
  ignored_cancelled: 'deduplicated',
};

export async function findCancellation(
  db: SqliteConnection,
  commandId: string,
): Promise<StoredCommandCancellation | null> {
  const row = await findRow(db, CANCELLATIONS_TABLE, { command_id: commandId });
  return row && toRecord<StoredCommandCancellation>(row);
}

export async function getCancellation(source: ConnectionSource, commandId: string) {
  return findCancellation(await source.getDb(), commandId);
}

export async function applyCancellationToCommand(
  db: SqliteConnection,
  command: MobileAgentCommand,
  { tombstoneId, cancelledAt, reasonCode, reason }: Cancellation,
  now: number,
): Promise<void> {
  const { commandId, state: priorState } = command;
  const details = { tombstoneId, cancelledAt, reasonCode, reason };
  const isInTime = COMMAND_STATES.open.includes(priorState);
  if (isInTime) {
    const closed = {
      ...NO_LEASE,
      state: 'ignored_cancelled',
      cancelled_at: cancelledAt,
      next_attempt_at: null,
      last_error_code: 'command_cancelled',
      last_error_message: reason,
      completed_at: now,
    };
    await updateCommand(db, commandId, closed, now);
    const result = { ...details, source: 'server_tombstone' };
    // The receipt has an id of its own, made from the tombstone. A command closed earlier as
    // ignored_wrong_session already used the default id for its result, and this second result
    // must not share it.
    await insertCommandResultReceipt(db, command, 'ignored_cancelled', result, now, `command_cancelled:${tombstoneId}`);
  } else if (priorState === 'processing') {
    // It runs on. Should it be leased once more, the executor finds the mark and closes it.
    await updateCommand(db, commandId, { cancelled_at: command.cancelledAt ?? cancelledAt }, now);
  }
  const outcome = isInTime ? 'cancelled_before_execution' : (OUTCOME_WHEN_TOO_LATE[priorState] ?? 'observed_terminal');
  // priorState is the state from before the update above, which the row itself no longer shows.
  await appendJournal(db, command, { stage: 'cancellation', outcome, metadata: { ...details, priorState }, now });
}
