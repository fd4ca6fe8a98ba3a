import { useSyncExternalStore } from 'react';
import { convex } from '@/services/foundation/convex';
import type { ReadState } from '@/services/foundation/readState';

const subscribe = (listener: () => void) => convex.onConnectionChange(listener);
const isConnected = () => convex.isConnected();

/**
 * Whether a call made now would leave the phone now. A page that still waits for its first answer has not lost the
 * connection: it may only be opening.
 */
export function useBackendConnected(page?: ReadState): boolean {
  return useSyncExternalStore(subscribe, isConnected, isConnected) || page === 'loading';
}
