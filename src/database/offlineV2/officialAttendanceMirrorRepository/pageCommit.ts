/*
 * Brings one page of the backend into the local copy and moves the checkpoint on in the same
 * transaction, so that entries and place change together or not at all. The page is checked and
 * the tables are prepared before the transaction begins. Inside it the stored place is compared,
 * the changes are written one by one, a complete page also clears out old rows, and the progress
 * row is updated last.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '../../atomicTransaction';
import { checkpointKey, type OfficialAttendanceCheckpoint, readCheckpoint, requireCurrent } from './checkpoint';
import { type OfficialAttendancePage, type OfficialAttendanceScope, RECENT_WINDOW_MS, requirePage } from './page';
import { endToldAt, prepareOfficialAttendanceTables } from './schema';

/** Answers 1, or 0 when another pull has moved on from the given checkpoint: then nothing is written. */
export async function commitOfficialAttendancePage(
  db: SqliteConnection,
  scope: OfficialAttendanceScope,
  checkpoint: OfficialAttendanceCheckpoint,
  page: unknown,
  isCurrent: () => boolean,
  now: number,
): Promise<0 | 1> {
  requirePage(page, scope);
  const key = checkpointKey(scope, page.scope);
  // Ties the page to the place it was asked from: a page for another backend scope gives a
  // different key and is refused before the database is touched.
  if (checkpoint.key !== key || checkpoint.scope !== page.scope) throw new Error('official_attendance_page_scope');
  await prepareOfficialAttendanceTables(db);

  return runAtomicTransaction(db, 'official_attendance_page', async () => {
    requireCurrent(isCurrent);
    // Read again inside the transaction, since the caller's checkpoint may be outdated. If two
    // pulls both hold revision 1, the first commit makes it 2 and the second finds the difference
    // and answers 0.
    const stored = await readCheckpoint(db, scope);
    const isSamePlace =
      stored?.key === key && stored.revision === checkpoint.revision && stored.checkpoint === checkpoint.checkpoint;
    if (!isSamePlace) return 0;

    for (const change of page.rows) {
      await writeChange(db, key, change, now);
      // Asked again after each write, because the worker may change while the write is awaited.
      // Throwing here undoes the rows already written.
      requireCurrent(isCurrent);
    }
    const from = page.from ?? stored.from;
    // Runs after the changes, so an entry of this very page that is older than the limit goes as
    // well.
    if (page.complete) await prune(db, key, page, from, now);
    // An incomplete page clears the complete flag but keeps the earlier verified_at, which moves
    // on only with a complete page.
    await db.run(
      `UPDATE official_attendance_progress SET checkpoint = ?, revision = revision + 1, phase = ?, complete = ?,
          recent_from = ?, verified_at = ?, updated_at = ?
        WHERE scope_key = ? AND revision = ?`,
      [
        page.nextCheckpoint,
        page.phase,
        page.complete ? 1 : 0,
        from,
        page.complete ? now : stored.verifiedAt,
        now,
        key,
        stored.revision,
      ],
    );
    requireCurrent(isCurrent);
    return 1;
  });
}

async function writeChange(
  db: SqliteConnection,
  key: string,
  change: OfficialAttendancePage['rows'][number],
  now: number,
): Promise<void> {
  const { entryId, revision, fingerprint, kind } = change;
  const stored = await db.first<{
    revision: number;
    fingerprint: string;
    checkOut: number | null;
    toldAt: number | null;
  }>(
    `SELECT revision, fingerprint, body_json ->> 'checkOut' AS checkOut, ${endToldAt('copy')} AS toldAt
      FROM official_attendance_mirror copy WHERE scope_key = ? AND entry_id = ?`,
    [key, entryId],
  );
  // An older revision is passed over without an error. The same revision with the same fingerprint
  // is written again, which renews updated_at.
  if (stored && stored.revision > revision) return;
  if (stored?.revision === revision && stored.fingerprint !== fingerprint) {
    throw new Error('official_attendance_row_revision_conflict');
  }
  // One of the two stays null. A withdrawal therefore replaces the stored entry together with its
  // date and body, which takes it out of the listing.
  const entry = kind === 'row' ? change.entry : null;
  const withdrawal =
    kind === 'withdrawal' ? { reason: change.reason, replacementEntryId: change.replacementEntryId ?? null } : null;
  // How end_told_at comes about: an entry first copied with checkOut 1000 gets null. Copied again
  // with 1000, it keeps the time known so far, or takes 1000 if there is none. With checkOut 2000
  // it starts at null again.
  await db.run(
    `INSERT OR REPLACE INTO official_attendance_mirror (scope_key, entry_id, revision, fingerprint, kind, entry_date,
        body_json, withdrawal_json, updated_at, end_told_at) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    [
      key,
      entryId,
      revision,
      fingerprint,
      kind,
      entry?.date ?? null,
      entry && JSON.stringify(entry),
      withdrawal && JSON.stringify(withdrawal),
      now,
      // First told without an approval, nothing says when that was: its worker may still have been there.
      entry?.checkOut && entry.checkOut === stored?.checkOut ? (stored.toldAt ?? stored.checkOut) : null,
    ],
  );
}

/** Lets go of what the backend no longer keeps up to date, except for entries that the phone still asks about. */
async function prune(
  db: SqliteConnection,
  key: string,
  { referenceEntryIds: references = [] }: OfficialAttendancePage,
  from: number,
  now: number,
): Promise<void> {
  // Entries are judged by their own date, withdrawals by when they were last written, as they have
  // no date. The references go in as one JSON parameter, whatever their number.
  await db.run(
    `DELETE FROM official_attendance_mirror
      WHERE scope_key = ? AND entry_id NOT IN (SELECT value FROM json_each(?))
        AND ((kind = 'row' AND entry_date < ?) OR (kind = 'withdrawal' AND updated_at < ?))`,
    [key, JSON.stringify(references), from, now - RECENT_WINDOW_MS],
  );
}
