/*
 * Moves a worker's ledger towards the server in small portions, one call at a time. A call looks
 * for projects, goes on with the baseline, and then stages packs for the next few projects of a
 * rota whose position is stored in the database. For each pack the native core is asked where it
 * stands, the following rows are read and cut, and the pack is handed over. The coverage check
 * comes last. Most steps may fail without stopping the others, and ownership is asked again
 * between them.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runQueuedWrite } from '@/database/atomicTransaction';
import { getOrCreateOfflineV2DatabaseEpoch } from '@/database/offlineV2/controlRecords/databaseEpoch';
import { readSchemaMeta, writeSchemaMeta } from '@/database/offlineV2/schemaMeta';
import type { RecoveryDrafts } from '@/services/attendanceCore/recoveryBridge';
import { phoneTime } from '@/utils/time';
import { advanceRecoveryLocalCoverage, type NativeCoverage } from './coverage';
import { captureRecoveryBaselinePage } from './export/baseline';
import { readSelectedEpoch } from './export/epochs';
import { type PackPage, readRecoveryExportPackPage } from './export/packPage';
import { pruneRecoveryExportPage } from './export/prune';
import { sealedPackId } from './export/sealReceipt';
import { listStreamProjects } from './export/streams';
import {
  buildPack,
  demand,
  importInteger,
  pick,
  type RecoveryExportPage,
  type RecoveryScope,
  visitRowsAtEnd,
} from './formats';
import { type AssignmentReader, discoverRecoveryAssignmentsPage } from './projects/assignments';
import { exchangeRecoveryInventoryPage, type NativeInventory } from './projects/inventory';
import { REBASE_TIME_MS, runAutomaticAttendanceRecoveryRebase } from './rebase/automatic';
import { readRebasedRecoveryPackPage } from './rebase/rebasedPage';
import {
  assertRecoveryScope,
  type IsCurrent,
  type ProjectOwner,
  progressKey,
  type RecoveryProjectScope,
  SCOPE_MEMBERS,
} from './scope';

const PROJECTS_PER_CYCLE = 10;
const PACKS_PER_PROJECT = 5;
/**
 * One budget for the whole cycle, not for each project: what the first projects use up is missing
 * for the later ones.
 */
const PRUNED_PER_CYCLE = 200;

export interface RecoveryCycleInput {
  db: SqliteConnection;
  owner: RecoveryScope;
  assignments?: AssignmentReader | null;
  inventory?: NativeInventory | null;
  drafts?: RecoveryDrafts | null;
  coverage?: NativeCoverage | null;
  native: { cursor(scope: RecoveryProjectScope): Promise<unknown>; stage(packText: string): Promise<unknown> };
  isCurrent: IsCurrent;
  randomId(): string;
}

export interface RecoveryCycleResult {
  status: 'owner_changed' | 'staged_partial';
  staged: number;
  failed: number;
  baselineComplete: boolean;
}

interface RecoveryUploadCursor {
  afterSequence: number;
  /**
   * Goes into the next pack as its predecessor; absent and null both mean that there is none.
   */
  previousPackId?: string | null;
  localPrune?: unknown;
  /** A pack that the native core has begun: the next one must be exactly this. */
  preparing?: Omit<RecoveryExportPage, 'records'> | null;
}

interface Cycle extends RecoveryCycleInput {
  databaseEpoch: string;
  pruneBudget: number;
  /** Runs a step whose failure is counted and holds up nothing else. */
  tryStep<T>(step: Promise<T>): Promise<T | undefined>;
}

/** One bounded step of keeping the copy on the server up with the ledger. */
export async function runAttendanceRecoveryCycle(input: RecoveryCycleInput): Promise<RecoveryCycleResult> {
  const { db, owner, isCurrent, randomId, drafts, inventory, coverage } = input;
  const result: RecoveryCycleResult = { status: 'owner_changed', staged: 0, failed: 0, baselineComplete: false };
  if (!isCurrent()) return result;
  assertRecoveryScope(owner);
  const databaseEpoch = await getOrCreateOfflineV2DatabaseEpoch(db, { randomId });
  const tryStep: Cycle['tryStep'] = (step) =>
    step.catch(() => {
      // The error itself is dropped, and callers see undefined. A step that fails therefore looks
      // like one without a result, and the count is the trace that remains.
      result.failed += 1;
      return undefined;
    });
  const cycle: Cycle = { ...input, databaseEpoch, pruneBudget: PRUNED_PER_CYCLE, tryStep };

  const discovery = await tryStep(discoverRecoveryAssignmentsPage({ db, owner, isCurrent, remote: input.assignments }));
  // This step can also report its failure as a value. One that throws was counted by `tryStep` and
  // gives undefined here, so nothing is counted twice.
  if (discovery === 'failed') result.failed += 1;
  await tryStep(exchangeRecoveryInventoryPage({ db, owner, isCurrent, native: inventory }));
  if (!isCurrent()) return result;
  // Not wrapped in `tryStep`: if the baseline fails, the cycle rejects and no pack is staged.
  result.baselineComplete = (await captureRecoveryBaselinePage(db, owner)).complete;

  const cursorKey = progressKey('recovery_stage_project_v1', owner);
  const after = await readSchemaMeta(db, cursorKey);
  const projectIds = await listStreamProjects(db, owner, after ?? '', PROJECTS_PER_CYCLE);
  // The deadline is fixed once, before the loop, so all projects share the same time for rebasing.
  // It is taken from the monotonic clock, which a change of the phone's time does not move.
  const rebase = { db, isCurrent, randomId, databaseEpoch, deadline: phoneTime.monotonic() + REBASE_TIME_MS };
  let hasRebased: boolean | undefined;
  for (const projectId of projectIds) {
    if (!isCurrent()) return result;
    const project = { ...pick(owner, SCOPE_MEMBERS), projectId };
    // After one rebase that reports true, no other is tried in this cycle. A failure leaves
    // undefined, so the next project gets its try.
    if (drafts && !hasRebased) {
      hasRebased = await tryStep(runAutomaticAttendanceRecoveryRebase({ ...rebase, owner: project, native: drafts }));
    }
    // A copy can be offered that ends with any of them: the older it is, the more of the worker's day it lacks.
    let until = 0;
    for (let packs = 0; packs < PACKS_PER_PROJECT; packs += 1) {
      const staged = await tryStep(stageNextPack(cycle, project, until));
      if (staged) result.staged += 1;
      // Ends this project's turn on failure, when there is nothing to stage, and when the end is
      // reached. The other projects go on.
      if (!staged?.hasMore) break;
      until = staged.toSequence;
    }
  }
  if (!isCurrent()) return result;

  // A full page of 10 means that more may follow, so the next cycle starts behind its last
  // project. A page of 4 was the end, and the rota begins anew.
  const next = projectIds.length < PROJECTS_PER_CYCLE ? '' : projectIds.at(-1)!;
  if (next !== after) await runQueuedWrite(db, () => writeSchemaMeta(db, cursorKey, next));
  await tryStep(advanceRecoveryLocalCoverage({ db, owner, isCurrent, native: coverage, inventory }));
  return { ...result, status: 'staged_partial' };
}

/**
 * The native core says where the stream stands, so a pack that got lost on the way is simply made again: not at once, as it
 * may say so only when the last one is uploaded.
 */
async function stageNextPack(
  cycle: Cycle,
  project: ProjectOwner,
  stagedUntil: number,
): Promise<{ toSequence: number; hasMore: boolean } | null> {
  const { db, native, isCurrent, databaseEpoch } = cycle;
  const selected = await readSelectedEpoch(db, project);
  // Packs follow the selected epoch if there is one, and otherwise the database's own. The cursor,
  // the page and the pack all use this one scope.
  const scope: RecoveryProjectScope = { ...project, source: 'offline_v2', epoch: selected?.epoch ?? databaseEpoch };
  const cursor = (await native.cursor({ ...scope })) as RecoveryUploadCursor | null;
  demand(cursor && importInteger(cursor.afterSequence), 'recovery_cursor_invalid');
  if (selected && cursor.localPrune) {
    const pruning = pruneRecoveryExportPage(db, scope, databaseEpoch, cursor.localPrune, isCurrent, cycle.pruneBudget);
    // A failed pruning takes nothing from the budget and does not keep the pack from being staged.
    cycle.pruneBudget -= (await cycle.tryStep(pruning)) ?? 0;
  }

  // If the pack up to 40 is staged and the cursor still says 20, reading on would build the same
  // rows again. The project waits for a later cycle.
  if (cursor.afterSequence < stagedUntil) return null;

  const readPage = selected ? readRebasedRecoveryPackPage : readRecoveryExportPackPage;
  const page = await readPage(db, scope, cursor.afterSequence);
  if (!page) return null;
  // A range that was already begun is kept to the letter, even if it ends between a visit and its
  // operation.
  const range = cursor.preparing ? cutToRange(page, cursor.preparing) : cutBeforeHalfStep(page);
  const pack = buildPack(scope, range, cursor.previousPackId ?? null);
  if (!isCurrent()) return null;
  // The pack counts as staged once the answer has gone through this call; if it throws, the cycle
  // counts a failure instead.
  sealedPackId(await native.stage(JSON.stringify(pack)), pack);
  // While the baseline is incomplete, one pack a cycle has to do, even if the page was cut.
  return { toSequence: range.toSequence, hasMore: page.isCut && page.baselineCompleteSequence !== null };
}

/** A copy that ends between a visit and the operation that belongs to it would lack the visit. */
function cutBeforeHalfStep(page: PackPage): RecoveryExportPage {
  // Rows 21 to 28 that end with two visit rows keep a length of 6, so the pack ends at 21 + 6 - 1
  // = 26, and the next one starts with the visit.
  const length = page.records.length - visitRowsAtEnd(page.records).length;
  // A page that was not cut ends where the rows end, so nothing follows that could belong to the
  // visit. A page of nothing but visit rows stays whole, as an empty pack would bring no progress.
  if (!page.isCut || length === 0) return page;
  return { ...page, toSequence: page.fromSequence + length - 1, records: page.records.slice(0, length) };
}

function cutToRange(
  page: RecoveryExportPage,
  range: NonNullable<RecoveryUploadCursor['preparing']>,
): RecoveryExportPage {
  const { fromSequence, toSequence, baselineCompleteSequence } = range;
  // The begun range must start where the page starts and lie wholly within it; otherwise its rows
  // cannot be supplied, and the step fails.
  demand(
    fromSequence === page.fromSequence &&
      importInteger(toSequence) &&
      toSequence >= fromSequence &&
      toSequence <= page.toSequence,
    'recovery_preparing_source_missing',
  );
  // Both ends are included: 21 to 25 takes 25 - 21 + 1 = 5 rows.
  const records = page.records.slice(0, toSequence - fromSequence + 1);
  return { fromSequence, toSequence, baselineCompleteSequence, records };
}
