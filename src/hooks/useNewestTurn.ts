import { useCallback, useEffect, useRef } from 'react';

/** Begins a turn, and answers whether it is still the newest: the next one ends it, and so does leaving the screen. */
export function useNewestTurn(): () => () => boolean {
  const newest = useRef<object | null>(null);
  useEffect(
    () => () => {
      newest.current = null;
    },
    [],
  );
  return useCallback(() => {
    const turn = {};
    newest.current = turn;
    return () => newest.current === turn;
  }, []);
}
