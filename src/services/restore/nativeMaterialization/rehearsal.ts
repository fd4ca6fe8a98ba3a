import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import type { RestoreScope } from '@/services/recovery/formats';
import type {
  NativeIdentityLookup,
  NativeMaterializationProgress,
  NativeReceiptIdentity,
  RestoreStageContext,
} from '../types';
import { createMaterializationJobs } from './materializationJob';
import { RECORDS_PER_STEP } from './nativeRecords';
import { createPlanning } from './planning';
import { checkedNativeReceiptIdentityHints, type NativeIdentityHint } from './receiptIdentity';
import { createRounds } from './rounds';

/**
 * Tries before the transfer what has to succeed after it, and undoes it. One record of the native core that cannot become
 * a fact of the ledger would otherwise stop the restore when neither phone can record.
 */
export async function rehearseRestoreNative(
  db: SqliteConnection,
  scope: RestoreScope,
  lookup: NativeIdentityLookup,
  context: RestoreStageContext<number>,
): Promise<NativeMaterializationProgress> {
  const jobs = createMaterializationJobs(db, scope, context, '');
  const planning = createPlanning(db, scope, context, jobs);
  const rounds = createRounds(db, scope, context, jobs);

  /** Leaves no trace in the staging file. */
  const undone = <T>(label: string, work: () => Promise<T>) =>
    runAtomicTransaction(db, label, async () => {
      await db.exec('SAVEPOINT restore_rehearsal');
      const answer = await work();
      await db.exec('ROLLBACK TO restore_rehearsal; RELEASE restore_rehearsal');
      return answer;
    });

  const requests = await undone('restore_native_rehearsal_prepare', async () => {
    const job = await jobs.read();
    const found: NativeReceiptIdentity[] = [];
    while (job.planned < job.total) {
      const selected = await planning.select(job);
      found.push(...selected.flatMap(({ request }) => request ?? []));
      job.planned += selected.length;
      job.after_id = selected.at(-1)!.ref.record_id;
    }
    return found;
  });
  const hints: NativeIdentityHint[] = [];
  for (let from = 0; from < requests.length; from += RECORDS_PER_STEP) {
    const asked = requests.slice(from, from + RECORDS_PER_STEP);
    hints.push(...checkedNativeReceiptIdentityHints(asked, await lookup(asked)));
    context.current();
  }
  return undone('restore_native_rehearsal', async () => {
    const job = await jobs.read();
    while (job.phase === 'planning') await planning.commit(job, await planning.select(job), hints);
    while (job.phase === 'materializing') await rounds.run(job);
    return jobs.progress(job);
  });
}
