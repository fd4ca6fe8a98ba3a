/*
 * Carries a reason through a thrown error: one side writes it into the message behind a fixed
 * prefix, the other searches the message for it, so text added around it does no harm.
 */
import { errorText } from '@/utils/errorText';
import { demand } from '../formats';
import { type CoverageReason, FINDINGS } from './progress';

const PREFIX = 'recovery_local_coverage:';

/** Ends the step with this reason where the condition does not hold. */
export function confirm(condition: unknown, reason: CoverageReason): asserts condition {
  demand(condition, PREFIX + reason);
}

export function reasonOf(failure: unknown): CoverageReason {
  const message = errorText(failure);
  const finding = FINDINGS.find((reason) => message.includes(PREFIX + reason));
  // The text `recovery_coverage_owner_changed` does not contain the one sought here, so it falls
  // to 'verification_unavailable', like other unknown failures.
  return finding ?? (message.includes('recovery_coverage_changed') ? 'copy_changed' : 'verification_unavailable');
}
