/*
 * Strips old content from the phone once the server has had it, and keeps the rows themselves so
 * that keys and references stay valid. The SQL constants nest: one test for "sent before the
 * cutoff" feeds the choice of commands and messages, and is used again for deleting rows from the
 * outboxes. A run works out the cutoff, leaves early if the last run was too recent, and otherwise
 * does everything in one transaction that ends by noting its own time.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { isWaitOver, type OfficeMoment, officeTime } from '@/utils/time';
import { runOpeningTransaction } from '../openingTransaction';
import { sqlList } from '../sql';
import { BLANKED_BODY, MOBILE_AGENT_V1_CONTENT_RETENTION_MS } from './constants';
import { readMeta, writeMeta } from './meta';
import { COMMAND_STATES } from './states';
import type { MobileAgentCommandState } from './types';

const MIN_INTERVAL_MS = 24 * 3_600_000;
const LAST_RUN_KEY = 'content_retention_last_run_at';
/**
 * Serves both as the value written and as the mark of a row already done, so the updates skip such
 * rows and leave their updated_at alone.
 */
const BLANKED_PAYLOAD = '{}';

const PRUNED_OUTBOXES = [
  'task_worker_events_v1',
  'notification_open_events_v1',
  'worker_reply_outbox_v1',
  'mobile_agent_receipts_outbox_v1',
];

// In these statements ?1 is the cutoff and ?2 the present time.
const SENT_LONG_AGO = "state = 'done' AND synced_at IS NOT NULL AND synced_at < ?1";

/**
 * MIN over the receipts works as "all of them": results 1 and 0 give 0, and the command keeps its
 * payload. A command with no receipt row at all is not chosen either.
 */
const FORGETTABLE_COMMANDS = `
  SELECT command_id FROM mobile_agent_commands_v1
  WHERE state IN (${sqlList(COMMAND_STATES.settled)}) AND completed_at < ?1
    AND command_id IN (
      SELECT command_id FROM mobile_agent_receipts_outbox_v1 GROUP BY command_id HAVING MIN(${SENT_LONG_AGO}))`;

const BLANK_COMMANDS = `
  UPDATE mobile_agent_commands_v1 SET payload_json = '${BLANKED_PAYLOAD}', last_error_message = NULL, updated_at = ?2
  WHERE payload_json <> '${BLANKED_PAYLOAD}' AND command_id IN (${FORGETTABLE_COMMANDS})`;

const BLANK_JOURNAL = `
  UPDATE mobile_agent_command_journal_v1 SET metadata_json = NULL
  WHERE metadata_json IS NOT NULL AND command_id IN (${FORGETTABLE_COMMANDS})`;

const BLANK_CANCELLATIONS = `
  UPDATE mobile_agent_command_cancellations_v1 SET reason = NULL, updated_at = ?2
  WHERE cancelled_at < ?1 AND reason IS NOT NULL`;

/**
 * The time of the answer counts before that of the first look: with a cutoff of thirty days, a
 * message seen forty days ago and answered ten days ago stays. One without an open event stays
 * too, as does one whose thread has a reply that is not done.
 */
const BLANK_MESSAGES = `
  UPDATE worker_inbox_v1
  SET sender_label = NULL, title = NULL, body = '${BLANKED_BODY}', payload_json = '${BLANKED_PAYLOAD}', updated_at = ?2
  WHERE kind = 'message' AND seen_at IS NOT NULL AND COALESCE(responded_at, seen_at) < ?1 AND body <> '${BLANKED_BODY}'
    AND (company_id, worker_id, message_id) IN (
      SELECT company_id, worker_id, message_id FROM notification_open_events_v1
      GROUP BY company_id, worker_id, message_id HAVING MIN(${SENT_LONG_AGO}))
    AND thread_id NOT IN (SELECT thread_id FROM worker_reply_outbox_v1 WHERE state <> 'done')`;

/** Whether a command's stored payload may be what retention left of it. */
export function mayBeBlanked(state: MobileAgentCommandState, payloadJson: string): boolean {
  return payloadJson === BLANKED_PAYLOAD && COMMAND_STATES.settled.includes(state);
}

/** Forgets what the server has had for thirty days, at most once a day. Nothing unsent is touched. */
export async function runMobileAgentV1Retention(
  db: SqliteConnection,
  now: OfficeMoment = officeTime.now(),
): Promise<{ ran: boolean; cutoff: number }> {
  const cutoff = now - MOBILE_AGENT_V1_CONTENT_RETENTION_MS;
  const lastRunAt = Number((await readMeta(db, LAST_RUN_KEY)) ?? Number.NaN);
  // With no time stored, lastRunAt is NaN and the first comparison fails, so the run goes ahead. A
  // stored time later than now, as after a clock was set back, does not hold it up either.
  if (lastRunAt <= now && !isWaitOver({ since: lastRunAt, lengthMs: MIN_INTERVAL_MS }, now))
    return { ran: false, cutoff };

  await runOpeningTransaction(db, async () => {
    // Blanking comes first: it reads the receipts and events that are deleted below.
    await db.run(BLANK_COMMANDS, [cutoff, now]);
    await db.run(BLANK_JOURNAL, [cutoff]);
    await db.run(BLANK_CANCELLATIONS, [cutoff, now]);
    await db.run(BLANK_MESSAGES, [cutoff, now]);
    for (const table of PRUNED_OUTBOXES) await db.run(`DELETE FROM ${table} WHERE ${SENT_LONG_AGO}`, [cutoff]);
    // Comes last, so a statement that throws leaves the old time in place and the next call tries
    // again.
    await writeMeta(db, LAST_RUN_KEY, String(now), now);
  });
  return { ran: true, cutoff };
}
