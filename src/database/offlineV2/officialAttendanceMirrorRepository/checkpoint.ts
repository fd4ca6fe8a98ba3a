/*
 * Keeps, for each worker of a company, the row that says how far the copy of the backend's
 * attendance has come. Binding takes an opening page, removes copies under other keys, and then
 * resumes the stored row or begins it again, all in one transaction. Reading only answers the
 * newest row. Progress and mirrored entries share the scope key, so they must be removed together.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '../../atomicTransaction';
import {
  OFFICIAL_ATTENDANCE_PROTOCOL,
  type OfficialAttendancePage,
  type OfficialAttendanceScope,
  RECENT_WINDOW_MS,
  requirePage,
  requireScope,
} from './page';
import { prepareOfficialAttendanceTables } from './schema';

/** How far the copy has come. */
export interface OfficialAttendanceCheckpoint {
  key: string;
  /** The backend's scope. */
  scope: string;
  /** One more at each committed page. */
  revision: number;
  /** The backend's own mark of the place to go on from. */
  checkpoint: string;
  /**
   * Taken from the backend's page as it is.
   */
  phase: string;
  complete: boolean;
  /** The beginning of the recent window. */
  from: number;
  /** When the copy was last whole; 0 when it never was. */
  verifiedAt: number;
}

/**
 * The row as SQLite gives it: complete is 0 or 1, and the references are JSON text used only to
 * detect a change.
 */
type StoredCheckpoint = Omit<OfficialAttendanceCheckpoint, 'complete'> & { complete: number; referencesJson: string };

const COLUMNS = `scope_key AS "key", server_scope AS scope, revision, checkpoint, phase, complete,
  recent_from AS "from", verified_at AS verifiedAt, references_json AS referencesJson`;

/**
 * A JSON array keeps the parts apart, so 'a', 'bc' and 'ab', 'c' give different keys. The protocol
 * is part of the key: when it changes, the next binding removes the old copy.
 */
export function checkpointKey({ companyId, workerId }: OfficialAttendanceScope, serverScope: string): string {
  return JSON.stringify([companyId, workerId, serverScope, OFFICIAL_ATTENDANCE_PROTOCOL]);
}

export function requireCurrent(isCurrent: () => boolean): void {
  if (!isCurrent()) throw new Error('official_attendance_authority_changed');
}

export async function readOfficialAttendanceCheckpoint(
  db: SqliteConnection,
  scope: OfficialAttendanceScope,
): Promise<OfficialAttendanceCheckpoint | null> {
  requireScope(scope);
  // The tables may not exist yet; a ledger without a copy then answers null.
  await prepareOfficialAttendanceTables(db);
  return readCheckpoint(db, scope);
}

/** Earlier versions could leave several copies of one worker. */
export async function readCheckpoint(
  db: SqliteConnection,
  { companyId, workerId }: OfficialAttendanceScope,
): Promise<OfficialAttendanceCheckpoint | null> {
  const row = await db.first<StoredCheckpoint>(
    `SELECT ${COLUMNS} FROM official_attendance_progress WHERE company_id = ? AND worker_id = ?
      ORDER BY updated_at DESC LIMIT 1`,
    [companyId, workerId],
  );
  return row && toCheckpoint(row);
}

function readKeyedRow(db: SqliteConnection, key: string): Promise<StoredCheckpoint | null> {
  return db.first(`SELECT ${COLUMNS} FROM official_attendance_progress WHERE scope_key = ?`, [key]);
}

/**
 * Takes the references out, so they do not reach callers.
 */
function toCheckpoint({ referencesJson, complete, ...row }: StoredCheckpoint): OfficialAttendanceCheckpoint {
  return { ...row, complete: complete === 1 };
}

/** Answers where to go on. Other references begin the copy anew, and another scope of the backend's drops it. */
export async function bindOfficialAttendanceAuthority(
  db: SqliteConnection,
  scope: OfficialAttendanceScope,
  initialPage: unknown,
  isCurrent: () => boolean,
  now: number,
): Promise<OfficialAttendanceCheckpoint> {
  requirePage(initialPage, scope);
  const page = initialPage;
  // The opening page only says where to begin. Nothing here stores entries, so rows in it would be
  // lost.
  if (page.rows.length > 0 || page.complete) throw new Error('official_attendance_initial_page_invalid');
  await prepareOfficialAttendanceTables(db);

  return runAtomicTransaction(db, 'official_attendance_bind', async () => {
    // Asked again before the answer, because the authority may change while the statements are
    // awaited.
    requireCurrent(isCurrent);
    const key = checkpointKey(scope, page.scope);
    await removeOtherCopies(db, scope, key);
    const references = JSON.stringify(page.referenceEntryIds ?? []);
    let stored = await readKeyedRow(db, key);
    // A missing row also differs, so a first copy begins here too. The text is compared, so the
    // same ids in another order begin the copy anew.
    if (stored?.referencesJson !== references) {
      await begin(db, scope, page, references, now);
      // Read back because the revision and the time last whole may come from the earlier row.
      stored = await readKeyedRow(db, key);
    }
    if (!stored) throw new Error('official_attendance_checkpoint_missing');
    requireCurrent(isCurrent);
    return toCheckpoint(stored);
  });
}

async function removeOtherCopies(
  db: SqliteConnection,
  { companyId, workerId }: OfficialAttendanceScope,
  key: string,
): Promise<void> {
  const others = 'official_attendance_progress WHERE company_id = ? AND worker_id = ? AND scope_key <> ?';
  const values = [companyId, workerId, key];
  // The entries go first: their keys are found through the progress rows that the next statement
  // deletes.
  await db.run(`DELETE FROM official_attendance_mirror WHERE scope_key IN (SELECT scope_key FROM ${others})`, values);
  await db.run(`DELETE FROM ${others}`, values);
}

/** A copy that began earlier keeps its entries and the time at which it was last whole. */
async function begin(
  db: SqliteConnection,
  scope: OfficialAttendanceScope,
  page: OfficialAttendancePage,
  references: string,
  now: number,
): Promise<void> {
  // A new row starts at revision 1 and verified_at 0. On a conflict the stored revision counts on,
  // 7 becoming 8, and verified_at is left out of the update so that it survives. Without a start
  // in the page, the recent window is reckoned back from now.
  await db.run(
    `INSERT INTO official_attendance_progress (scope_key, company_id, worker_id, server_scope, session_hash, protocol,
        references_json, checkpoint, revision, phase, complete, recent_from, verified_at, updated_at)
      VALUES (?, ?, ?, ?, '', ?, ?, ?, 1, ?, 0, ?, 0, ?)
      ON CONFLICT (scope_key) DO UPDATE SET references_json = excluded.references_json,
        checkpoint = excluded.checkpoint, revision = revision + 1, phase = excluded.phase, complete = 0,
        recent_from = excluded.recent_from, updated_at = excluded.updated_at`,
    [
      checkpointKey(scope, page.scope),
      scope.companyId,
      scope.workerId,
      page.scope,
      OFFICIAL_ATTENDANCE_PROTOCOL,
      references,
      page.nextCheckpoint,
      page.phase,
      page.from ?? now - RECENT_WINDOW_MS,
      now,
    ],
  );
}
