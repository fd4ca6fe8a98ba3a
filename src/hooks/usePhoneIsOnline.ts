import { useSyncExternalStore } from 'react';
import { network } from '#platform/network';
import { saysOffline } from '@/services/foundation/phoneOnline';

/** Outlives the screens: the next one need not begin as if there were a network. */
let isOnline = true;
const listeners = new Set<() => void>();
let stop: (() => void) | null = null;

/** Each list that a page reads asks, and the phone is asked once. */
function subscribe(listener: () => void): () => void {
  listeners.add(listener);
  stop ??= network.subscribe((state) => {
    isOnline = !saysOffline(state);
    for (const tell of [...listeners]) tell();
  });
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    stop?.();
    stop = null;
  };
}

const read = () => isOnline;

/** False only while the phone says that it is offline. */
export const usePhoneIsOnline = (): boolean => useSyncExternalStore(subscribe, read, read);
