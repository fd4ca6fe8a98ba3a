/*
 * Gives the session held on the service object to those who ask or listen, and hands out turns on
 * the service's operation lock. Loading and saving do nothing here, so the activeSession in memory
 * is what reads and notifications go by.
 */
import type { TimeTrackingService } from './index';
import type { ActiveSession, SessionListener } from './types';

export async function loadActiveSession(_service: TimeTrackingService): Promise<void> {}
export async function refreshActiveSessionFromStorage(service: TimeTrackingService): Promise<ActiveSession | null> {
  return service.activeSession;
}
export async function saveActiveSession(_service: TimeTrackingService): Promise<void> {}

/** The listener hears of the held session at once, and then of every change. */
export function subscribe(service: TimeTrackingService, listener: SessionListener): () => void {
  service.listeners.add(listener);
  listener(service.activeSession);
  return () => {
    service.listeners.delete(listener);
  };
}

export function notifyListeners(service: TimeTrackingService): void {
  // The copy fixes who is called in this round, even where a listener unsubscribes itself or adds
  // another.
  for (const listener of [...service.listeners]) {
    try {
      listener(service.activeSession);
    } catch (error) {
      console.error('[TimeTrackingService] Session listener failed:', error);
    }
  }
}

/** Answers the function that gives the lock back. */
export function acquireOperationMutex(service: TimeTrackingService): Promise<() => void> {
  return new Promise((acquired) => {
    // The chained task lasts until release is called, so a holder should release in a finally
    // block.
    void service.operationLockChain(() => new Promise<void>((release) => acquired(release)));
  });
}
