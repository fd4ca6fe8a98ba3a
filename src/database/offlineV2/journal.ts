/*
 * Appends rows to operation_journal_v2 and reads them back by operation id, oldest first. Neither
 * method opens a transaction, so an appended row stays or goes with the one the connection is in.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { phoneTime } from '@/utils/time';
import type { OperationJournalRow } from './types';

export interface OperationJournalEntry {
  operationId: string;
  aggregateType: OperationJournalRow['aggregateType'];
  aggregateId: string;
  stage: string;
  outcome: OperationJournalRow['outcome'];
  errorCode?: string | null;
  metadata?: Record<string, unknown> | null;
  createdAt?: number;
}

/** The trail of stages an attendance operation passed. Append inside the transaction of the change it records. */
export class OperationJournalRepository {
  constructor(private readonly connection: SqliteConnection) {}

  /**
   * An empty error code is stored as NULL, and a createdAt that is missing or 0 becomes the
   * phone's present time. Empty metadata is still an object and is stored as '{}', while missing
   * metadata is NULL.
   */
  async append(entry: OperationJournalEntry): Promise<void> {
    await this.connection.run(
      `INSERT INTO operation_journal_v2
        (operation_id, aggregate_type, aggregate_id, stage, outcome, error_code, metadata_json, created_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
      [
        entry.operationId,
        entry.aggregateType,
        entry.aggregateId,
        entry.stage,
        entry.outcome,
        entry.errorCode || null,
        entry.metadata ? JSON.stringify(entry.metadata) : null,
        entry.createdAt || phoneTime.now(),
      ],
    );
  }

  /**
   * Stages with the same createdAt are ordered by id. The metadata comes back as the stored JSON
   * text, not parsed, and an unknown operation gives an empty list.
   */
  listByOperationId(operationId: string): Promise<OperationJournalRow[]> {
    return this.connection.all<OperationJournalRow>(
      `SELECT operation_id AS operationId, aggregate_type AS aggregateType, aggregate_id AS aggregateId, stage, outcome,
          error_code AS errorCode, metadata_json AS metadataJson, created_at AS createdAt
        FROM operation_journal_v2 WHERE operation_id = ? ORDER BY created_at, id`,
      [operationId],
    );
  }
}
