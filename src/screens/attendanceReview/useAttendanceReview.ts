import { useCallback, useEffect, useRef, useState } from 'react';
import { useNewestTurn } from '@/hooks/useNewestTurn';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { AttendanceReviewItem } from '@/services/offlineSync/reviewItems';

export const READ_LIMIT = 50;

interface Reading {
  status: 'loading' | 'failed' | 'read';
  items: AttendanceReviewItem[];
}

const NO_RETRY = { isRunning: false, resentCount: 0, hasFailed: false, isOnline: true };

export function useAttendanceReview() {
  const [reading, setReading] = useState<Reading>({ status: 'loading', items: [] });
  const [retry, setRetry] = useState(NO_RETRY);
  const beginRead = useNewestTurn();
  const isRetrying = useRef(false);

  const read = useCallback(async () => {
    const isNewest = beginRead();
    // Each sync pass reads anew: what he is reading stays until then.
    setReading((last) => (last.status === 'read' ? last : { ...last, status: 'loading' }));
    // Once the failure is no longer told, the count that came with it must not read as a full success.
    setRetry((last) => (last.hasFailed ? NO_RETRY : last));
    const next = await offlineSyncService.getAttendanceReviewItems(READ_LIMIT, { failOnLedgerReadError: true }).then(
      (items): Reading => ({ status: 'read', items }),
      (): Reading => ({ status: 'failed', items: [] }),
    );
    if (isNewest()) setReading(next);
  }, [beginRead]);

  useEffect(() => {
    // The engine tells its status at once, and that is the first read.
    return offlineSyncService.subscribe(() => void read());
  }, [read]);

  const resendable = reading.items.filter(({ requeueSafe }) => requeueSafe).map(({ id }) => id);

  async function resend(): Promise<void> {
    if (resendable.length === 0 || isRetrying.current) return;
    isRetrying.current = true;
    setRetry({ ...NO_RETRY, isRunning: true });
    // The engine answers its failures as counts.
    const answer = await offlineSyncService.retryAttendanceReviewItems(resendable).catch(() => null);
    if (answer) await read();
    const isOnline = await phoneIsOnline();
    isRetrying.current = false;
    const resentCount = answer?.requeued ?? 0;
    setRetry({ isRunning: false, resentCount, hasFailed: resentCount === 0 || answer?.failed !== 0, isOnline });
  }

  return { ...reading, retry, canResend: resendable.length > 0, read, resend };
}
