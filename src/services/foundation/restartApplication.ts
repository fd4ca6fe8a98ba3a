import { updates } from '#platform/updates';
import { betweenTransactions } from '@/database/transactionTurns';
import { answerWithin, sleep } from '@/utils/timeLimit';

/** A database that hangs is a reason to restart. */
const LONGEST_WAIT_MS = 5_000;
/** The JavaScript runs on for a moment after the phone has agreed to end it. */
const LAST_MOMENTS_MS = 10_000;

/** Rejects when the phone cannot do it; then everything goes on. */
export async function restartApplication(): Promise<void> {
  let reloading: Promise<void> | undefined;
  const reload = () => {
    reloading ??= updates.reload();
    return reloading;
  };
  const turn = new Promise<void>((begun) => {
    const restart = async () => {
      begun();
      // The phone first finishes the download of an update, which no arrival may wait for.
      const isReloading = await answerWithin(
        reload().then(() => true),
        LONGEST_WAIT_MS,
      );
      if (isReloading) await sleep(LAST_MOMENTS_MS);
    };
    void betweenTransactions(restart).catch(() => undefined);
  });
  await answerWithin(turn, LONGEST_WAIT_MS);
  await reload();
}
