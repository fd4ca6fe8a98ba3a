import { fieldSubjectSyncState } from '@/services/fieldWork/fieldSubjects';
import { readStateOf } from '@/services/foundation/readState';
import {
  handleMobileAgentRelease1Wake,
  hasMobileAgentRelease1FieldSubjectsLeft as hasMoreAtOffice,
} from '@/services/mobileAgent/bridge';
import { useIsScreenFocused } from '../useIsScreenFocused';
import { useOneAtATime } from '../useOneAtATime';
import { usePhoneIsOnline } from '../usePhoneIsOnline';
import { onForeground, useRead } from '../useRead';
import { useWorkerSession } from '../useWorkerSession';
import { useFieldStoreRead } from './useFieldStoreRead';

/** Reads the phone's copy of what the office has handed the worker, and exchanges it while there is a network. */
export function useFieldCopy<Value>(read: () => Promise<Value>) {
  const { key } = useWorkerSession();
  const isFocused = useIsScreenFocused();
  const isOnline = usePhoneIsOnline();
  // In this order: what arrives in between makes the copy larger than it says, and never smaller.
  const readCopy = async () => ({ isPartial: await hasMoreAtOffice(), value: await read() });
  const { answer: held, error, refresh: refreshCopy } = useFieldStoreRead(key, readCopy, !isFocused);
  const copy = { answer: held?.value, error, state: readStateOf({ answer: held?.value, error }) };
  const exchange = useRead(
    key,
    async () => {
      const sync = fieldSubjectSyncState(await handleMobileAgentRelease1Wake());
      await refreshCopy();
      if (sync === 'error') throw new Error('not_exchanged');
      return sync;
    },
    { isPaused: !isFocused || !isOnline, follow: onForeground },
  );
  const { isBusy: isRefreshing, run } = useOneAtATime();

  const isBusy = isRefreshing || (isOnline && exchange.state === 'loading');
  const hasFailed = isOnline && exchange.error !== undefined;
  const told = (!hasFailed && exchange.answer) || 'unknown';
  // The rest arrives by itself: whether any is left since that answer, the store knows.
  const isPartial = held?.isPartial === true;
  const sync = isPartial && told !== 'disabled' ? 'partial' : told === 'partial' ? 'complete' : told;
  // An empty copy is called empty only when the server has confirmed all of it.
  const answer = copy.state === 'ready' || sync === 'complete' ? copy.answer : undefined;
  return {
    copy,
    isOnline,
    /** How much of it the server has confirmed. */
    sync,
    /** The server is about to say so. */
    isBeingConfirmed: isBusy && sync === 'unknown',
    /** The server was asked, and has not said whether it is up to date. */
    isUnconfirmed: isOnline && !isBusy && told === 'unknown',
    /** No number is told of it, and no "nothing". */
    isPartial,
    hasFailed,
    state: readStateOf({ answer, error: copy.error ?? (hasFailed ? exchange.error : undefined) }, isBusy),
    isBusy,
    isRefreshing,
    refresh: () => void run(() => Promise.all([refreshCopy(), exchange.refresh()])),
  };
}
