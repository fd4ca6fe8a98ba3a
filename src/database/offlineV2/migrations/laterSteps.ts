/*
 * Holds steps 23 to 31 of the schema chain, built from column additions, index changes and
 * statement lists shared with the schema folder. Each step goes through one helper that gives it a
 * down side without effect. Within a step the statements depend on their order, since some use a
 * column or reuse a name that an earlier one dealt with.
 */
import { LARGE_LEDGER_INDEXES } from '../schema/largeLedger';
import { SAFETY_INCIDENT_OUTBOX_INDEXES, SAFETY_INCIDENT_OUTBOX_TABLE } from '../schema/ledger';
import { rawRetentionMigrationStatements } from '../schema/rawRetention';
import {
  getRecoveryExportSchemaStatements,
  getRecoveryPackSchemaStatements,
  getRecoveryRebaseSchemaStatements,
  RECOVERY_CAPTURE_TRIGGERS,
} from '../schema/recoveryExport';
import { createIndex, createUniqueIndex } from '../schema/statements';
import { addColumns, dropIndexes, NOTHING_TO_UNDO, type OfflineV2Migration } from './migration';

/**
 * Rolling back over such a step removes nothing: a file taken from 25 to 20 keeps the incident
 * table, so going up again meets things that are already there.
 */
function lastingStep(toVersion: number, upStatements: readonly string[]): OfflineV2Migration {
  return { toVersion, upStatements, downStatements: NOTHING_TO_UNDO };
}

/**
 * In step 24 the new column starts as 'unknown' and only rows with is_mocked = 1 become 'mocked'.
 * Step 26 drops the unique index first because its name is used again with another condition; a
 * null operational_state still counts as open there, so older rows stay bound to one open entry
 * per worker.
 */
export const LATER_STEPS: readonly OfflineV2Migration[] = [
  lastingStep(23, addColumns('outbox_v2', 'server_receipt_id TEXT')),
  lastingStep(24, [
    ...addColumns(
      'location_activity_samples_v2',
      `mock_state TEXT NOT NULL DEFAULT 'unknown' CHECK (mock_state IN ('mocked', 'not_mocked', 'unknown'))`,
    ),
    "UPDATE location_activity_samples_v2 SET mock_state = 'mocked' WHERE is_mocked = 1",
  ]),
  lastingStep(25, [SAFETY_INCIDENT_OUTBOX_TABLE, ...SAFETY_INCIDENT_OUTBOX_INDEXES]),
  lastingStep(26, [
    ...addColumns(
      'time_entries_v2',
      "operational_state TEXT CHECK (operational_state IN ('active', 'closed', 'interrupted'))",
      'interrupted_at INTEGER',
      'interruption_reason TEXT',
      'interruption_operation_id TEXT',
      'interruption_idempotency_key TEXT',
      'local_revision INTEGER NOT NULL DEFAULT 0',
    ),
    ...dropIndexes('idx_entries_one_open_per_worker'),
    createUniqueIndex(
      'idx_entries_one_open_per_worker',
      `time_entries_v2 (company_id, worker_id)
    WHERE check_out_ts IS NULL AND (operational_state IS NULL OR operational_state = 'active')`,
    ),
    createIndex('idx_entries_company_worker_checkin', 'time_entries_v2 (company_id, worker_id, check_in_ts)'),
  ]),
  lastingStep(27, getRecoveryExportSchemaStatements()),
  lastingStep(28, getRecoveryPackSchemaStatements()),
  lastingStep(29, getRecoveryRebaseSchemaStatements()),
  lastingStep(30, [
    ...addColumns('outbox_v2', 'review_resolution_json TEXT'),
    createIndex('idx_outbox_review_recovery', 'outbox_v2 (company_id, worker_id, state, created_at, outbox_id)'),
    ...RECOVERY_CAPTURE_TRIGGERS.map((trigger) => `DROP TRIGGER IF EXISTS ${trigger}`),
    ...getRecoveryExportSchemaStatements(),
  ]),
  lastingStep(31, [...rawRetentionMigrationStatements(), ...LARGE_LEDGER_INDEXES]),
];
