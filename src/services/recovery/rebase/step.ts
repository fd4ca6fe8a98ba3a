/*
 * Advances a rebase job according to the phase in its row. Capturing is left to capturePage, a
 * frozen job obtains a promise from the native side and selects the new epoch, and an activating
 * job is activated natively and then marked active. The native side is asked before the database
 * is written, and the ids in the job row let an interrupted step make the same call again.
 */
import { runAtomicTransaction, runQueuedWrite } from '@/database/atomicTransaction';
import { demand, importObject, isFilledText } from '../formats';
import { assertProjectOwner, installKey } from '../scope';
import { capturePage, type RebaseStep } from './capture';
import {
  changeJob,
  OWNER_CHANGED,
  presentResult,
  type Rebase,
  type RebaseJob,
  type RecoveryRebaseResult,
  readJob,
  resultOf,
} from './job';

/** Moves the project's job one step on. A step that was cut short may be taken again. */
export async function runAttendanceRecoveryRebaseStep(step: RebaseStep): Promise<RecoveryRebaseResult> {
  assertProjectOwner(step.owner);
  if (!step.isCurrent()) return OWNER_CHANGED;
  const job = await readJob(step);
  switch (job?.phase) {
    case 'capturing':
      return capturePage(step, job);
    case 'frozen':
      return obtainPromise(step, job);
    case 'activating':
      return activate(step, job);
    // The row keeps this phase, so a further step asks again for the draft to be abandoned.
    case 'abandoned':
      await step.native.abandon({ draftId: job.draft_id });
      return resultOf(job);
    default:
      return resultOf(job);
  }
}

/** With the promise the new numbering is selected: from here on there is no way back. */
async function obtainPromise(step: Rebase, job: RebaseJob): Promise<RecoveryRebaseResult> {
  const { draft_id: draftId, previous_pack_id: lastPackId, wire_sequence: baselineSequence, epoch } = job;
  const answer = await step.native.prepareActivation({ draftId, lastPackId });
  demand(importObject(answer) && answer.draftId === draftId, 'recovery_promise_receipt');
  // Nothing is decided yet: the job stays 'frozen' and the next step asks again.
  if (answer.phase === 'checking') return resultOf(job);
  const { activationId } = answer;
  // The promise has to name the very pack, baseline and epoch of this job, as they are about to be
  // written as the selected epoch.
  demand(
    answer.phase === 'promised' &&
      answer.lastPackId === lastPackId &&
      answer.baselineSequence === baselineSequence &&
      answer.epoch === epoch &&
      isFilledText(activationId),
    'recovery_promise_receipt',
  );
  await runAtomicTransaction(step.db, 'recovery_rebase_select_epoch', async () => {
    // The phase change and the epoch row share one transaction. When the owner has changed or
    // changeJob reports no change, the epoch is not selected either.
    if (!step.isCurrent() || !(await changeJob(step, job, { phase: 'activating', activation_id: activationId })))
      return;
    await step.db.run(
      `INSERT OR REPLACE INTO recovery_export_epochs_v1 (company_id, worker_id, project_id, install_key_id,
         epoch, draft_id, source_cut_sequence, baseline_sequence, baseline_pack_id) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      [...installKey(step.owner), epoch, draftId, job.source_cut_sequence, baselineSequence, lastPackId],
    );
  });
  return presentResult(step);
}

async function activate(step: Rebase, job: RebaseJob): Promise<RecoveryRebaseResult> {
  const { draft_id: draftId, activation_id: activationId } = job;
  const answer = await step.native.activate({ draftId, activationId });
  demand(
    importObject(answer) &&
      answer.draftId === draftId &&
      answer.phase === 'active' &&
      answer.activationId === activationId,
    'recovery_activation_receipt',
  );
  if (!step.isCurrent()) return OWNER_CHANGED;
  // Written only after the native receipt: if the run ends before this, the job is still
  // 'activating' and the same activationId is sent again.
  await runQueuedWrite(step.db, () => changeJob(step, job, { phase: 'active' }));
  return presentResult(step);
}
