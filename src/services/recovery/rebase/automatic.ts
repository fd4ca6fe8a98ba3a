/*
 * Carries one project's rebase forward within a limit of time and steps, starting a draft where
 * there is none or the last was abandoned. The job is stored, so a later call goes on from the
 * phase that this one reached. The phase each step reports decides whether to continue, stop or
 * leave the turn to another project.
 */
import { phoneTime } from '@/utils/time';
import { type Rebase, readJob } from './job';
import { startAttendanceRecoveryRebase } from './start';
import { runAttendanceRecoveryRebaseStep } from './step';

export const REBASE_TIME_MS = 5000;
const MOST_STEPS = 10;

/** True when this project has had the cycle's turn to rebase; false when the next one may have it. */
export async function runAutomaticAttendanceRecoveryRebase(
  rebase: Rebase & { databaseEpoch: string; randomId(): string; deadline?: number },
): Promise<boolean> {
  const { native, isCurrent, deadline = phoneTime.monotonic() + REBASE_TIME_MS } = rebase;
  const mayGoOn = () => isCurrent() && phoneTime.monotonic() < deadline;
  if (!native.beginVerified || !mayGoOn()) return false;

  let phase: string | undefined = (await readJob(rebase))?.phase;
  if (phase === 'active') return false;
  if (phase === undefined || phase === 'abandoned') {
    const id = rebase.randomId();
    // One new id names both the draft and its epoch.
    ({ phase } = await startAttendanceRecoveryRebase({ ...rebase, draftId: id, epoch: id, automatic: true }));
    if (phase !== 'capturing') return false;
  }
  for (let steps = 0; steps < MOST_STEPS && mayGoOn(); steps += 1) {
    const before: string = phase;
    ({ phase } = await runAttendanceRecoveryRebaseStep({ ...rebase, verifiedEpoch: rebase.databaseEpoch }));
    if (phase === 'waiting' || phase === 'owner_changed') return false;
    // A step that finds the job frozen and leaves it so has gained nothing, and repeating it would
    // only use up the time. A job that has just become frozen goes on.
    if (phase === 'active' || phase === 'abandoned' || (phase === 'frozen' && before === 'frozen')) break;
  }
  return true;
}
