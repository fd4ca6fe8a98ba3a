import { useSyncExternalStore } from 'react';
import { convex } from '@/services/foundation/convex';

const subscribe = (listener: () => void) => convex.onConnectionChange(listener);
const isConnected = () => convex.isConnected();

/** Whether a call made now would leave the phone now. */
export function useBackendConnected(): boolean {
  return useSyncExternalStore(subscribe, isConnected, isConnected);
}
