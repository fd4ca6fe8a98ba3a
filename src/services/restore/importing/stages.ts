/*
 * Runs the later stages of a restore in a fixed order, where each needs the end phase of the one
 * before. A call starts from the first stage every time, so finished stages are asked again and
 * must report their end phase for the call to get further. The result holds only the stages that
 * were reached.
 */
import type { NativeIdentityLookup, RestoreProgress } from '../types';
import type { RestoreImport } from './importContext';

type StageResults = Omit<
  RestoreProgress,
  'phase' | 'manifestProjects' | 'completedProjects' | 'packCount' | 'chargedBytes'
>;

/**
 * One slice of every stage whose turn has come. Up to the transfer they end with the hash that the transfer will bind;
 * after it they build and seal the ledger that is to be activated.
 */
export async function runStages(
  { scope, transfer, staging, step, lookup }: RestoreImport,
  now: () => number,
): Promise<StageResults> {
  const done: StageResults = {};
  const lookUpOperations = (operations: unknown[]) => lookup({ operations });

  done.recordIndex = await step(staging.indexNext(scope));
  if (done.recordIndex.phase !== 'indexed') return done;

  done.receipts = await step(staging.reconcileNext(scope, lookUpOperations, now));
  if (done.receipts.phase !== 'checked') return done;

  done.links = await step(staging.validateNext(scope));
  // Being checked is not enough: a single link left for review keeps the ledger from being
  // imported, on this call and on later ones while it remains.
  if (done.links.phase !== 'checked' || done.links.review > 0) return done;

  done.ledger = await step(staging.importLedgerNext(scope, now));
  if (done.ledger.phase !== 'copied') return done;

  done.nativeIdentities = await step(
    staging.identifyNativeNext(scope, (identityRequests) => lookup({ identityRequests }), now),
  );
  if (done.nativeIdentities.phase !== 'checked' || done.nativeIdentities.review > 0) return done;

  // The identity stage above asks without these hints; only the rehearsal and the materialization
  // ask with them.
  const withHints = { includeMaterializationHints: true, includeNativeCheckInContextHints: true } as const;
  const lookUpWithHints: NativeIdentityLookup = (identityRequests) => lookup({ identityRequests, ...withHints });
  if (!transfer) {
    const { available, missing } = done.nativeIdentities;
    // With 0 available and 0 missing there is nothing to rehearse, and the transfer is prepared at
    // once. With 0 and 2 the rehearsal runs, and anything it leaves for review is returned in
    // place of a preparation.
    if (available + missing > 0) {
      const rehearsal = await step(staging.rehearseNative(scope, lookUpWithHints, now));
      if (rehearsal.review > 0) return { ...done, nativeMaterialization: rehearsal };
    }
    done.transferPreparation = await step(staging.prepareTransfer(scope));
    return done;
  }

  // From here on each stage is given the transfer, so none of them can run before there is one.
  done.nativeMaterialization = await step(staging.materializeNativeNext(scope, lookUpWithHints, now, transfer));
  if (done.nativeMaterialization.phase !== 'materialized' || done.nativeMaterialization.review > 0) return done;

  done.candidateReceipts = await step(staging.reconcileCandidateNext(scope, lookUpOperations, now, transfer));
  if (done.candidateReceipts.phase !== 'checked' || done.candidateReceipts.review > 0) return done;

  done.finalValidation = await step(staging.validateCandidateNext(scope, transfer, now));
  return done;
}
