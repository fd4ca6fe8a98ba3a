import { runAtomicTransaction } from '@/database/atomicTransaction';
import { type RestoreScope, restorePreparedCandidateHash } from '@/services/recovery/formats';
import { reconcileRestoreReceipts } from '../receipts';
import { indexRestoreRecords } from '../records/recordIndex';
import type { RestoreStageContext, RestoreStaging } from '../types';
import { createStageGates } from './gates';
import type { StagingJobs } from './jobs';

type StageOperations = Pick<RestoreStaging, 'indexNext' | 'reconcileNext' | 'prepareTransfer'>;

/** Each runs one bounded step of its stage, behind the gate that proves the stages before it complete. */
export function createStageOperations(jobs: StagingJobs): StageOperations {
  const { db, digest, current } = jobs;
  const gates = createStageGates(jobs);

  /** What all stages are given. */
  const contextOf = <Ready>(
    scope: RestoreScope,
    now: () => number,
    gate: (scope: RestoreScope) => Promise<Ready>,
  ): RestoreStageContext<Ready> => ({
    digest,
    current,
    now,
    charge: jobs.charge(scope),
    requireReady: () => gate(scope),
  });

  return {
    indexNext: (scope) =>
      indexRestoreRecords(db, scope, {
        digest,
        current,
        charge: jobs.charge(scope),
        requireDownloaded: () => gates.requireDownloaded(scope),
      }),

    reconcileNext: (scope, lookup, now) =>
      reconcileRestoreReceipts(db, scope, lookup, contextOf(scope, now, gates.requireIndexed)),

    prepareTransfer: (scope) =>
      runAtomicTransaction(db, 'restore_transfer_prepare', async () => {
        await gates.requirePrepared(scope);
        const candidateHash = await restorePreparedCandidateHash(scope, digest);
        current();
        return { candidateHash };
      }),
  };
}
