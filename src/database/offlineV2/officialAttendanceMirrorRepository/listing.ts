/*
 * Reads the copied entries of one worker from the local table, newest first and at most 50 at a
 * time. The stored checkpoint comes first: it supplies the key that the rows are looked up by, and
 * the two values that tell how far the copy can be relied on. To walk on, a caller hands
 * nextCursor back as cursor with the same from and through.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { wholeWithin } from '../store/values';
import { readOfficialAttendanceCheckpoint } from './checkpoint';
import type { OfficialAttendanceScope, OfficialTimeEntry } from './page';

/** The last row of a page. */
export interface OfficialAttendanceCursor {
  date: number;
  entryId: string;
}

export interface OfficialAttendanceRequest {
  from: number;
  /** Not included. */
  through: number;
  cursor?: OfficialAttendanceCursor | null;
  limit?: number;
}

/** An official entry as it stood when it was copied. */
export interface OfficialAttendanceRow extends OfficialTimeEntry {
  _officialMirrorRevision: number;
  _officialMirrorCachedAt: number;
  _officialAllocationStatus: 'not_revalidated';
}

export interface OfficialAttendanceListing {
  /** Newest first. */
  rows: OfficialAttendanceRow[];
  nextCursor: OfficialAttendanceCursor | null;
  /** The copy is whole. */
  complete: boolean;
  verifiedAt: number;
}

const MAX_ROWS = 50;

export async function listOfficialAttendanceMirror(
  db: SqliteConnection,
  scope: OfficialAttendanceScope,
  { from, through, cursor, limit: wanted }: OfficialAttendanceRequest,
): Promise<OfficialAttendanceListing> {
  const checkpoint = await readOfficialAttendanceCheckpoint(db, scope);
  if (!checkpoint) return { rows: [], nextCursor: null, complete: false, verifiedAt: 0 };

  // A limit of 0 counts as not given and becomes 50; the test shows -3 raised to 1.
  const limit = wholeWithin(wanted || MAX_ROWS, 1, MAX_ROWS, MAX_ROWS);
  // Date and id are compared as a pair, in the order of the sort, so entries that share a date are
  // neither skipped nor repeated between pages. One row more than the limit is read to learn
  // whether anything follows.
  const found = await db.all<{ entryId: string; date: number; revision: number; body: string; cachedAt: number }>(
    `SELECT entry_id AS entryId, entry_date AS date, revision, body_json AS body, updated_at AS cachedAt
      FROM official_attendance_mirror
      WHERE scope_key = ? AND kind = 'row' AND entry_date >= ? AND entry_date < ?
        ${cursor ? 'AND (entry_date, entry_id) < (?, ?)' : ''}
      ORDER BY entry_date DESC, entry_id DESC LIMIT ?`,
    [checkpoint.key, from, through, ...(cursor ? [cursor.date, cursor.entryId] : []), limit + 1],
  );
  // With 51 rows found at a limit of 50, the 51st is dropped here and the cursor names the 50th,
  // so the next page begins with the dropped one.
  const shown = found.slice(0, limit);
  const last = shown.at(-1);
  return {
    rows: shown.map(({ revision, body, cachedAt }) => ({
      ...(JSON.parse(body) as OfficialTimeEntry),
      _officialMirrorRevision: revision,
      _officialMirrorCachedAt: cachedAt,
      _officialAllocationStatus: 'not_revalidated',
    })),
    nextCursor: last && found.length > limit ? { date: last.date, entryId: last.entryId } : null,
    complete: checkpoint.complete,
    verifiedAt: checkpoint.verifiedAt,
  };
}
