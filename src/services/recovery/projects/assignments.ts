/*
 * Finds the projects a worker is assigned to by asking a remote reader for one page per call. A
 * call loads the stored progress, does nothing before its retry time, sends the cursor, judges the
 * answer and commits the project ids together with the new progress. Failures are stored as
 * progress too, so a later call keeps to the wait and asks again from the same cursor.
 */
import { readSchemaMeta } from '@/database/offlineV2/schemaMeta';
import { leftUntil, officeTime } from '@/utils/time';
import { demand, importInteger, importObject, isName, parsedOrNothing } from '../formats';
import { assertRecoveryScope, progressKey } from '../scope';
import { commitProjects, type ProjectsStep } from './commitProjects';

const PAGE_SIZE = 50;
const NEXT_PAGE_MS = 30_000;
const FIRST_RETRY_MS = 60_000;
const LONGEST_WAIT_MS = 300_000;
const MOST_FAILURES = 1_000_000;

export interface AssignmentReader {
  read(request: {
    workerId: string;
    asOf: number;
    paginationOpts: { numItems: number; cursor: string | null };
  }): Promise<unknown>;
}

interface Progress {
  cursor: string | null;
  retryAt: number;
  failures: number;
  firstFailureAt?: number;
  lastError?: Failure;
  lastSuccessAt?: number;
}

type Failure = 'query_failed' | 'invalid_page' | 'scope_unavailable' | 'partial_coverage';
type Reading = Failure | { projectIds: string[]; cursor: string | null };

const isCursor = (value: unknown): value is string => typeof value === 'string' && value.length <= 16_384;

/**
 * Nothing stored means a first walk that is due at once. Of stored progress, the three members
 * that steer the next call are checked.
 */
function parseProgress(text: string | null): Progress {
  if (text === null) return { cursor: null, retryAt: 0, failures: 0 };
  const stored = parsedOrNothing(text);
  demand(
    importObject(stored) &&
      (stored.cursor === null || isCursor(stored.cursor)) &&
      Number.isFinite(stored.retryAt) &&
      importInteger(stored.failures),
    'recovery_assignment_inventory_progress',
  );
  return stored as unknown as Progress;
}

/**
 * A string is a failure and an object a good page; the callers tell them apart by typeof.
 */
function judge(answer: unknown, sentCursor: string | null): Reading {
  if (!importObject(answer)) return 'invalid_page';
  const { kind, page, isDone, continueCursor, coverage } = answer;
  if (kind === 'forbidden' || kind === 'not_found') return 'scope_unavailable';
  if (kind !== 'ready' || !Array.isArray(page) || page.length > PAGE_SIZE) return 'invalid_page';
  if (typeof isDone !== 'boolean' || !isCursor(continueCursor)) return 'invalid_page';
  // A page that is not the last must move the cursor on, or the walk would ask for the same page
  // again and again.
  if (!isDone && (continueCursor === '' || continueCursor === sentCursor)) return 'invalid_page';
  // Such an answer counts as a failure, and none of its projects are taken over.
  if (coverage === 'visible_only') return 'partial_coverage';
  // An item without a project gives undefined, which isName refuses: one bad item or a repeated id
  // fails the whole page.
  const projectIds = page.map((item) => item?.project?.projectId);
  const isGood = coverage === 'complete' && projectIds.every(isName) && new Set(projectIds).size === page.length;
  return isGood ? { projectIds, cursor: isDone ? null : continueCursor } : 'invalid_page';
}

function progressAfter(before: Progress, reading: Reading, now: number): Progress {
  // The old progress is not carried over, which clears the earlier failure. After the last page
  // the cursor is null, so the next walk begins at the top, five minutes later; between pages the
  // wait is 30 seconds.
  if (typeof reading !== 'string') {
    const { cursor } = reading;
    return {
      cursor,
      failures: 0,
      retryAt: now + (cursor === null ? LONGEST_WAIT_MS : NEXT_PAGE_MS),
      lastSuccessAt: now,
    };
  }
  // The cursor stays, so the same page is asked for again. The wait doubles with the failures
  // before this one: 0, 1 and 2 give 60, 120 and 240 seconds, and from 3 on 480 is cut to 300.
  return {
    ...before,
    failures: Math.min(before.failures + 1, MOST_FAILURES),
    firstFailureAt: before.firstFailureAt ?? now,
    lastError: reading,
    retryAt: now + Math.min(LONGEST_WAIT_MS, FIRST_RETRY_MS * 2 ** Math.min(before.failures, 3)),
  };
}

/** Adds streams for one page of the projects that the worker is assigned to, worked at or not. */
export async function discoverRecoveryAssignmentsPage(
  step: ProjectsStep & { remote?: AssignmentReader | null; now?(): number },
): Promise<'owner_changed' | 'unavailable' | 'deferred' | 'stale' | 'failed' | 'discovered'> {
  const { db, owner, remote, isCurrent } = step;
  if (!isCurrent()) return 'owner_changed';
  if (!remote) return 'unavailable';
  assertRecoveryScope(owner);
  const asOf = step.now?.() ?? officeTime.now();
  const key = progressKey('recovery_assignment_inventory_v1', owner);
  const before = await readSchemaMeta(db, key);
  const stored = parseProgress(before);
  if (leftUntil(stored.retryAt, LONGEST_WAIT_MS, asOf) > 0) return 'deferred';
  // The owner may have changed while the progress was read; nothing is asked on behalf of the one
  // before.
  if (!isCurrent()) return 'owner_changed';

  const { cursor } = stored;
  let reading: Reading;
  try {
    const request = { workerId: owner.workerId, asOf, paginationOpts: { numItems: PAGE_SIZE, cursor } };
    reading = judge(await remote.read(request), cursor);
  } catch {
    // A call that throws is judged like a bad answer, so that it is counted and delays the next
    // attempt.
    reading = 'query_failed';
  }
  const outcome = await commitProjects(step, {
    name: 'recovery_assignment_inventory',
    projectIds: typeof reading === 'string' ? [] : reading.projectIds,
    key,
    before,
    progress: progressAfter(stored, reading, asOf),
  });
  // A failed reading is reported as such only once its progress is written; otherwise the reason
  // why the commit did not happen comes first.
  if (outcome !== 'written') return outcome;
  return typeof reading === 'string' ? 'failed' : 'discovered';
}
