/*
 * Merges two lists of one worker's entries by _id, dropping rows of another company or worker and
 * rows without a text id. Live rows are laid over the copied ones, and the result is sorted at the
 * end.
 */
import { recordsOf } from '@/utils/plainData';
import { type DisplayTimeEntry, newestFirst } from '../timeEntryDisplay';

/** Copied entries with what the server shows live of today: of each entry the newer revision, newest entry first. */
export function mergeOfficialAttendanceDisplayRows(
  mirrorRows: readonly object[],
  liveRows: readonly object[],
  { companyId, workerId }: { companyId: string; workerId: string },
): DisplayTimeEntry[] {
  const ownOf = (rows: readonly object[]) =>
    (recordsOf(rows) as DisplayTimeEntry[]).filter(
      (row) => row.companyId === companyId && row.workerId === workerId && typeof row._id === 'string',
    );
  const byId = new Map(ownOf(mirrorRows).map((row) => [row._id, row]));
  for (const live of ownOf(liveRows)) {
    const copied = byId.get(live._id);
    // On equal revisions the live row wins, also when neither has one and both count as 0.
    if (!copied || revisionOf(copied) <= revisionOf(live)) byId.set(live._id, live);
  }
  return newestFirst([...byId.values()]);
}

function revisionOf({ officialAttendanceChangeSeq, _officialMirrorRevision }: DisplayTimeEntry): number {
  return Number(officialAttendanceChangeSeq ?? _officialMirrorRevision ?? 0) || 0;
}
