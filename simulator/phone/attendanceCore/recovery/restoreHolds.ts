/*
 * Stores at most one restore hold in the journal and moves it from held to released. Acquiring
 * needs a phone without attendance, and releasing needs the scope that acquired. A released hold
 * stays readable with its outcome until the next acquire overwrites it.
 */
import type {
  NativeRestoreHold,
  RestoreHoldOutcome,
  RestoreHoldScope,
} from '@/platform/attendanceCore/attendanceCore.types';
import type { Cell, Journal } from '../journal';
import type { TrustedTime } from '../trustedTime';

const SCOPE_FIELDS = ['companyId', 'workerId', 'installKeyId', 'restoreId', 'candidateHash'] as const;

function isSameScope(a: RestoreHoldScope, b: RestoreHoldScope): boolean {
  return SCOPE_FIELDS.every((field) => a[field] === b[field]);
}

/** Freezes attendance while a restore replaces the records that it would add to. */
export class RestoreHolds {
  private readonly kept: Cell<NativeRestoreHold | null>;

  constructor(
    journal: Journal,
    private readonly time: TrustedTime,
    private readonly hasAttendance: () => boolean,
  ) {
    this.kept = journal.cell<NativeRestoreHold | null>('restoreHold', null);
  }

  isHeld(): boolean {
    return this.kept.get()?.status === 'held';
  }

  /**
   * A hold of another scope reads as none, just like an empty cell, although acquire would refuse
   * while it is held.
   */
  get(scope: RestoreHoldScope): NativeRestoreHold | { status: 'none' } {
    const hold = this.kept.get();
    return hold && isSameScope(hold, scope) ? hold : { status: 'none' };
  }

  acquire(scope: RestoreHoldScope): NativeRestoreHold {
    const hold = this.kept.get();
    // Comes before the attendance check, so repeating a successful acquire returns the stored hold
    // with its first acquiredAt, even if attendance has appeared since.
    if (hold?.status === 'held') {
      if (isSameScope(hold, scope)) return hold;
      throw new Error('recovery_restore_hold_busy');
    }
    if (this.hasAttendance()) throw new Error('restore_hold_local_data');
    const { companyId, workerId, installKeyId, restoreId, candidateHash } = scope;
    const acquired: NativeRestoreHold = {
      version: 1,
      status: 'held',
      companyId,
      workerId,
      installKeyId,
      restoreId,
      candidateHash,
      acquiredAt: this.time.moment().at,
    };
    this.kept.set(acquired);
    return acquired;
  }

  release(scope: RestoreHoldScope, outcome: RestoreHoldOutcome): NativeRestoreHold {
    const hold = this.kept.get();
    if (!hold || !isSameScope(hold, scope)) throw new Error('recovery_restore_hold_missing');
    // A repeated release keeps the first releasedAt and outcome, even when it is called with a
    // different outcome.
    if (hold.status === 'released') return hold;
    const released: NativeRestoreHold = { ...hold, status: 'released', releasedAt: this.time.moment().at, outcome };
    this.kept.set(released);
    return released;
  }
}
