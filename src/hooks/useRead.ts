import { useCallback, useEffect, useRef, useState } from 'react';
import { appState } from '#platform/appState';
import { type Reading, type ReadState, readStateOf } from '@/services/foundation/readState';
import { useLatest } from './useLatest';

export interface Read<Answer> extends Reading<Answer> {
  state: ReadState;
  /** The latest read has, and none has begun since: an answer that is shown all the same may be old. */
  hasFailed: boolean;
  /** Never rejects. Answers what was read, or nothing where that failed. */
  refresh(): Promise<Answer | undefined>;
  /** For what the worker has changed of it himself: it shows at once, also where it cannot be read again. */
  amend(change: (answer: Answer) => Answer): void;
}

interface ReadOptions {
  /** Each other value reads again. */
  again?: unknown;
  /** Tells of changes, after which it is read again. Answers its stop; the same function at each drawing. */
  follow?(refresh: () => unknown): () => void;
  /** What was read stays, and nothing is read. */
  isPaused?: boolean;
}

/** To be followed by what may have changed while the phone was in the pocket. */
export const onForeground = (refresh: () => unknown) => appState.subscribe((state) => state === 'active' && refresh());

const UNREAD = { answer: undefined, error: undefined, hasFailed: false };

type Held<Answer> = Reading<Answer> & Pick<Read<Answer>, 'hasFailed'>;

/**
 * Reads something once, of the phone's stores or of the server. The key names whose it is and what; nothing is read
 * under null. What was read under another key is gone in the very drawing in which the key changes; under its own it
 * stays until there is a new answer. Only the read that began last is shown.
 */
export function useRead<Answer>(
  key: string | null,
  read: () => Promise<Answer>,
  { again, follow, isPaused = false }: ReadOptions = {},
): Read<Answer> {
  const [held, setHeld] = useState<Held<Answer> & { key: string | null }>({ key: null, ...UNREAD });
  const latestRead = useLatest(read);
  const reading = useRef<{ key: string | null; turn: number }>({ key: null, turn: 0 }).current;

  const refresh = useCallback(async () => {
    const { key: readFor } = reading;
    if (readFor === null) return undefined;
    const turn = ++reading.turn;
    // Whoever asks again is to hear the answer, not this failure.
    setHeld((last) =>
      last.hasFailed ? { ...(last.answer === undefined ? UNREAD : last), hasFailed: false, key: last.key } : last,
    );
    const outcome: Partial<Held<Answer>> = await latestRead.current().then(
      (answer) => ({ answer, error: undefined, hasFailed: false }),
      (error: unknown) => ({ error: error ?? new Error('unreadable'), hasFailed: true }),
    );
    if (turn === reading.turn) {
      setHeld((last) => ({ ...UNREAD, ...(last.key === readFor && last), ...outcome, key: readFor }));
    }
    return outcome.answer;
  }, [reading, latestRead]);

  const amend = useCallback(
    (change: (answer: Answer) => Answer) =>
      setHeld((last) =>
        last.key === key && last.answer !== undefined ? { ...last, answer: change(last.answer) } : last,
      ),
    [key],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: that is what it is read again for
  useEffect(() => {
    if (key === null || isPaused) return;
    reading.key = key;
    const stop = follow?.(refresh);
    void refresh();
    return () => {
      stop?.();
      reading.key = null;
      reading.turn += 1;
    };
  }, [key, isPaused, again, follow, reading, refresh]);

  const { answer, error, hasFailed } = key !== null && held.key === key ? held : UNREAD;
  return { answer, error, state: readStateOf({ answer, error }), hasFailed, refresh, amend };
}
