/*
 * Reads the stopped entries of the present session, and follows the two stores from which they can
 * change.
 */
import { listStoppedEntries } from '@/services/refusals';
import { pendingSubmissionsService } from '@/services/submissions';
import { useRead } from '../useRead';
import { useWorkerSession } from '../useWorkerSession';
import { onFieldStoreChange } from './useFieldStoreRead';

/**
 * One listener hangs on both sources, so the returned function has to end both subscriptions.
 */
function onChange(listener: () => unknown): () => void {
  const stops = [onFieldStoreChange(listener), pendingSubmissionsService.subscribe(listener)];
  return () => {
    for (const stop of stops) stop();
  };
}

/** All that the worker has handed in and the office lacks. */
export const useStoppedEntries = (isPaused = false) =>
  useRead(useWorkerSession().key, listStoppedEntries, { follow: onChange, isPaused });
