import type { MobileSessionBootstrap } from '@/services/workerSession/mobileSessionBootstrap';
import { useAuthStore } from '@/store/authStore';
import type { OfflineSyncService } from '../offlineSyncService';

/** For whom one pull asks, and what the backend has answered so far. */
export interface PullScope {
  engine: OfflineSyncService;
  /** Null for a worker who is still signed in as in the first versions. */
  sessionToken: string | null;
  storedCompanyId: string | null;
  bootstrap: MobileSessionBootstrap | null;
  /** False once somebody else has signed in: nothing that was asked for the one may be kept for the other. */
  isCurrent(): boolean;
}

/** Answers a test that holds as long as the same worker is signed in. */
export function watchOwner(engine: OfflineSyncService): () => boolean {
  const read = () => [
    engine.getAuthenticatedCompanyId(),
    engine.getAuthenticatedWorkerId(),
    engine.getAuthenticatedSessionGeneration(),
  ];
  const owner = read();
  return () => read().every((part, place) => part === owner[place]);
}

/** Answers a test that also fails when the session goes on under another token. */
export function watchSession(engine: OfflineSyncService, sessionToken: string): () => boolean {
  const isSameOwner = watchOwner(engine);
  return () => useAuthStore.getState().sessionToken === sessionToken && isSameOwner();
}
