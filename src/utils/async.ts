/** Runs tasks one after the other, in the order in which they were handed over, whatever the earlier ones did. */
export function createChain(): <T>(task: () => Promise<T> | T) => Promise<T> {
  let tail: Promise<unknown> = Promise.resolve();
  return (task) => {
    const turn = tail.then(task);
    tail = turn.catch(() => undefined);
    return turn;
  };
}

/** One chain a key; a key without waiting tasks keeps nothing in memory. */
export function createKeyedChain(): <T>(key: string, task: () => Promise<T> | T) => Promise<T> {
  const tails = new Map<string, Promise<unknown>>();
  return (key, task) => {
    const turn = (tails.get(key) ?? Promise.resolve()).then(task);
    const settled = turn
      .catch(() => undefined)
      .then(() => {
        if (tails.get(key) === settled) tails.delete(key);
      });
    tails.set(key, settled);
    return turn;
  };
}

/** Callers that come while a run is under way share its answer. */
export function singleFlight<T>(run: () => Promise<T>): () => Promise<T> {
  let current: Promise<T> | null = null;
  return () => {
    if (!current) {
      const started = run().finally(() => {
        if (current === started) current = null;
      });
      current = started;
    }
    return current;
  };
}

/**
 * One run at a time. However many callers come during a run, one more follows it and serves them all; each caller's
 * promise holds until then.
 */
export function runOnceMoreWhenAsked(run: () => Promise<void>): () => Promise<void> {
  let requests = 0;
  let current: Promise<void> | null = null;
  const serve = async () => {
    let served: number;
    do {
      served = requests;
      await run().catch(() => undefined);
    } while (served !== requests);
    current = null;
  };
  return () => {
    requests += 1;
    current ??= serve();
    return current;
  };
}
