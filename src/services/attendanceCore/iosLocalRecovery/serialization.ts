import { createChain } from '@/utils/async';

const inTurn = createChain();
let epoch = {};

/**
 * One qualification at a time. The work is given a check that throws once the ledger was invalidated, also when that
 * happened while the work still waited.
 */
export function serializeIOSLocalRecoveryQualification<T>(work: (check: () => void) => Promise<T>): Promise<T> {
  const begun = epoch;
  const check = () => {
    if (epoch !== begun) throw new Error('native_local_recovery_qualification_invalidated');
  };
  return inTurn(() => {
    check();
    return work(check);
  });
}

export function invalidateIOSLocalRecoveryQualifications(): void {
  epoch = {};
}
