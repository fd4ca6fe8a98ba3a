/*
 * Follows the phone's network state while enabled. Once disabled it stops listening and keeps the
 * last value it had.
 */
import { useEffect, useState } from 'react';
import { network } from '#platform/network';
import { isInternetReached } from '@/services/foundation/phoneOnline';

/** True until the phone has said something else. */
export function useIsOnline(enabled = true): boolean {
  const [isOnline, setOnline] = useState(true);
  useEffect(() => (enabled ? network.subscribe((state) => setOnline(isInternetReached(state))) : undefined), [enabled]);
  return isOnline;
}
