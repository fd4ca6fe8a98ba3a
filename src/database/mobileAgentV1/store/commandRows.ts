/*
 * Reads and changes single command rows and adds to their journal. Everything runs on the
 * connection handed in, so that callers can combine several of these steps in one transaction.
 */
import type { SqliteConnection } from '#platform/sqlite';
import type { PlainRecord } from '@/utils/plainData';
import { type Columns, findRow, insertRow, updateRow } from '../../sql';
import type { MobileAgentCommand } from '../types';
import type { LeasedTable } from './leases';
import { toRecord } from './rows';

export const COMMANDS: LeasedTable = { table: 'mobile_agent_commands_v1', noun: 'command', idColumn: 'command_id' };

export const mapCommand: (row: Columns) => MobileAgentCommand = toRecord;

export function findCommandRow(db: SqliteConnection, commandId: string): Promise<Columns | null> {
  return findRow(db, COMMANDS.table, { command_id: commandId });
}

export async function findCommand(db: SqliteConnection, commandId: string): Promise<MobileAgentCommand | null> {
  const row = await findCommandRow(db, commandId);
  return row && mapCommand(row);
}

/**
 * updated_at is spread in last, so a value for it in `changes` has no effect.
 */
export function updateCommand(db: SqliteConnection, commandId: string, changes: Columns, now: number): Promise<void> {
  return updateRow(db, COMMANDS.table, { command_id: commandId }, { ...changes, updated_at: now });
}

interface JournalEntry {
  stage: 'received' | 'session_rotation' | 'claim' | 'execute' | 'local_effect' | 'cancellation';
  outcome: string;
  metadata: PlainRecord;
  now: number;
}

/**
 * Inserts a new row each time and leaves earlier ones alone. The attempt comes from the object
 * passed in, not from the database: whoever has just raised the count must pass the raised one, as
 * claiming does.
 */
export function appendJournal(
  db: SqliteConnection,
  { commandId, attemptCount }: Pick<MobileAgentCommand, 'commandId' | 'attemptCount'>,
  { stage, outcome, metadata, now }: JournalEntry,
): Promise<void> {
  return insertRow(db, 'mobile_agent_command_journal_v1', {
    command_id: commandId,
    stage,
    outcome,
    attempt: attemptCount,
    metadata_json: JSON.stringify(metadata),
    created_at: now,
  });
}
