/** Counts on from a start, and never backwards, also when a test holds or frees the engine's clock meanwhile. */
export function countFrom(startMs: number): () => number {
  let elapsed = startMs;
  let seen = performance.now();
  return () => {
    const now = performance.now();
    elapsed += Math.max(0, now - seen);
    seen = now;
    return elapsed;
  };
}
