/*
 * Counts the rows in the phone's six outbox tables by worker and state, in a single query on a
 * copy of the database.
 */
import { MOBILE_AGENT_ENCRYPTION_PROFILE } from '@/database/encryptedDatabaseOpener';
import { readFromCopy } from './databaseCopy';

export interface OutboxCount {
  outbox: string;
  workerId: string;
  state: string;
  count: number;
}

const OUTBOXES = {
  Receipts: 'mobile_agent_receipts_outbox_v1',
  'Task events': 'task_worker_events_v1',
  'Opened notices': 'notification_open_events_v1',
  Replies: 'worker_reply_outbox_v1',
  'Field actions': 'field_action_outbox_v1',
  'Recordings and photos': 'media_manifest_outbox_v1',
};

/**
 * The 2 and 3 in GROUP BY are positions in the result: worker and state.
 */
const COUNTS = Object.entries(OUTBOXES)
  .map(
    ([name, table]) =>
      `SELECT '${name}' AS outbox, worker_id AS workerId, state, COUNT(*) AS count FROM ${table} GROUP BY 2, 3`,
  )
  .join(' UNION ALL ');

/** What the phone holds for the office, by state. */
export async function readAgentOutboxes(phoneFolder: string): Promise<OutboxCount[]> {
  // While the phone has no such database, the answer is an empty list.
  return (await readFromCopy(phoneFolder, MOBILE_AGENT_ENCRYPTION_PROFILE, (db) => db.all<OutboxCount>(COUNTS))) ?? [];
}
