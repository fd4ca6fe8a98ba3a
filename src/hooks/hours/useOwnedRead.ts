import { useEffect, useState } from 'react';
import { useLatest } from '../useLatest';

/**
 * Reads once for each key, which names whose data it is. Null until then: what was read under another key is gone in
 * the very drawing in which the key changes. `read` must not reject.
 */
export function useOwnedRead<Value>(key: string | null, read: () => Promise<Value>): Value | null {
  const [latest, setLatest] = useState<{ key: string; value: Value } | null>(null);
  const latestRead = useLatest(read);
  useEffect(() => {
    if (key === null) return;
    let isWanted = true;
    void latestRead.current().then((value) => isWanted && setLatest({ key, value }));
    return () => {
      isWanted = false;
    };
  }, [key, latestRead]);
  return latest?.key === key ? latest.value : null;
}
