/*
 * Opens a rebase job for one project, or answers that it is not the time for one. The owner and
 * ids are checked first, a draft given up earlier is dropped natively, and one transaction then
 * rereads the job, checks the baseline and writes a row in phase 'capturing'. An automatic start
 * must also pass a row count that weighs the new copy against the old stream.
 */
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { isDatabaseEpoch } from '@/database/offlineV2/controlRecords/databaseEpoch';
import { RECOVERY_EXPORT_SOURCES } from '@/database/offlineV2/schema/recoveryExport';
import { readSelectedEpoch } from '../export/epochs';
import { readBaselineCursor, readStream } from '../export/streams';
import { demand } from '../formats';
import { assertProjectOwner, installKey, OF_PROJECT, projectKey } from '../scope';
import { OWNER_CHANGED, type Rebase, type RecoveryRebaseResult, readJob, resultOf } from './job';

const MOST_ROWS = 8192;
const LEAST_SAVING = 200;
const DEFERRED = { phase: 'deferred' } as const;

export async function startAttendanceRecoveryRebase(
  rebase: Rebase & { draftId: string; epoch: string; automatic?: boolean },
): Promise<RecoveryRebaseResult> {
  const { db, owner, native, isCurrent, draftId, epoch, automatic } = rebase;
  assertProjectOwner(owner);
  if (!isCurrent()) return OWNER_CHANGED;
  demand(isDatabaseEpoch(draftId) && isDatabaseEpoch(epoch), 'recovery_draft_identity');
  const earlier = await readJob(rebase);
  // Done before the transaction replaces the job row, because that row holds the old draft_id
  // which this call needs.
  if (earlier?.phase === 'abandoned' && earlier.draft_id !== draftId)
    await native.abandon({ draftId: earlier.draft_id });

  return runAtomicTransaction(db, 'recovery_rebase_start', async () => {
    if (!isCurrent()) return OWNER_CHANGED;
    const job = await readJob(rebase);
    // A repeated start with the same draft gets the existing job back, whatever its phase.
    if (job?.draft_id === draftId) {
      demand(job.epoch === epoch, 'recovery_draft_identity_conflict');
      return resultOf(job);
    }
    demand(!job || job.phase === 'active' || job.phase === 'abandoned', 'recovery_draft_pending');
    const baseline = await readBaselineCursor(db, owner);
    const stream = await readStream(db, owner);
    const isBaselined = baseline?.complete === 1 && baseline.source_index === RECOVERY_EXPORT_SOURCES.length;
    if (!isBaselined || !stream?.baseline_complete_sequence) {
      demand(automatic, 'recovery_initial_baseline_required');
      return DEFERRED;
    }
    const cut = stream.next_sequence;
    // An unchanged cut means that the stream has not moved on since the last job, so an automatic
    // start would gain nothing.
    if (automatic && (job?.source_cut_sequence === cut || !(await isWorthIt(rebase, cut)))) return DEFERRED;
    await db.run(
      `INSERT OR REPLACE INTO recovery_rebase_jobs_v1
         (company_id, worker_id, project_id, install_key_id, draft_id, epoch, source_cut_sequence, phase, revision)
       VALUES (?, ?, ?, ?, ?, ?, ?, 'capturing', ?)`,
      [...installKey(owner), draftId, epoch, cut, job ? job.revision + 1 : 0],
    );
    return resultOf(await readJob(rebase));
  });
}

/** Once for a project, and only where the new copy is small and clearly shorter than the old. */
async function isWorthIt({ db, owner }: Rebase, cut: number): Promise<boolean> {
  // A cut of 1000 allows 799 rows, a cut of 10000 is held to 8192, and a cut of 200 gives -1 and
  // ends here.
  const mostRows = Math.min(MOST_ROWS, cut - 1 - LEAST_SAVING);
  if (mostRows < 0 || (await readSelectedEpoch(db, owner))) return false;
  let rows = 0;
  // The limit is one more than what is left: with 799 allowed and 500 counted, up to 300 are read,
  // and a full 300 makes 800 and answers no.
  for (const { table } of RECOVERY_EXPORT_SOURCES) {
    // Every idle run asks this, so the count stops as soon as the answer is known.
    const counted = await db.first<{ count: number }>(
      `SELECT count(*) AS count FROM (SELECT 1 FROM ${table} INDEXED BY idx_recovery_scope_${table} WHERE ${OF_PROJECT} LIMIT ?)`,
      [...projectKey(owner), mostRows + 1 - rows],
    );
    rows += counted?.count ?? 0;
    if (rows > mostRows) return false;
  }
  return true;
}
