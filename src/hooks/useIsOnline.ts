import { useEffect, useState } from 'react';
import { type NetworkState, network } from '#platform/network';

/** Only a phone that knows that the internet answers. */
export function isInternetReached({ isConnected, isInternetReachable }: NetworkState): boolean {
  return isConnected === true && isInternetReachable === true;
}

/** True until the phone has said something else. */
export function useIsOnline(enabled = true): boolean {
  const [isOnline, setOnline] = useState(true);
  useEffect(() => (enabled ? network.subscribe((state) => setOnline(isInternetReached(state))) : undefined), [enabled]);
  return isOnline;
}
