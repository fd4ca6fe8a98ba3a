/*
 * Reads a page of a project's export by a cursor in the selected epoch's numbering. The cursor is
 * shifted back to the numbering of the stored stream, the export reader fetches the page, and the
 * bounds and record sequences are shifted forward again on the way out.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { readSelectedEpoch } from '../export/epochs';
import { type PackPage, readRecoveryExportPackPage } from '../export/packPage';
import { BARRIER_TABLE, demand, importInteger } from '../formats';
import { assertProjectOwner, type RecoveryProjectScope } from '../scope';

/** The changes since the cut, in the selected epoch's numbering, which the cursor is in too. */
export async function readRebasedRecoveryPackPage(
  db: SqliteConnection,
  scope: RecoveryProjectScope,
  cursor: number,
  limit?: number,
): Promise<PackPage | null> {
  assertProjectOwner(scope);
  const selected = await readSelectedEpoch(db, scope);
  demand(selected?.epoch === scope.epoch, 'recovery_epoch_cursor_invalid');
  // With a cut of 101 and a baseline of 6 the shift is -95: cursor 6 becomes 101 for the reader,
  // and stored record 103 goes out as 8.
  const shift = selected.baseline_sequence - selected.source_cut_sequence;
  demand(
    importInteger(cursor) && cursor >= selected.baseline_sequence && importInteger(cursor - shift),
    'recovery_epoch_cursor_invalid',
  );
  const page = await readRecoveryExportPackPage(db, scope, cursor - shift, limit);
  if (!page) return null;
  demand(
    page.records.every(({ sourceTable }) => sourceTable !== BARRIER_TABLE),
    'recovery_unexpected_baseline',
  );
  return {
    fromSequence: page.fromSequence + shift,
    toSequence: page.toSequence + shift,
    baselineCompleteSequence: selected.baseline_sequence,
    isCut: page.isCut,
    records: page.records.map((entry) => ({ ...entry, sequence: entry.sequence + shift })),
  };
}
