/*
 * Listens to the back key only while the screen is in front and the caller wants it, and calls the
 * newest handler without subscribing again.
 */
import { useEffect } from 'react';
import { backKey } from '#platform/backKey';
import { useIsScreenFocused } from './useIsScreenFocused';
import { useLatest } from './useLatest';

export function useBackKeyWhile(isWanted: boolean, onBack: () => void): void {
  const isTaken = useIsScreenFocused() && isWanted;
  const latest = useLatest(onBack);
  useEffect(() => {
    if (!isTaken) return;
    return backKey.subscribe(() => {
      latest.current();
      return true;
    });
  }, [isTaken, latest]);
}
