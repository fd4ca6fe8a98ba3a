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

/**
 * A process may die when the ledger is filled and still held, or before the move was asked for, and a phone can lose the
 * ledger or the key with which it asked. Whoever has the phone then can record at its next start, also without a
 * connection.
 */
export async function releaseEnded(dependencies: RestoreForegroundDependencies): Promise<void> {
  const hold = await dependencies.local.read();
  await dependencies.native.releaseForgotten(hold);
  if (!hold) return;
  if (await dependencies.activated(hold)) return endHolds(dependencies, hold, 'activated');
  if (!(await dependencies.canGoOn(hold))) await endHolds(dependencies, hold, 'cancelled');
}
