import { appState } from '#platform/appState';
import {
  handleMobileAgentRelease1Wake,
  retryMobileAgentRelease1FieldAction,
  subscribeMobileAgentTaskTransitions,
} from '@/services/mobileAgent/bridge';
import { timers } from '@/utils/time';
import { useRead } from '../useRead';

const FOLD_MS = 60;

/** After the store has committed field work, and on the return to the foreground; a burst counts once. Answers its stop. */
export function onFieldStoreChange(listener: () => unknown): () => void {
  let fold: ReturnType<typeof timers.setTimeout> | undefined;
  const onChange = () => {
    fold ??= timers.setTimeout(() => {
      fold = undefined;
      listener();
    }, FOLD_MS);
  };
  const stops = [
    subscribeMobileAgentTaskTransitions(onChange),
    appState.subscribe((state) => state === 'active' && onChange()),
  ];
  return () => {
    for (const stop of stops) stop();
    timers.clearTimeout(fold);
  };
}

/** Reads something of the mobile agent's store, and again after each change. */
export const useFieldStoreRead = <Value>(key: string | null, read: () => Promise<Value>, isPaused = false) =>
  useRead(key, read, { follow: onFieldStoreChange, isPaused });

/** Exchanges what waits with the server, and reads again however that ended. */
export const wakeThen = (refresh: () => Promise<unknown>) => handleMobileAgentRelease1Wake().then(refresh, refresh);

/** Has an entry sent again, and reads again however that ended: its row shows its real state. */
export const retryThen = (refresh: () => Promise<unknown>) => (operationId: string) =>
  retryMobileAgentRelease1FieldAction(operationId).then(refresh, refresh);
