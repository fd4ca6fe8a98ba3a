/*
 * Fetches official attendance changes page by page and commits each to the phone's copy before
 * asking for the next. A first query binds the copy to the given scope and yields the starting
 * checkpoint; after that each page is queried from the checkpoint read back from the database.
 * Every step stops the pull if the sign-in has changed meanwhile. Reviews that the office has
 * settled are closed last, against the copy as it then stands.
 */
import type { SqliteConnection } from '#platform/sqlite';
import {
  bindOfficialAttendanceAuthority,
  commitOfficialAttendancePage,
  type OfficialAttendancePage,
  type OfficialAttendanceScope,
  readOfficialAttendanceCheckpoint,
} from '@/database/offlineV2/officialAttendanceMirrorRepository';
import { wholeWithin } from '@/database/offlineV2/store/values';
import { officeTime } from '@/utils/time';
import { endDecidedReviews } from './decidedReviews';

export interface OfficialAttendancePull {
  db: SqliteConnection;
  scope: OfficialAttendanceScope;
  /** Whether the worker and the sign-in still are those for whom the pull began. */
  isCurrent(): boolean;
  /** Without a checkpoint, the page that only says where to begin. */
  queryPage(checkpoint?: string): Promise<unknown>;
  now?(): number;
  maxPages?: number;
}

const MAX_PAGES = 12;

/** Brings the phone's copy of the official entries forward. What one pull does not reach is left to the next. */
export async function pullOfficialAttendanceChanges({
  db,
  scope,
  isCurrent,
  queryPage,
  now = () => officeTime.now(),
  maxPages,
}: OfficialAttendancePull): Promise<{ pages: number; rows: number; complete: boolean }> {
  // The step has already begun when it is passed in, so this check discards its answer but does
  // not undo its work. That is why the repository's writes are given isCurrent as well.
  const whileCurrent = async <T>(step: Promise<T>): Promise<T> => {
    const answer = await step;
    if (!isCurrent()) throw new Error('official_attendance_authority_changed');
    return answer;
  };
  // Checks the sign-in before the first query is sent, since the next line calls queryPage before
  // whileCurrent can look.
  await whileCurrent(Promise.resolve());
  const initialPage = await whileCurrent(queryPage());
  let checkpoint = await whileCurrent(bindOfficialAttendanceAuthority(db, scope, initialPage, isCurrent, now()));

  const pulled = { pages: 0, rows: 0, complete: false };
  // A missing maxPages or 0 means 12. The binding page is not counted.
  const limit = wholeWithin(maxPages || MAX_PAGES, 1, MAX_PAGES, MAX_PAGES);
  while (pulled.pages < limit && !pulled.complete) {
    const page = await whileCurrent(queryPage(checkpoint.checkpoint));
    const committed = await whileCurrent(commitOfficialAttendancePage(db, scope, checkpoint, page, isCurrent, now()));
    // Going on from a checkpoint that was not committed could skip or repeat changes.
    if (!committed) throw new Error('official_attendance_checkpoint_changed');
    const { rows, complete } = page as OfficialAttendancePage;
    pulled.pages += 1;
    pulled.rows += rows.length;
    pulled.complete = complete;
    const reached = await whileCurrent(readOfficialAttendanceCheckpoint(db, scope));
    if (!reached) throw new Error('official_attendance_checkpoint_missing');
    checkpoint = reached;
  }
  // Runs also when the page limit ended the loop with complete still false.
  await whileCurrent(endDecidedReviews(db, scope, checkpoint.key, now()));
  return pulled;
}
