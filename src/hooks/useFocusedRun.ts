import { useEffect } from 'react';
import { useIsScreenFocused } from './useIsScreenFocused';
import { useLatest } from './useLatest';
import { useWorkerPrivateSessionCurrent } from './useWorkerSession';

/**
 * Runs when the screen comes to the front, and there again for each new `reason`. `isCurrent` holds until the next run,
 * or until the screen or its worker leaves.
 */
export function useFocusedRun(reason: string, run: (isCurrent: () => boolean) => Promise<void>): void {
  const isFocused = useIsScreenFocused();
  const isOwnerCurrent = useWorkerPrivateSessionCurrent();
  const latest = useLatest(run);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new reason is what starts a new run
  useEffect(() => {
    if (!isFocused) return;
    let isOver = false;
    void latest.current(() => !isOver && isOwnerCurrent());
    return () => {
      isOver = true;
    };
  }, [isFocused, isOwnerCurrent, latest, reason]);
}
