import type { RestoreHoldScope } from '#platform/attendanceCore';
import {
  demand,
  isRestoreTransfer,
  type RestoreReceipt,
  type RestoreTransfer,
  restoreTransferBoundaryJson,
} from '@/services/recovery/formats';
import { errorText } from '@/utils/errorText';
import { MIN_CORRECTION_MS } from '@/utils/time/captureSkew';
import type { RestoreActivationReceipt } from '../types';
import { endHolds } from './endHolds';
import {
  HOLD_CHANGED,
  holdScope,
  isSameHold,
  isSameRequest,
  type RestoreForegroundDependencies,
  readShownRequest,
  watchedWork,
} from './request';
import { isReviewRequired, type RestoreForegroundStage } from './stage';

/** "prepare" stops before the point of no return. */
export type RestoreMode = 'prepare' | 'restore';

export interface RestoreRunOptions {
  isForeground(): boolean;
  onProgress(stage: RestoreForegroundStage): void;
}

const MOST_REPEATS = 3;

const boundaryOf = (transfer: RestoreTransfer) => restoreTransferBoundaryJson(transfer.expectedRevision, transfer);

/**
 * Carries an approved request on from wherever it stands. Attendance is held on this phone before it moves and until it
 * is complete here: a run that ends in between leaves both holds for the next one.
 */
export async function runRestore(
  dependencies: RestoreForegroundDependencies,
  shown: RestoreReceipt,
  mode: RestoreMode,
  { isForeground, onProgress }: RestoreRunOptions,
): Promise<RestoreForegroundStage> {
  const { control, importer, native, local } = dependencies;
  const authority = await dependencies.authority(true);
  const work = watchedWork(authority, isForeground);
  const { check, step } = work;
  const request = await readShownRequest(dependencies, work, authority, shown);
  const { draft } = request;
  let { receipt } = request;
  demand(receipt.status === 'approved' && !draft.cancellation, 'recovery_restore_not_approved');

  function publish<Stage extends RestoreForegroundStage>(stage: Stage): Stage {
    check();
    onProgress(stage);
    return stage;
  }

  const scopeOf = (candidateHash: string) => holdScope(authority, { restoreId: receipt.restoreId, candidateHash });

  /** Nothing is activated before the moment of the transfer: a clock that is an hour behind would hold both phones up. */
  async function requireSoundClock(): Promise<void> {
    const lag = await step(dependencies.clockLag());
    demand(lag === null || lag < MIN_CORRECTION_MS, 'recovery_restore_activation_clock');
  }

  async function acquireHolds(scope: RestoreHoldScope): Promise<void> {
    await step(local.acquire(scope, check));
    try {
      await step(native.acquire(scope));
    } catch (error) {
      // The core has attendance that the ledger has yet to take in, so this phone goes on recording.
      if (errorText(error).includes('restore_hold_local_data')) await local.release(scope);
      throw error;
    }
  }

  async function requireHolds(scope: RestoreHoldScope): Promise<void> {
    check();
    const localHold = await step(local.read());
    demand(localHold && isSameHold(localHold, scope), HOLD_CHANGED);
    const nativeHold = await step(native.read(scope));
    demand(nativeHold.status === 'held' && isSameHold(nativeHold, scope), HOLD_CHANGED);
  }

  /** Asks for the transfer, or for the same one again: the server moves attendance once. */
  async function transfer(scope: RestoreHoldScope, expected?: RestoreTransfer): Promise<RestoreTransfer> {
    check();
    const answer = await step(control.transfer(receipt, scope.candidateHash));
    const confirmed = answer.transfer;
    demand(
      isSameRequest(answer, receipt) &&
        isRestoreTransfer(confirmed) &&
        confirmed.candidateHash === scope.candidateHash &&
        (!expected || boundaryOf(confirmed) === boundaryOf(expected)),
      'recovery_restore_authority_changed',
    );
    receipt = answer;
    return confirmed;
  }

  async function complete(scope: RestoreHoldScope, activation: RestoreActivationReceipt) {
    await endHolds(dependencies, scope, 'activated');
    return publish({ stage: 'complete', receipt: activation });
  }

  async function activate(expected: RestoreTransfer) {
    const scope = scopeOf(expected.candidateHash);
    await requireHolds(scope);
    publish({ stage: 'activating' });
    const activation = await importer.activate(receipt, async () => {
      await requireHolds(scope);
      const confirmed = await transfer(scope, expected);
      await requireHolds(scope);
      return confirmed;
    });
    // The ledger is filled: a look away must not keep it shut.
    const recorded = await dependencies.activated(scope, expected);
    demand(
      recorded && JSON.stringify(recorded.receipt) === JSON.stringify(activation),
      'recovery_restore_activation_invalid',
    );
    return complete(scope, activation);
  }

  if (draft.transfer) {
    const scope = scopeOf(draft.transfer.candidateHash);
    const earlier = await step(dependencies.activated(scope, draft.transfer));
    if (earlier) {
      await transfer(scope, earlier.transfer);
      return complete(scope, earlier.receipt);
    }
    // The phone may have been used for another company since, or have died between the two.
    await acquireHolds(scope);
    await requireHolds(scope);
    publish({ stage: 'transferring' });
    await transfer(scope, receipt.transfer);
  } else {
    // The move would only find that out after the long preparation.
    demand(!(await step(local.holdsAttendance())), 'recovery_restore_target_not_empty');
  }
  demand(draft.transfer || !receipt.transfer, 'recovery_restore_transfer_intent_missing');

  let before = '';
  let repeats = 0;
  for (;;) {
    check();
    const progress = await step(importer.advance(receipt));
    if (isReviewRequired(progress)) return publish({ stage: 'review', progress });

    const prepared = receipt.transfer ? undefined : progress.transferPreparation;
    if (prepared && mode === 'prepare') return publish({ stage: 'ready', candidateHash: prepared.candidateHash });
    if (prepared) {
      const scope = scopeOf(prepared.candidateHash);
      await requireSoundClock();
      await acquireHolds(scope);
      await requireHolds(scope);
      publish({ stage: 'transferring' });
      await transfer(scope);
      before = '';
      repeats = 0;
    } else if (receipt.transfer && progress.finalValidation?.phase === 'checked') {
      return activate(receipt.transfer);
    } else {
      publish({ stage: receipt.transfer ? 'checking' : 'preparing', progress });
      const text = JSON.stringify(progress);
      repeats = text === before ? repeats + 1 : 0;
      demand(repeats < MOST_REPEATS, 'recovery_restore_no_progress');
      before = text;
    }
    await step(dependencies.yield());
  }
}
