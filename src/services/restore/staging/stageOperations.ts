/*
 * Binds the stages of a restore to one staging database, one digest and one check that the restore
 * is still current. The stages pass no results to each other here: each gets a gate, which proves
 * from the scope that the earlier work is complete. Indexing, receipts, links, ledger import and
 * native identities come first. Then prepareTransfer answers the candidate hash, and the stages
 * after it work under a transfer, up to the activation into a second database.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { type RestoreScope, type RestoreTransfer, restorePreparedCandidateHash } from '@/services/recovery/formats';
import { phoneTime } from '@/utils/time';
import { activateRestoreCandidate, restoreActivationTarget } from '../activation';
import { readFinalCandidateSeal, reconcileCandidateReceipts, validateFinalCandidate } from '../candidate';
import { importRestoreLedger } from '../ledgerImport';
import { validateRestoreLinks } from '../links';
import {
  discoverRestoreNativeIdentities,
  materializeRestoreNative,
  rehearseRestoreNative,
} from '../nativeMaterialization';
import { reconcileRestoreReceipts } from '../receipts';
import { indexRestoreRecords } from '../records/recordIndex';
import type {
  ConfirmAuthority,
  NativeIdentityLookup,
  ReceiptLookup,
  RestoreStageContext,
  RestoreStagingDependencies,
} from '../types';
import { createStageGates } from './gates';
import type { StagingJobs } from './jobs';

type Now = () => number;

/** Each runs one bounded step of its stage, behind the gate that proves the stages before it complete. */
export function createStageOperations(jobs: StagingJobs, availableBytes: RestoreStagingDependencies['availableBytes']) {
  const { db, digest, current } = jobs;
  const gates = createStageGates(jobs);

  // The gate is handed over as a function, so building a context checks nothing. The stage asks
  // when it runs, and can ask again in each of its transactions. Ready is inferred from the gate,
  // which ties what a stage reads to what its gate answers.
  const contextOf = <Ready>(
    scope: RestoreScope,
    now: Now,
    gate: (scope: RestoreScope) => Promise<Ready>,
  ): RestoreStageContext<Ready> => ({
    digest,
    current,
    now,
    charge: jobs.charge(scope),
    requireReady: () => gate(scope),
  });

  function activate(
    scope: RestoreScope,
    transfer: RestoreTransfer,
    target: SqliteConnection,
    confirmAuthority: ConfirmAuthority,
    now: Now,
  ) {
    const context = contextOf(scope, now, gates.requireCandidateReady);
    // Passed on as a function, so the seal is read when the activation asks for it and not when
    // the services are put together.
    const readSeal = () => readFinalCandidateSeal(db, scope, transfer, context);
    const services = { digest, current, now, availableBytes, confirmAuthority, readSeal };
    return activateRestoreCandidate(db, target, scope, transfer, services);
  }

  return {
    indexNext: (scope: RestoreScope) =>
      indexRestoreRecords(db, scope, {
        digest,
        current,
        charge: jobs.charge(scope),
        requireDownloaded: () => gates.requireDownloaded(scope),
      }),
    reconcileNext: (scope: RestoreScope, lookup: ReceiptLookup, now: Now) =>
      reconcileRestoreReceipts(db, scope, lookup, contextOf(scope, now, gates.requireIndexed)),
    // The caller gives no clock here, unlike in the stages around it; phoneTime.now fills that
    // place in the context.
    validateNext: (scope: RestoreScope) =>
      validateRestoreLinks(db, scope, contextOf(scope, phoneTime.now, gates.requireReceipts)),
    importLedgerNext: (scope: RestoreScope, now: Now) =>
      importRestoreLedger(db, scope, contextOf(scope, now, gates.requireLedgerLinks)),
    identifyNativeNext: (scope: RestoreScope, lookup: NativeIdentityLookup, now: Now) =>
      discoverRestoreNativeIdentities(db, scope, lookup, contextOf(scope, now, gates.requireLedger)),

    rehearseNative: (scope: RestoreScope, lookup: NativeIdentityLookup, now: Now) =>
      rehearseRestoreNative(db, scope, lookup, contextOf(scope, now, gates.requireNativeIdentities)),
    // The hash is made from the scope and the digest alone, so the state of the staging file
    // counts only through the gate. current() comes after both awaits because the worker or the
    // grant can change during them; if it throws, no hash is answered.
    prepareTransfer: (scope: RestoreScope) =>
      runAtomicTransaction(db, 'restore_transfer_prepare', async () => {
        await gates.requirePrepared(scope);
        const candidateHash = await restorePreparedCandidateHash(scope, digest);
        current();
        return { candidateHash };
      }),

    materializeNativeNext: (scope: RestoreScope, lookup: NativeIdentityLookup, now: Now, transfer?: RestoreTransfer) =>
      materializeRestoreNative(db, scope, lookup, {
        ...contextOf(scope, now, gates.requireNativeIdentities),
        transfer,
      }),
    // The same gate stands before this, the final validation and the reading of the seal, so it
    // cannot be what puts those three in order.
    reconcileCandidateNext: (scope: RestoreScope, lookup: ReceiptLookup, now: Now, transfer?: RestoreTransfer) =>
      reconcileCandidateReceipts(db, scope, lookup, {
        ...contextOf(scope, now, gates.requireCandidateReady),
        transfer,
      }),
    validateCandidateNext: (scope: RestoreScope, transfer: RestoreTransfer, now: Now) =>
      validateFinalCandidate(db, scope, transfer, contextOf(scope, now, gates.requireCandidateReady)),
    activateCandidate: activate,
    activateOnPhone: (scope: RestoreScope, transfer: RestoreTransfer, confirmAuthority: ConfirmAuthority, now: Now) =>
      restoreActivationTarget.use((target) => activate(scope, transfer, target, confirmAuthority, now)),
  };
}
