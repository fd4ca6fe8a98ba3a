/*
 * Names the database and its schema version, and joins the statements of the other schema modules
 * into one ordered list.
 */
import { EVIDENCE_INDEXES, EVIDENCE_TABLES } from './evidence';
import { LARGE_LEDGER_INDEXES } from './largeLedger';
import { LEDGER_INDEXES, LEDGER_TABLES } from './ledger';
import { RAW_RETENTION_TABLES, rawRetentionIndexStatements } from './rawRetention';
import {
  getRecoveryExportSchemaStatements,
  getRecoveryPackSchemaStatements,
  getRecoveryRebaseSchemaStatements,
} from './recoveryExport';

export const OFFLINE_V2_DB_NAME = 'offline_v2.db';

export const OFFLINE_V2_SCHEMA_VERSION = 31;

/**
 * WAL stays with the file; the other settings belong to a connection and have to be set on each
 * one.
 */
export const PRAGMA_STATEMENTS: readonly string[] = [
  'PRAGMA journal_mode = WAL',
  'PRAGMA synchronous = FULL',
  'PRAGMA foreign_keys = ON',
  'PRAGMA temp_store = MEMORY',
  'PRAGMA busy_timeout = 5000',
];

/** Everything is created only when absent, so the list can run again on a file that has it. */
export function getBaseSchemaStatements(): string[] {
  // Tables come before the indexes that name them. A table that exists is left as it is, so an
  // older file needs its missing columns before these indexes run.
  return [
    ...LEDGER_TABLES,
    ...EVIDENCE_TABLES,
    ...LEDGER_INDEXES,
    ...EVIDENCE_INDEXES,
    ...LARGE_LEDGER_INDEXES,
    ...RAW_RETENTION_TABLES.flatMap(rawRetentionIndexStatements),
    ...getRecoveryExportSchemaStatements(),
    ...getRecoveryPackSchemaStatements(),
    ...getRecoveryRebaseSchemaStatements(),
  ];
}
