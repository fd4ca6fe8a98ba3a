import { useEffect } from 'react';
import { isNetworkLoss } from '@/services/foundation/callFailure';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { attempt } from '@/utils/attempt';
import { useLatest } from './useLatest';

/** Reports why the office does not answer a page, once until it does. Answers whether that is so: silence is no refusal. */
export function useReportedRefusal(cause: unknown, source: string): boolean {
  const latestCause = useLatest(cause);
  const isRefused = cause !== undefined && !isNetworkLoss(cause);
  useEffect(() => {
    if (isRefused) attempt(() => errorReportingService.captureException(latestCause.current as Error, { source }));
  }, [isRefused, source, latestCause]);
  return isRefused;
}
