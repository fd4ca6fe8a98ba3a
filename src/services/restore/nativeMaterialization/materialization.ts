/*
 * Takes the transfer one step further per call, in up to three moves: a transaction reads the job
 * and what is due, the lookup is asked between transactions, and a second transaction writes. The
 * job's phase picks the work, and within 'materializing' stale check-ins are refreshed before a
 * round may run. The job's revision ties the two transactions together, so an answer that arrives
 * late cannot be written over newer progress.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { demand, type RestoreScope, restoreTransferBoundaryJson } from '@/services/recovery/formats';
import type {
  NativeIdentityLookup,
  NativeMaterializationProgress,
  NativeReceiptIdentity,
  TransferStageContext,
} from '../types';
import { createMaterializationJobs, MATERIALIZATION_STATE, type MaterializationJob } from './materializationJob';
import { createPlanning, type PlannedRecord } from './planning';
import { checkedNativeReceiptIdentityHints, type NativeIdentityHint } from './receiptIdentity';
import { createRounds, type StaleCheckIn } from './rounds';

interface Prepared {
  job: MaterializationJob;
  progress: NativeMaterializationProgress;
  selected: PlannedRecord[];
  stale: StaleCheckIn[];
}

/**
 * Brings the hours that only the old phone's native core knew into the candidate ledger: first every record is planned,
 * then the queued ones are committed in rounds, as one may need another that comes later.
 */
export async function materializeRestoreNative(
  db: SqliteConnection,
  scope: RestoreScope,
  lookup: NativeIdentityLookup,
  context: TransferStageContext<number>,
): Promise<NativeMaterializationProgress> {
  const boundary = restoreTransferBoundaryJson(scope.revision, context.transfer);
  const jobs = createMaterializationJobs(db, scope, context, boundary);
  const planning = createPlanning(db, scope, context, jobs);
  const rounds = createRounds(db, scope, context, jobs);

  // This may write too: on the first call jobs.read inserts the job row, which is why it needs a
  // transaction.
  async function prepare(): Promise<Prepared> {
    const job = await jobs.read();
    return {
      job,
      progress: await jobs.progress(job),
      selected: job.phase === 'planning' ? await planning.select(job) : [],
      stale: job.phase === 'materializing' ? await rounds.listStaleCheckIns(job) : [],
    };
  }

  // An empty request list skips the lookup. The context is checked again after the wait, before
  // any write.
  async function ask(requests: NativeReceiptIdentity[]): Promise<NativeIdentityHint[]> {
    const hints = requests.length > 0 ? checkedNativeReceiptIdentityHints(requests, await lookup(requests)) : [];
    context.current();
    return hints;
  }

  /** Writes on what was prepared, or answers how far another step has come meanwhile. */
  function commit(label: string, prepared: MaterializationJob, work: (job: MaterializationJob) => Promise<void>) {
    return runAtomicTransaction(db, label, async () => {
      const job = await jobs.read();
      // Prepared at revision 4 and now at 5: the work is skipped and the progress of revision 5 is
      // returned. At an equal revision the two rows must match as text, or the step fails.
      if (job.revision <= prepared.revision) {
        demand(JSON.stringify(job) === JSON.stringify(prepared), MATERIALIZATION_STATE);
        await work(job);
        // Saving raises the revision on this same object, so the progress below already reports
        // the new one.
        await jobs.save(job);
      }
      return jobs.progress(job);
    });
  }

  const { job, progress, selected, stale } = await runAtomicTransaction(db, 'restore_native_plan_prepare', prepare);
  if (job.phase === 'materialized') return progress;
  if (job.phase === 'planning') {
    const hints = await ask(selected.flatMap(({ request }) => request ?? []));
    return commit('restore_native_plan_commit', job, (latest) => planning.commit(latest, selected, hints));
  }
  // A refresh takes the whole step; the round waits for a call that finds nothing stale.
  if (stale.length > 0) {
    const hints = await ask(stale.map(({ identity }) => identity));
    return commit('restore_native_context_refresh', job, () => rounds.refresh(stale, hints));
  }
  return commit('restore_native_materialize', job, rounds.run);
}
