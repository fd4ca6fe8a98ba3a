/*
 * Counts the unfinished work in seven queue tables and the size of the media cache, and puts it
 * all into one flat report. The same SQL serves one owner or the whole phone: the owner's columns
 * become the filter, and no columns means no filter. The queries run one after another on a single
 * connection and change nothing.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { allEqual, type Columns, sqlList } from '../../sql';
import { MOBILE_AGENT_V1_SCHEMA_VERSION } from '../constants';
import { AGENT_STATES } from '../states';
import type { MobileAgentScope, MobileAgentStoreHealth } from '../types';
import { assertScope } from './checks';
import type { ConnectionSource } from './context';
import { ownerColumns } from './rows';

interface Backlog {
  pending: number;
  processing: number;
  retrying: number;
  dead: number;
  oldestAt: number | null;
}

/** Of one owner, or of the whole phone. */
export async function getHealth(source: ConnectionSource, scope?: MobileAgentScope): Promise<MobileAgentStoreHealth> {
  // Without a scope the database error passes through unchanged. With one, a failure while reading
  // is wrapped under a fixed message and keeps its cause; a failure to open the database is not
  // wrapped.
  if (!scope) return readHealth(await source.getDb(), {});
  assertScope(scope);
  return readHealth(await source.getDb(), ownerColumns(scope)).catch((cause) => {
    throw new Error('mobile_agent_health_owner_scope_unavailable', { cause });
  });
}

async function readHealth(db: SqliteConnection, owner: Columns): Promise<MobileAgentStoreHealth> {
  // With no owner columns the joined condition is empty, and WHERE needs something in its place,
  // hence TRUE.
  const isOwned = allEqual(owner) || 'TRUE';
  // An aggregate without GROUP BY gives exactly one row even for an empty table, which is why the
  // result is asserted to exist.
  const aggregate = async <Row>(sql: string) => (await db.first<Row>(sql, Object.values(owner)))!;
  // Each comparison yields 1 or 0, so two pending rows and one dead letter give pending 2 and dead
  // 1. TOTAL answers zero when no row matches, where SUM would answer null. MIN skips nulls, so
  // oldestAt looks only at waiting rows and is null when there are none.
  const backlogOf = (table: string) =>
    aggregate<Backlog>(
      `SELECT TOTAL(state = 'pending') AS pending, TOTAL(state = 'processing') AS processing,
          TOTAL(state = 'retry_waiting') AS retrying, TOTAL(state = 'dead_letter') AS dead,
          MIN(IIF(state IN (${sqlList(AGENT_STATES.waiting)}), created_at, NULL)) AS oldestAt
        FROM ${table} WHERE ${isOwned} AND state IN (${sqlList(AGENT_STATES.unfinished)})`,
    );

  const commands = await backlogOf('mobile_agent_commands_v1');
  const receipts = await backlogOf('mobile_agent_receipts_outbox_v1');
  const taskEvents = await backlogOf('task_worker_events_v1');
  const openedEvents = await backlogOf('notification_open_events_v1');
  const replies = await backlogOf('worker_reply_outbox_v1');
  const actions = await backlogOf('field_action_outbox_v1');
  const media = await backlogOf('media_manifest_outbox_v1');
  // The cache has no state column in play: all rows of the owner count, and an empty cache gives
  // zero bytes.
  const cache = await aggregate<{ count: number; bytes: number }>(
    `SELECT COUNT(*) AS count, TOTAL(ciphertext_byte_length) AS bytes FROM conversation_media_cache_v1 WHERE ${isOwned}`,
  );

  // Task events and opened notifications have no retrying figure of their own: 3 pending and 2
  // waiting for a retry are reported as 5 pending. Their rows in processing do not appear in the
  // report, while the other queues show the three states apart.
  return {
    dbSchemaVersion: MOBILE_AGENT_V1_SCHEMA_VERSION,
    pendingCommands: commands.pending,
    processingCommands: commands.processing,
    retryingCommands: commands.retrying,
    deadLetterCommands: commands.dead,
    pendingReceipts: receipts.pending,
    processingReceipts: receipts.processing,
    retryingReceipts: receipts.retrying,
    deadLetterReceipts: receipts.dead,
    oldestPendingReceiptAt: receipts.oldestAt,
    pendingTaskEvents: taskEvents.pending + taskEvents.retrying,
    deadLetterTaskEvents: taskEvents.dead,
    pendingNotificationEvents: openedEvents.pending + openedEvents.retrying,
    deadLetterNotificationEvents: openedEvents.dead,
    pendingWorkerReplies: replies.pending,
    processingWorkerReplies: replies.processing,
    retryingWorkerReplies: replies.retrying,
    deadLetterWorkerReplies: replies.dead,
    pendingFieldActions: actions.pending,
    processingFieldActions: actions.processing,
    retryingFieldActions: actions.retrying,
    deadLetterFieldActions: actions.dead,
    oldestPendingFieldActionAt: actions.oldestAt,
    pendingMediaManifests: media.pending,
    processingMediaManifests: media.processing,
    retryingMediaManifests: media.retrying,
    deadLetterMediaManifests: media.dead,
    oldestPendingMediaManifestAt: media.oldestAt,
    cachedConversationMedia: cache.count,
    cachedConversationMediaBytes: cache.bytes,
  };
}
