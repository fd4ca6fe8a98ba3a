import type { SqliteConnection } from '#platform/sqlite';
import { rehearseWrites } from '@/database/atomicTransaction';
import type { RestoreScope } from '@/services/recovery/formats';
import type { NativeIdentityLookup, NativeMaterializationProgress, RestoreStageContext } from '../types';
import { createMaterializationJobs } from './materializationJob';
import { createPlanning } from './planning';
import { checkedNativeReceiptIdentityHints } from './receiptIdentity';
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

  return rehearseWrites(db, async (step) => {
    const job = await step(jobs.read);
    while (job.phase === 'planning') {
      const selected = await step(() => planning.select(job));
      const requests = selected.flatMap(({ request }) => request ?? []);
      const hints = requests.length > 0 ? checkedNativeReceiptIdentityHints(requests, await lookup(requests)) : [];
      context.current();
      await step(() => planning.commit(job, selected, hints));
    }
    while (job.phase === 'materializing') await step(() => rounds.run(job));
    return step(() => jobs.progress(job));
  });
}
