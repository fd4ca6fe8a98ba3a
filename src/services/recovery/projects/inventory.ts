/*
 * Exchanges project lists between the ledger and the native core, one page each way per call. Two
 * cursors are stored in one text but move separately, one through the ledger's projects and one
 * through the core's. The core's answer must fit the request before its projects get streams. A
 * walk that reaches its end starts over from the empty cursor.
 */
import { readSchemaMeta } from '@/database/offlineV2/schemaMeta';
import { listStreamProjects } from '../export/streams';
import { agreeIn, demand, importObject, isName, parsedOrNothing, pick, type RecoveryScope } from '../formats';
import { assertRecoveryScope, progressKey, SCOPE_MEMBERS } from '../scope';
import { commitProjects, type ProjectsStep } from './commitProjects';

export const PROJECTS_PER_PAGE = 50;

export interface NativeInventory {
  exchange(request: unknown): Promise<unknown>;
}

interface InventoryAnswer {
  databaseEpoch?: unknown;
  projectIds: string[];
  nextAfterProjectId: string | null;
}

/** Where a walk over project ids stands; empty before the first. */
export const isProjectCursor = (value: unknown): value is string => value === '' || isName(value);

/**
 * Ids must rise strictly from the cursor, which rules out duplicates and steps back. After 'b', a
 * page of 'c', 'd' passes, while 'b', 'c' does not.
 */
export function isProjectPage(ids: unknown, after: string): ids is string[] {
  return (
    Array.isArray(ids) &&
    ids.length <= PROJECTS_PER_PAGE &&
    ids.every((id, index) => isName(id) && id > (ids[index - 1] ?? after))
  );
}

/** Null after a short page, which is the last. */
export const cursorAfter = (ids: string[]) => (ids.length === PROJECTS_PER_PAGE ? ids.at(-1)! : null);

/**
 * The answer must repeat the owner and the cursor that were sent, and its next cursor must be the
 * one its page implies: the last id of 50, or null for fewer. A list of exactly 50 therefore ends
 * with a further, empty page.
 */
export function isInventoryAnswer(answer: unknown, owner: RecoveryScope, after: string): answer is InventoryAnswer {
  return (
    importObject(answer) &&
    agreeIn(answer, owner, SCOPE_MEMBERS) &&
    answer.afterProjectId === after &&
    isProjectPage(answer.projectIds, after) &&
    answer.nextAfterProjectId === cursorAfter(answer.projectIds)
  );
}

/** Tells the native core one page of the ledger's projects, and takes over one page of the core's. */
export async function exchangeRecoveryInventoryPage(
  step: ProjectsStep & { native?: NativeInventory | null },
): Promise<'unavailable' | 'owner_changed' | 'stale' | 'exchanged'> {
  const { db, owner, native, isCurrent } = step;
  if (!native) return 'unavailable';
  if (!isCurrent()) return 'owner_changed';
  assertRecoveryScope(owner);
  const key = progressKey('recovery_inventory_cursor_v1', owner);
  const before = await readSchemaMeta(db, key);
  const cursor = before === null ? { offline: '', native: '' } : parsedOrNothing(before);
  // Text that does not parse arrives here as undefined and is refused, rather than starting both
  // walks anew.
  demand(
    importObject(cursor) && isProjectCursor(cursor.offline) && isProjectCursor(cursor.native),
    'recovery_inventory_cursor',
  );
  const projectIds = await listStreamProjects(db, owner, cursor.offline, PROJECTS_PER_PAGE);
  demand(projectIds.every(isName), 'recovery_inventory_project');
  if (!isCurrent()) return 'owner_changed';

  const answer = await native.exchange({ ...pick(owner, SCOPE_MEMBERS), projectIds, afterProjectId: cursor.native });
  // An answer that comes after the owner has changed is dropped before it is judged.
  if (!isCurrent()) return 'owner_changed';
  demand(isInventoryAnswer(answer, owner, cursor.native), 'recovery_inventory_receipt');
  // Both cursors move only with this commit. If the exchange throws, they stay, and the next call
  // sends the same page again.
  const outcome = await commitProjects(step, {
    name: 'recovery_inventory',
    projectIds: answer.projectIds,
    key,
    before,
    progress: { offline: cursorAfter(projectIds) ?? '', native: answer.nextAfterProjectId ?? '' },
  });
  return outcome === 'written' ? 'exchanged' : outcome;
}
