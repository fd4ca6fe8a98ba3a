import type { RecoveryPackRecord } from './pack';

const VISIT_TABLES = ['sessions', 'time_entries_v2'];

const isVisitRow = (entry: RecoveryPackRecord | undefined): entry is RecoveryPackRecord =>
  entry?.changeKind === 'upsert' && VISIT_TABLES.includes(entry.sourceTable);

/**
 * The last records, where they are a visit's own rows. The ledger writes them together with the operation that tells the
 * office of them, which comes after them: a copy that ends here may lack it.
 */
export function visitRowsAtEnd(records: readonly RecoveryPackRecord[]): RecoveryPackRecord[] {
  const [before, last] = records.length > 1 ? records.slice(-2) : [undefined, ...records];
  if (!isVisitRow(last)) return [];
  const areWrittenTogether =
    isVisitRow(before) &&
    before.sourceTable !== last.sourceTable &&
    before.record.session_id === last.record.session_id &&
    before.record.check_out_ts === last.record.check_out_ts;
  return areWrittenTogether ? [before, last] : [last];
}
