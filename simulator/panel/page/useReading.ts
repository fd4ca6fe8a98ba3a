/*
 * Polls a source for as long as a component is mounted: it reads, shows the value or the error,
 * pauses, and reads again. Reads of one component never overlap, since the pause starts after the
 * answer. The pauses are shared across the page, so readAgain can cut them all short.
 */
import { useEffect, useRef, useState } from 'react';

const PAUSE_MS = 700;

/**
 * The wake functions of the readings that are pausing now; one that is busy reading is not in
 * here.
 */
const pausing = new Set<() => void>();

/** Ends the pause of every reading on the page. */
export function readAgain(): void {
  // Goes through a copy, because each wake removes itself from the set.
  for (const wake of [...pausing]) wake();
}

/** Reads again and again. Null until the first reading is there. */
export function useReading<Value>(read: () => Promise<Value>): { value: Value | null; error: string } {
  const [value, setValue] = useState<Value | null>(null);
  const [error, setError] = useState('');
  const latest = useRef(read);
  // The loop starts once, so it takes the newest function from here; otherwise it would keep
  // calling that of the first render, with its old worker, for example.
  latest.current = read;

  useEffect(() => {
    let isOver = false;
    const follow = async () => {
      while (!isOver) {
        try {
          setValue(await latest.current());
          setError('');
        } catch (problem) {
          // The last good value stays beside the error until a read succeeds.
          setError(problem instanceof Error ? problem.message : String(problem));
        }
        await new Promise<void>((go) => {
          const wake = () => {
            clearTimeout(pause);
            pausing.delete(wake);
            go();
          };
          const pause = setTimeout(wake, PAUSE_MS);
          pausing.add(wake);
        });
      }
    };
    void follow();
    return () => {
      // The loop sees this after its current read and pause, and then ends.
      isOver = true;
    };
  }, []);
  return { value, error };
}
