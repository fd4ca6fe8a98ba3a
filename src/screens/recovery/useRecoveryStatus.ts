/*
 * Reads the recovery status on mount, when the service reports a change and when the app returns
 * to the foreground, and keeps the newest answer. Reads may overlap, so an answer that has been
 * overtaken is dropped.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { appState } from '#platform/appState';
import { useNewestTurn } from '@/hooks/useNewestTurn';
import { attendanceRecoveryService, deriveRecoveryStatus, type RecoveryStatusResult } from '@/services/recovery';

/** How far the copy of this phone is verified. It is read when something may have changed, never by a timer. */
export function useRecoveryStatus() {
  const [result, setResult] = useState<RecoveryStatusResult | null>(null);
  const [isReading, setReading] = useState(true);
  const beginRead = useNewestTurn();
  const isInFlight = useRef(false);

  const read = useCallback(async () => {
    const isNewest = beginRead();
    isInFlight.current = true;
    setReading(true);
    // A failed read becomes an ordinary result, so the loading state below is still cleared.
    const answer = await attendanceRecoveryService.readStatus().catch(() => ({ kind: 'unavailable' }) as const);
    // Returns before touching the flags, which by now belong to the newer read.
    if (!isNewest()) return;
    isInFlight.current = false;
    setResult(answer);
    setReading(false);
  }, [beginRead]);

  useEffect(() => {
    void read();
    const endings = [
      attendanceRecoveryService.subscribeStatus(() => void read()),
      appState.subscribe((state) => {
        if (state === 'active') void read();
      }),
    ];
    return () => {
      for (const end of endings) end();
    };
  }, [read]);

  return {
    isReading,
    status: result && deriveRecoveryStatus(result),
    hasDates: result?.kind === 'ready',
    // Does nothing during a read, unlike the subscriptions, which start a newer one.
    refresh() {
      if (isInFlight.current) return;
      attendanceRecoveryService.kick();
      void read();
    },
  };
}
