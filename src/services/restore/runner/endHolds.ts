import type { RestoreHoldOutcome, RestoreHoldScope } from '#platform/attendanceCore';
import type { RestoreForegroundDependencies } from './request';

/**
 * Attendance can be recorded again. What the holds protected is settled, so this goes on whoever looks away. The ledger's
 * hold goes last: it is what tells the next start, and a worker of another company, that something is left to end.
 */
export async function endHolds(
  { native, local }: Pick<RestoreForegroundDependencies, 'native' | 'local'>,
  hold: RestoreHoldScope,
  outcome: RestoreHoldOutcome,
): Promise<void> {
  // One that has ended holds nobody, whatever it ended with.
  if ((await native.read(hold)).status === 'held') await native.release(hold, outcome);
  await local.release(hold);
}
