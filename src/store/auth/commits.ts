import { createChain } from '@/utils/async';

/**
 * Everything that stores credentials or says who is signed in takes its turn here, so that two workers' sessions never
 * mix. A turn never waits for another turn.
 */
export class SessionCommits {
  readonly inTurn = createChain();
  private epoch = 0;
  private endingEpoch: number | null = null;

  /** Answers a question: is the session of this moment still the one that is held, and not about to end? */
  watch(): () => boolean {
    const epoch = this.epoch;
    return () => epoch === this.epoch && epoch !== this.endingEpoch;
  }

  /** From now on, answers to what the earlier session had asked are void. */
  begin(): void {
    this.epoch += 1;
  }

  /**
   * The session still stands while its services are stopped, but nothing may renew it.
   * Answers a question: has no other session begun since?
   */
  beginEnding(): () => boolean {
    this.epoch += 1;
    const epoch = this.epoch;
    this.endingEpoch = epoch;
    return () => epoch === this.epoch;
  }
}
