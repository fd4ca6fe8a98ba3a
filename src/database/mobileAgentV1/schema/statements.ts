/**
 * Produces the SQL text that creates the tables and indexes of the mobile agent, one function for
 * each schema version, without touching a database. Column groups that several tables share are
 * string fragments, put together by plain interpolation, so a change to one reaches each table
 * that uses it, though just where that table does not exist yet. The order inside a list counts,
 * since statements run one after another: a table stands before its indexes. Names and columns go
 * into the text unescaped and have to be constants.
 */
const createTable = (name: string, columns: string) => `CREATE TABLE IF NOT EXISTS ${name} (${columns})`;

/**
 * SQLite goes by the name alone here: other columns under an old name leave the existing index as
 * it was, so a changed index needs a new name or a drop first.
 */
const createIndex = (name: string, table: string, columns: string) =>
  `CREATE INDEX IF NOT EXISTS ${name} ON ${table} (${columns})`;

const WORKER = 'company_id TEXT NOT NULL, worker_id TEXT NOT NULL';
const SCOPE = `${WORKER}, session_generation INTEGER NOT NULL, device_id TEXT NOT NULL`;
/**
 * Has two generation columns, so a row can hold a different number in each. The tables that use it
 * are indexed by READY, which contains neither.
 */
const SCOPE_WITH_ORIGIN = `${WORKER}, origin_session_generation INTEGER NOT NULL,
  session_generation INTEGER NOT NULL, device_id TEXT NOT NULL`;
/**
 * There is no ON DELETE rule, so where foreign keys are enforced a command cannot be deleted while
 * such rows point to it. Retention empties commands instead of deleting them.
 */
const OF_COMMAND = 'REFERENCES mobile_agent_commands_v1(command_id)';

/**
 * The column takes any text, as there is no CHECK; which states exist is settled in the TypeScript
 * types. The attempt count starts at 0 and a command's goes up when it is leased, not when it
 * fails.
 */
const STATE = 'state TEXT NOT NULL, attempt_count INTEGER NOT NULL DEFAULT 0';
/**
 * All four are nullable: a row that nobody holds has neither holder nor expiry, and one without a
 * failure has no error.
 */
const LEASE = 'claimed_by TEXT, lease_expires_at INTEGER, last_error_code TEXT, last_error_message TEXT';
/**
 * Fits tables that allow ten attempts. Commands allow five and the media manifest has no limit
 * column, so those two put STATE and LEASE together themselves.
 */
const DELIVERY = `${STATE}, max_attempts INTEGER NOT NULL DEFAULT 10, next_attempt_at INTEGER, ${LEASE}`;
/**
 * synced_at stays NULL until the row has been sent, and retention relies on that to tell sent rows
 * from waiting ones.
 */
const TIMES = 'created_at INTEGER NOT NULL, updated_at INTEGER NOT NULL, synced_at INTEGER';

/**
 * The file lies outside the database and the row has just its URI, so deleting the row does not
 * delete the file. Hash and length are kept for both forms, which allows a check before decryption
 * and another after it. Algorithm and nonce are here, but no column holds a key.
 */
const SEALED_MEDIA = `
  media_kind TEXT NOT NULL,
  mime_type TEXT NOT NULL,
  encrypted_file_uri TEXT NOT NULL,
  encryption_algorithm TEXT NOT NULL,
  encryption_nonce_hex TEXT NOT NULL,
  plaintext_sha256 TEXT NOT NULL,
  plaintext_byte_length INTEGER NOT NULL,
  ciphertext_sha256 TEXT NOT NULL,
  ciphertext_byte_length INTEGER NOT NULL`;

/**
 * Columns compared for equality come first, then the due time and the age. SQLite uses an index
 * from the left, so a query should fix owner, device and state to profit from the rest.
 */
const READY = 'company_id, worker_id, device_id, state, next_attempt_at, created_at';
/**
 * Here the generation stands third, so a query that leaves it open can seek by company and worker
 * but hardly any further.
 */
const READY_IN_GENERATION = 'company_id, worker_id, session_generation, device_id, state, next_attempt_at, created_at';
/**
 * Descending, so the latest changes of one worker on one device can be read without a sort.
 */
const LAST_UPDATED = 'company_id, worker_id, device_id, updated_at DESC';

/**
 * Exported because the version has to be readable before any migration has run. The first step
 * contains it as well, which does nothing when the table is already there.
 */
export const CREATE_META_TABLE = createTable(
  'mobile_agent_meta_v1',
  'key TEXT NOT NULL PRIMARY KEY, value TEXT NOT NULL, updated_at INTEGER NOT NULL',
);

/**
 * The commands table comes ahead of the tables that refer to it. idx_mobile_agent_commands_lease
 * is named in an INDEXED BY clause when a command is claimed, and SQLite refuses that query if the
 * index is gone or renamed. In the inbox command_id is UNIQUE but nullable: one command gives at
 * most one item, while any number of items may have none.
 */
export function getMobileAgentV1BaseSchemaStatements(): string[] {
  return [
    CREATE_META_TABLE,
    createTable(
      'mobile_agent_commands_v1',
      `command_id TEXT NOT NULL PRIMARY KEY,
      ${SCOPE},
      target_device_id TEXT,
      command_type TEXT NOT NULL,
      schema_version INTEGER NOT NULL,
      payload_json TEXT NOT NULL,
      server_sequence INTEGER,
      ${STATE},
      max_attempts INTEGER NOT NULL DEFAULT 5,
      next_attempt_at INTEGER,
      not_before INTEGER,
      expires_at INTEGER,
      cancelled_at INTEGER,
      ${LEASE},
      created_at INTEGER NOT NULL,
      received_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      completed_at INTEGER`,
    ),
    createTable(
      'mobile_agent_command_journal_v1',
      `id INTEGER NOT NULL PRIMARY KEY AUTOINCREMENT,
      command_id TEXT NOT NULL ${OF_COMMAND},
      stage TEXT NOT NULL,
      outcome TEXT NOT NULL,
      attempt INTEGER NOT NULL DEFAULT 0,
      metadata_json TEXT,
      created_at INTEGER NOT NULL`,
    ),
    createTable(
      'mobile_agent_receipts_outbox_v1',
      `receipt_id TEXT NOT NULL PRIMARY KEY,
      command_id TEXT ${OF_COMMAND},
      ${SCOPE},
      receipt_kind TEXT NOT NULL,
      idempotency_key TEXT NOT NULL UNIQUE,
      payload_json TEXT NOT NULL,
      ${DELIVERY},
      ${TIMES}`,
    ),
    // The owner is part of the key: colleagues on one phone get the same message id for the same task.
    createTable(
      'worker_inbox_v1',
      `message_id TEXT NOT NULL,
      thread_id TEXT NOT NULL,
      command_id TEXT UNIQUE,
      ${WORKER},
      kind TEXT NOT NULL,
      task_id TEXT,
      sender_label TEXT,
      title TEXT,
      body TEXT NOT NULL,
      payload_json TEXT NOT NULL,
      received_at INTEGER NOT NULL,
      seen_at INTEGER,
      responded_at INTEGER,
      created_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (company_id, worker_id, message_id)`,
    ),
    createTable(
      'task_worker_events_v1',
      `event_id TEXT NOT NULL PRIMARY KEY,
      task_id TEXT NOT NULL,
      command_id TEXT ${OF_COMMAND},
      ${SCOPE},
      event_type TEXT NOT NULL,
      idempotency_key TEXT NOT NULL UNIQUE,
      payload_json TEXT NOT NULL,
      occurred_at INTEGER NOT NULL,
      ${DELIVERY},
      ${TIMES}`,
    ),
    createTable(
      'notification_open_events_v1',
      `event_id TEXT NOT NULL PRIMARY KEY,
      message_id TEXT NOT NULL,
      thread_id TEXT,
      command_id TEXT ${OF_COMMAND},
      ${SCOPE},
      idempotency_key TEXT NOT NULL UNIQUE,
      opened_at INTEGER NOT NULL,
      ${DELIVERY},
      ${TIMES}`,
    ),
    createIndex('idx_mobile_agent_commands_ready', 'mobile_agent_commands_v1', READY_IN_GENERATION),
    createIndex('idx_mobile_agent_commands_lease', 'mobile_agent_commands_v1', 'state, lease_expires_at'),
    createIndex('idx_mobile_agent_journal_command', 'mobile_agent_command_journal_v1', 'command_id, created_at'),
    createIndex('idx_mobile_agent_receipts_ready', 'mobile_agent_receipts_outbox_v1', READY_IN_GENERATION),
    createIndex('idx_mobile_agent_receipts_lease', 'mobile_agent_receipts_outbox_v1', 'state, lease_expires_at'),
    createIndex('idx_worker_inbox_worker_received', 'worker_inbox_v1', 'company_id, worker_id, received_at DESC'),
    createIndex('idx_worker_inbox_task', 'worker_inbox_v1', 'task_id, received_at DESC'),
    createIndex(
      'idx_task_worker_events_task_occurred',
      'task_worker_events_v1',
      'company_id, worker_id, task_id, occurred_at',
    ),
    createIndex('idx_task_worker_events_ready', 'task_worker_events_v1', READY),
    createIndex('idx_notification_open_events_ready', 'notification_open_events_v1', READY),
  ];
}

/**
 * command_id is UNIQUE, so a command has at most one tombstone and a lookup by command finds one
 * row or none. The reason is nullable because retention clears it; the code must stay.
 */
export function getMobileAgentV2CancellationSchemaStatements(): string[] {
  const table = 'mobile_agent_command_cancellations_v1';
  return [
    // No foreign key: a tombstone can arrive before its command.
    createTable(
      table,
      `tombstone_id TEXT NOT NULL PRIMARY KEY,
      command_id TEXT NOT NULL UNIQUE,
      command_key TEXT NOT NULL,
      ${WORKER},
      cancelled_at INTEGER NOT NULL,
      reason_code TEXT NOT NULL,
      reason TEXT,
      received_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL`,
    ),
    createIndex('idx_mobile_agent_cancellations_scope_time', table, 'company_id, worker_id, cancelled_at'),
  ];
}

/**
 * thread_id has to stay NOT NULL. Retention asks for threads NOT IN a selection from this table,
 * and a single NULL in that selection would keep the test from ever being true, so no message
 * would be blanked.
 */
export function getMobileAgentV3WorkerReplySchemaStatements(): string[] {
  const table = 'worker_reply_outbox_v1';
  return [
    createTable(
      table,
      `client_message_id TEXT NOT NULL PRIMARY KEY,
      thread_id TEXT NOT NULL,
      ${SCOPE_WITH_ORIGIN},
      body TEXT NOT NULL,
      context_json TEXT NOT NULL,
      ${DELIVERY},
      failure_disposition TEXT,
      ${TIMES}`,
    ),
    createIndex('idx_worker_reply_ready', table, READY),
    createIndex('idx_worker_reply_scope_updated', table, LAST_UPDATED),
  ];
}

/**
 * One table holds what goes out, the other what came in. A snapshot is keyed by worker and
 * subject, so there is one row for each subject of a worker, and deleted_at lets a deletion be
 * recorded in that row instead of removing it.
 */
export function getMobileAgentV4FieldSyncSchemaStatements(): string[] {
  const actions = 'field_action_outbox_v1';
  const snapshots = 'field_subject_snapshots_v1';
  // Goes into both tables. project_id may be NULL and is not part of the snapshot's key.
  const subject = 'subject_type TEXT NOT NULL, subject_id TEXT NOT NULL, project_id TEXT';
  return [
    createTable(
      actions,
      `operation_id TEXT NOT NULL PRIMARY KEY,
      idempotency_key TEXT NOT NULL UNIQUE,
      ${SCOPE_WITH_ORIGIN},
      action_type TEXT NOT NULL,
      ${subject},
      payload_hash TEXT NOT NULL,
      payload_json TEXT NOT NULL,
      evidence_json TEXT,
      occurred_at INTEGER NOT NULL,
      ${DELIVERY},
      failure_disposition TEXT,
      server_receipt_id TEXT,
      server_receipt_status TEXT,
      canonical_entity_id TEXT,
      server_accepted_at INTEGER,
      ${TIMES}`,
    ),
    createTable(
      snapshots,
      `${WORKER},
      ${subject},
      server_revision INTEGER NOT NULL,
      payload_json TEXT NOT NULL,
      deleted_at INTEGER,
      received_at INTEGER NOT NULL,
      updated_at INTEGER NOT NULL,
      PRIMARY KEY (company_id, worker_id, subject_type, subject_id)`,
    ),
    createIndex('idx_field_action_ready', actions, READY),
    createIndex('idx_field_action_scope_updated', actions, LAST_UPDATED),
    createIndex('idx_field_action_subject', actions, 'company_id, worker_id, subject_type, subject_id, created_at'),
    createIndex('idx_field_subject_scope_updated', snapshots, 'company_id, worker_id, updated_at DESC'),
  ];
}

/**
 * client_message_id is UNIQUE beside the primary key, so one message of the client carries one
 * media row at most. Attempts are counted, but the row itself sets no limit to them.
 */
export function getMobileAgentV5MediaSchemaStatements(): string[] {
  const table = 'media_manifest_outbox_v1';
  return [
    createTable(
      table,
      `media_id TEXT NOT NULL PRIMARY KEY,
      client_message_id TEXT NOT NULL UNIQUE,
      ${SCOPE_WITH_ORIGIN},
      thread_id TEXT NOT NULL,
      reply_to_message_id TEXT,
      ${SEALED_MEDIA},
      metadata_json TEXT NOT NULL,
      occurred_at INTEGER NOT NULL,
      ${STATE},
      next_attempt_at INTEGER,
      ${LEASE},
      failure_disposition TEXT,
      server_message_id TEXT,
      server_receipt_id TEXT,
      server_receipt_status TEXT,
      server_accepted_at INTEGER,
      ${TIMES}`,
    ),
    createIndex('idx_media_manifest_ready', table, READY),
    createIndex('idx_media_manifest_scope_updated', table, LAST_UPDATED),
    createIndex('idx_media_manifest_thread', table, 'company_id, worker_id, thread_id, created_at'),
  ];
}

/**
 * These rows are not sent anywhere, so they have no state, lease or sync columns. last_accessed_at
 * ends the index, which gives the files of one scope in order from the longest unused.
 */
export function getMobileAgentV6ConversationMediaCacheSchemaStatements(): string[] {
  const table = 'conversation_media_cache_v1';
  return [
    createTable(
      table,
      `message_id TEXT NOT NULL PRIMARY KEY,
      ${SCOPE},
      ${SEALED_MEDIA},
      cached_at INTEGER NOT NULL,
      last_accessed_at INTEGER NOT NULL`,
    ),
    createIndex(
      'idx_conversation_media_cache_scope_accessed',
      table,
      'company_id, worker_id, session_generation, device_id, last_accessed_at',
    ),
  ];
}
