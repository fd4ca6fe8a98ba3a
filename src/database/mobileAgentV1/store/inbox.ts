/*
 * Keeps the messages a worker sees, one row for each worker and message id. A command from the
 * office creates or refreshes the row and is noted in the journal within the same transaction. The
 * other functions read the rows, mark one as seen, or find the command behind a task's newest
 * message.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { demand } from '@/utils/importValues';
import { officeTime } from '@/utils/time';
import { type Columns, findRow, insertRow, listRows, updateRow } from '../../sql';
import type { MobileAgentWorker, NewInboxItem, WorkerInboxItem } from '../types';
import { assertNonEmpty, boundedCount } from './checks';
import { appendJournal } from './commandRows';
import { type ConnectionSource, transact } from './context';
import { toRecord, workerColumns } from './rows';

const INBOX = 'worker_inbox_v1';
const MOST_LISTED = 200;

/**
 * Every lookup and update by message goes through this key, so the same message id under two
 * workers means two separate items.
 */
const keyOf = (worker: MobileAgentWorker, messageId: string) => ({ ...workerColumns(worker), message_id: messageId });

function mapInboxItem(row: Columns): WorkerInboxItem {
  // payloadJson is set after the spread so that it holds the column as text, whatever the general
  // conversion did with it.
  return { ...toRecord<WorkerInboxItem>(row), payloadJson: String(row.payload_json) };
}

async function findInboxItem(db: SqliteConnection, worker: MobileAgentWorker, messageId: string) {
  const row = await findRow(db, INBOX, keyOf(worker, messageId));
  return row && mapInboxItem(row);
}

/**
 * Writes the item a command brings, or refreshes it if the message is already there. The command
 * itself serves as the worker in the key.
 */
export async function upsertInboxFromCommand(source: ConnectionSource, input: NewInboxItem): Promise<WorkerInboxItem> {
  const { command, messageId, kind, receivedAt: now = officeTime.now() } = input;
  assertNonEmpty(messageId, 'messageId');
  assertNonEmpty(input.threadId, 'threadId');
  assertNonEmpty(input.body, 'body');
  return transact(source, 'upsert_inbox_from_command', async (db) => {
    const key = keyOf(command, messageId);
    const stored = await findInboxItem(db, command, messageId);
    // Neither seen_at nor created_at is among these columns, so a message that arrives again keeps
    // both.
    const content = {
      thread_id: input.threadId,
      command_id: command.commandId,
      kind,
      task_id: input.taskId ?? null,
      sender_label: input.senderLabel ?? null,
      title: input.title ?? null,
      body: input.body,
      payload_json: JSON.stringify(input.payload ?? command.payload),
      received_at: Math.max(stored?.receivedAt ?? now, now),
      updated_at: now,
    };
    // The receipt time never moves back: stored at 2000 and brought again at 1500, it stays 2000,
    // while updated_at becomes 1500. The item thus keeps its place in a list sorted by receipt.
    if (stored) await updateRow(db, INBOX, key, content);
    else await insertRow(db, INBOX, { ...key, ...content, created_at: now });
    const metadata = { messageId, kind };
    await appendJournal(db, command, { stage: 'local_effect', outcome: 'inbox_persisted', metadata, now });
    // Read back and not built from the input, so that the answer also carries columns this call
    // did not write, such as an earlier seen_at.
    const item = await findInboxItem(db, command, messageId);
    demand(item, `failed to persist inbox item ${messageId}`);
    return item;
  });
}

export async function getInboxItem(source: ConnectionSource, worker: MobileAgentWorker, messageId: string) {
  return findInboxItem(await source.getDb(), worker, messageId);
}

export async function listInbox(source: ConnectionSource, worker: MobileAgentWorker, limit = 50) {
  const db = await source.getDb();
  // The limit goes through boundedCount with 200 as the ceiling.
  const rows = await listRows(db, INBOX, workerColumns(worker), 'received_at DESC', boundedCount(limit, MOST_LISTED));
  return rows.map(mapInboxItem);
}

/** Answers the item as it was; null when the worker has none of this message. */
export async function markInboxItemSeen(
  db: SqliteConnection,
  worker: MobileAgentWorker,
  messageId: string,
  at: number,
) {
  const item = await findInboxItem(db, worker, messageId);
  // The first sighting stands: a later call changes updated_at but not seen_at. The item read
  // before the update is returned, so a null seenAt tells the caller that this was the first time.
  if (item) await updateRow(db, INBOX, keyOf(worker, messageId), { seen_at: item.seenAt ?? at, updated_at: at });
  return item;
}

export async function findLatestCommandOfTask(db: SqliteConnection, worker: MobileAgentWorker, taskId: string) {
  // The row names the command that last wrote it, so a refreshed message answers with the newer
  // command. Null when no message of the worker belongs to the task.
  const [row] = await listRows(db, INBOX, { ...workerColumns(worker), task_id: taskId }, 'received_at DESC', 1);
  return row?.command_id ?? null;
}
