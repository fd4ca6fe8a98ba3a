import { useCallback, useEffect, useRef, useState } from 'react';

const PAUSE_MS = 700;

/** Reads again and again, and at once when asked to. Null until the first reading is there. */
export function useReading<Value>(read: () => Promise<Value>): { value: Value | null; error: string; again(): void } {
  const [value, setValue] = useState<Value | null>(null);
  const [error, setError] = useState('');
  const latest = useRef(read);
  latest.current = read;
  const wake = useRef(() => {});

  useEffect(() => {
    let isOver = false;
    const follow = async () => {
      while (!isOver) {
        try {
          setValue(await latest.current());
          setError('');
        } catch (problem) {
          setError(problem instanceof Error ? problem.message : String(problem));
        }
        await new Promise<void>((go) => {
          const pause = setTimeout(go, PAUSE_MS);
          wake.current = () => {
            clearTimeout(pause);
            go();
          };
        });
      }
    };
    void follow();
    return () => {
      isOver = true;
      wake.current();
    };
  }, []);
  return { value, error, again: useCallback(() => wake.current(), []) };
}
