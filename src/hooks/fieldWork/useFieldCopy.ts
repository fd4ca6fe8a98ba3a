import { fieldSubjectSyncState } from '@/services/fieldWork/fieldSubjects';
import { readStateOf } from '@/services/foundation/readState';
import { handleMobileAgentRelease1Wake } from '@/services/mobileAgent/bridge';
import { useIsScreenFocused } from '../useIsScreenFocused';
import { usePhoneIsOnline } from '../usePhoneIsOnline';
import { onForeground, useRead } from '../useRead';
import { useWorkerSession } from '../useWorkerSession';
import { useFieldStoreRead } from './useFieldStoreRead';
import { useOneAtATime } from './useOneAtATime';

/** Reads the phone's copy of what the office has handed the worker, and exchanges it while there is a network. */
export function useFieldCopy<Value>(read: () => Promise<Value>) {
  const { key } = useWorkerSession();
  const isFocused = useIsScreenFocused();
  const isOnline = usePhoneIsOnline();
  const copy = useFieldStoreRead(key, read, !isFocused);
  const exchange = useRead(
    key,
    async () => {
      const sync = fieldSubjectSyncState(await handleMobileAgentRelease1Wake());
      await copy.refresh();
      if (sync === 'error') throw new Error('not_exchanged');
      return sync;
    },
    { isPaused: !isFocused || !isOnline, follow: onForeground },
  );
  const { isBusy: isRefreshing, run } = useOneAtATime();

  const isBusy = isRefreshing || (isOnline && exchange.state === 'loading');
  const hasFailed = isOnline && exchange.error !== undefined;
  const sync = (!hasFailed && exchange.answer) || 'unknown';
  // An empty copy is called empty only when the server has confirmed all of it.
  const answer = copy.state === 'ready' || sync === 'complete' ? copy.answer : undefined;
  return {
    copy,
    isOnline,
    /** How much of it the server has confirmed. */
    sync,
    hasFailed,
    state: readStateOf({ answer, error: copy.error ?? (hasFailed ? exchange.error : undefined) }, isBusy),
    isBusy,
    isRefreshing,
    refresh: () => void run(() => Promise.all([copy.refresh(), exchange.refresh()])),
  };
}
