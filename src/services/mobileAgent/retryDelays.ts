/** Doubles with every attempt, the first of which counts as 1. */
const doubling = (firstMs: number, longestMs: number) => (attemptCount: number) =>
  Math.min(firstMs * 2 ** Math.max(0, attemptCount - 1), longestMs);

export const commandRetryDelayMs = doubling(15_000, 900_000);
export const receiptRetryDelayMs = doubling(30_000, 1_800_000);
export const mediaRetryDelayMs = doubling(30_000, 21_600_000);
