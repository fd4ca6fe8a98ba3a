/** It ends what hangs: on a busy machine everything takes ten times as long. */
export const PATIENCE_MS = 180_000;
const LOOK_AGAIN_MS = 20;

/** Waits until the check no longer throws, and fails with its last complaint. */
export async function until(check: () => unknown, patienceMs = PATIENCE_MS): Promise<void> {
  const end = performance.now() + patienceMs;
  for (;;) {
    try {
      return void (await check());
    } catch (complaint) {
      if (performance.now() > end) throw complaint;
      await new Promise((look) => setTimeout(look, LOOK_AGAIN_MS));
    }
  }
}

/** Waits for work that waits for a time limit of its own, at a second of the phone's time for each look. */
export async function afterItsTimeLimits<T>(work: Promise<T>): Promise<T> {
  jest.useFakeTimers({ doNotFake: ['nextTick', 'setImmediate', 'queueMicrotask', 'performance'] });
  const end = performance.now() + PATIENCE_MS;
  let isOver = false;
  const note = () => {
    isOver = true;
  };
  work.then(note, note);
  while (!isOver && performance.now() < end) await jest.advanceTimersByTimeAsync(1000);
  jest.useRealTimers();
  return work;
}
