/*
 * Carries out a two-sided agreement: the native side issues a challenge, the ledger records it in
 * a transaction, and the native side then completes it and returns a receipt. Qualifications run
 * one at a time, and the sign-in and the epoch are checked again after each wait, because either
 * may have changed meanwhile. Invalidation runs the other way round, native side first and ledger
 * second. The stage and ledger step are kept on the instance so that a caller can report where an
 * attempt stopped.
 */
import { type OfflineV2SqliteClient, offlineV2SqliteClient } from '@/database/offlineV2/client';
import {
  invalidateNativeLocalRecoveryTx,
  type LocalRecoveryInvalidationReason,
  parseLocalRecoveryChallenge,
  publishNativeLocalRecoveryReadyTx,
} from '@/database/offlineV2/controlRecords';
import type { CompleteSessionOwner } from '@/store/authStore';
import { captureCompleteSession, isSameSignIn, type SignIn } from '@/store/signedIn';
import { isRecord } from '@/utils/plainData';
import type { IOSLocalRecoveryNativePort } from './selection';
import { invalidateIOSLocalRecoveryQualifications, serializeIOSLocalRecoveryQualification } from './serialization';

export interface LocalRecoveryReceipt {
  version: 1;
  state: 'ready';
  alreadyCommitted: boolean;
  revision: string;
}

const CHALLENGE = /^[0-9a-f]{32}$/;
/**
 * Lower case only: the same hash in capitals is refused as a damaged receipt.
 */
const REVISION = /^sha256:[0-9a-f]{64}$/;

function isReceipt(value: unknown): value is LocalRecoveryReceipt {
  return (
    isRecord(value) &&
    value.version === 1 &&
    value.state === 'ready' &&
    typeof value.alreadyCommitted === 'boolean' &&
    typeof value.revision === 'string' &&
    REVISION.test(value.revision)
  );
}

/** Agrees with the native side on whose attendance ledger this is, or makes it stop relying on the ledger. */
export class IOSLocalRecoveryReadiness {
  /**
   * Not cleared after a failure, since the caller reads it only then. Concurrent calls on one
   * instance would overwrite each other's stage.
   */
  private stage: string | null = null;
  private ledgerStep: string | null = null;

  constructor(
    private readonly native: IOSLocalRecoveryNativePort,
    private readonly client: Pick<
      OfflineV2SqliteClient,
      'withIsolatedExistingLedgerTransaction'
    > = offlineV2SqliteClient,
    private readonly ownerNow: () => (SignIn & CompleteSessionOwner) | null = captureCompleteSession,
  ) {}

  get diagnosticLedgerStep(): string | null {
    return this.ledgerStep;
  }

  get diagnosticStage(): string | null {
    return this.stage;
  }

  async qualifyExistingLedger(): Promise<LocalRecoveryReceipt> {
    this.stage = 'owner_validation';
    this.ledgerStep = null;
    const owner = this.ownerNow();
    // Compares the sign-in captured above with the one of the moment, so signing out or starting
    // another session ends the attempt at the next check.
    const checkOwner = () => {
      if (!isSameSignIn(owner, this.ownerNow())) throw new Error('native_local_recovery_owner_changed');
    };
    // Fails at once, before taking a place in the queue.
    checkOwner();
    return serializeIOSLocalRecoveryQualification(async (checkEpoch) => {
      const checkCurrent = () => {
        checkEpoch();
        checkOwner();
      };
      // The wait for a turn may have been long, so the owner is checked once more before the
      // native side is asked for anything.
      checkCurrent();
      // The checks above have already refused a missing sign-in, which is what the non-null
      // assertion rests on.
      return this.agree(owner!, checkCurrent);
    });
  }

  /** The native side lets go of the ledger before the ledger says so. */
  async invalidateExistingLedger(reason: LocalRecoveryInvalidationReason): Promise<void> {
    this.stage = 'native_invalidation';
    await this.willChange(reason);
    this.stage = 'canonical_invalidation';
    await this.client.withIsolatedExistingLedgerTransaction({
      assertCurrent: () => undefined,
      work: (connection) => invalidateNativeLocalRecoveryTx(connection, reason),
      report: this.reportLedgerStep,
    });
  }

  async willChange(reason: LocalRecoveryInvalidationReason): Promise<void> {
    // Comes before the native call, so that running and waiting qualifications are dropped even if
    // that call fails.
    invalidateIOSLocalRecoveryQualifications();
    const answer = await this.native.willChange({ reason });
    // Anything but an explicit held: true counts as a failure, and invalidateExistingLedger then
    // leaves the ledger untouched.
    if (!isRecord(answer) || answer.held !== true) throw new Error('native_local_recovery_latch_unavailable');
  }

  private readonly reportLedgerStep = (step: string) => {
    this.ledgerStep = step;
  };

  private async agree(
    { companyId, workerId }: CompleteSessionOwner,
    checkCurrent: () => void,
  ): Promise<LocalRecoveryReceipt> {
    // Set as soon as a well-formed challenge is seen, even if the rest of the answer proves
    // malformed, so that the finally block can give it back.
    let challenge: string | null = null;
    try {
      this.stage = 'native_begin';
      const begun = await this.native.begin({ companyId, workerId });
      if (isRecord(begun) && typeof begun.challenge === 'string' && CHALLENGE.test(begun.challenge)) {
        challenge = begun.challenge;
      }

      this.stage = 'challenge_validation';
      const given = parseLocalRecoveryChallenge(begun);
      checkCurrent();
      // The native side echoes the owner it issued the challenge for; a challenge for someone else
      // must not be written into this ledger.
      if (given.companyId !== companyId || given.workerId !== workerId) {
        throw new Error('native_local_recovery_owner_changed');
      }

      this.stage = 'canonical_transaction';
      await this.client.withIsolatedExistingLedgerTransaction({
        assertCurrent: checkCurrent,
        async work(connection) {
          // The check is handed in as well, so that the publishing step can stop while it is under
          // way and not only after it.
          await publishNativeLocalRecoveryReadyTx(connection, given, async () => checkCurrent());
          checkCurrent();
        },
        report: this.reportLedgerStep,
      });
      checkCurrent();

      this.stage = 'native_complete';
      const receipt = await this.native.complete({ challenge: given.challenge });
      // A receipt that arrives after a logout or an invalidation is discarded, however well formed
      // it is.
      checkCurrent();
      this.stage = 'receipt_validation';
      if (!isReceipt(receipt)) throw new Error('native_local_recovery_receipt_invalid');
      return receipt;
    } finally {
      // Without effect on a challenge that was completed.
      if (challenge) await this.native.cancel({ challenge }).catch(() => undefined);
    }
  }
}
