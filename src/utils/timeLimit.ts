import { timers } from './time';

export function sleep(delayMs: number): Promise<void> {
  return new Promise((passed) => {
    timers.setTimeout(passed, delayMs);
  });
}

/** Rejects with the failure when the work takes longer. The work itself goes on. */
export async function withTimeLimit<T>(work: Promise<T>, limitMs: number, failure: string | (() => Error)): Promise<T> {
  let timer: ReturnType<typeof timers.setTimeout> | undefined;
  const limit = new Promise<never>((_, fail) => {
    timer = timers.setTimeout(() => fail(typeof failure === 'string' ? new Error(failure) : failure()), limitMs);
  });
  try {
    return await Promise.race([work, limit]);
  } finally {
    timers.clearTimeout(timer);
  }
}

/** The work's answer, or undefined when it takes longer. The work itself goes on; a late failure troubles nobody. */
export async function answerWithin<T>(work: Promise<T>, limitMs: number): Promise<T | undefined> {
  let timer: ReturnType<typeof timers.setTimeout> | undefined;
  const limit = new Promise<undefined>((passed) => {
    timer = timers.setTimeout(() => passed(undefined), limitMs);
  });
  try {
    return await Promise.race([work, limit]);
  } finally {
    timers.clearTimeout(timer);
  }
}
