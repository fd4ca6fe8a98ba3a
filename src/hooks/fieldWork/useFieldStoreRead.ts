import { useCallback, useEffect, useRef, useState } from 'react';
import { appState } from '#platform/appState';
import { handleMobileAgentRelease1Wake, subscribeMobileAgentTaskTransitions } from '@/services/mobileAgent/bridge';
import { timers } from '@/utils/time';
import { useLatest } from '../useLatest';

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

export interface FieldStoreRead<Value> {
  /** Undefined until the first read under this key has ended, and after one that failed. */
  value: Value | undefined;
  failed: boolean;
  /** Never rejects. */
  refresh(): Promise<void>;
}

/**
 * Follows something of the mobile agent's store: reads it now and after each change. The key names whose it is and
 * what; nothing is read under null, and what was read under another key is gone in the very drawing in which the key
 * changes. Only the read that began last is shown.
 */
export function useFieldStoreRead<Value>(key: string | null, read: () => Promise<Value>): FieldStoreRead<Value> {
  const [held, setHeld] = useState<{ key: string; value?: Value; failed: boolean } | null>(null);
  const latestRead = useLatest(read);
  const reading = useRef<{ key: string | null; turn: number }>({ key: null, turn: 0 }).current;

  const refresh = useCallback(async () => {
    const { key: readFor } = reading;
    if (readFor === null) return;
    const turn = ++reading.turn;
    const outcome = await latestRead.current().then(
      (value) => ({ value, failed: false }),
      () => ({ failed: true }),
    );
    if (turn === reading.turn) setHeld({ key: readFor, ...outcome });
  }, [reading, latestRead]);

  useEffect(() => {
    if (key === null) return;
    reading.key = key;
    const stop = onFieldStoreChange(refresh);
    void refresh();
    return () => {
      stop();
      reading.key = null;
      reading.turn += 1;
    };
  }, [key, reading, refresh]);

  const current = held?.key === key ? held : null;
  return { value: current?.value, failed: current?.failed ?? false, refresh };
}

/** Exchanges what waits with the server, and reads again however that ended. */
export const wakeThen = (refresh: () => Promise<void>) => handleMobileAgentRelease1Wake().then(refresh, refresh);
