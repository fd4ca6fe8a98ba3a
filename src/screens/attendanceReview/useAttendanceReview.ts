import { useRef, useState } from 'react';
import { useRead } from '@/hooks/useRead';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { readStateOf } from '@/services/foundation/readState';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';

export const READ_LIMIT = 50;

const NO_RETRY = { isRunning: false, resentCount: 0, hasFailed: false, isOnline: true };

/** The engine tells its status at once, and at each pass. */
const follow = (refresh: () => unknown) => offlineSyncService.subscribe(() => void refresh());

/** For one worker: its screen is made anew for the next. */
export function useAttendanceReview() {
  const [retry, setRetry] = useState(NO_RETRY);
  const isRetrying = useRef(false);
  const { answer, error, refresh } = useRead(
    'review',
    () => {
      // Once the failure is no longer told, the count that came with it must not read as a full success.
      setRetry((last) => (last.hasFailed ? NO_RETRY : last));
      return offlineSyncService.getAttendanceReviewItems(READ_LIMIT, { failOnLedgerReadError: true });
    },
    { follow },
  );
  // What was listed earlier may have gone since.
  const items = error === undefined ? answer : undefined;
  const resendable = items?.filter(({ requeueSafe }) => requeueSafe).map(({ id }) => id);

  async function resend(): Promise<void> {
    if (!resendable?.length || isRetrying.current) return;
    isRetrying.current = true;
    setRetry({ ...NO_RETRY, isRunning: true });
    // The engine answers its failures as counts.
    const done = await offlineSyncService.retryAttendanceReviewItems(resendable).catch(() => null);
    if (done) await refresh();
    const isOnline = await phoneIsOnline();
    isRetrying.current = false;
    const resentCount = done?.requeued ?? 0;
    setRetry({ isRunning: false, resentCount, hasFailed: resentCount === 0 || done?.failed !== 0, isOnline });
  }

  return {
    items,
    state: readStateOf({ answer: items, error }),
    retry,
    canResend: !!resendable?.length,
    refresh,
    resend,
  };
}
