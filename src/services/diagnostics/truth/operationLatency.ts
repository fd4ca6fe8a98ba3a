/*
 * Works out how long check-ins or check-outs took at the 95th percentile, from the start and end
 * of their timelines.
 */
import type { OperationTimeline } from '@/services/foundation/reliability/criticalEvents';

/** The value below or at which 95 of 100 lie; null for an empty list. */
function percentile95(values: readonly number[]): number | null {
  const ascending = [...values].sort((one, other) => one - other);
  // Ten values give index 9, the largest; an empty list gives index -1 and so null.
  return ascending[Math.ceil(0.95 * ascending.length) - 1] ?? null;
}

export function extractOperationLatencyP95Ms(
  timelines: readonly Pick<OperationTimeline, 'operationType' | 'startedAt' | 'endedAt'>[],
  operationType: 'checkin' | 'checkout',
): number | null {
  const durations = timelines
    .filter((timeline) => timeline.operationType === operationType)
    .map(({ startedAt, endedAt }) => Math.max(0, Math.round(endedAt - startedAt)));
  // Drops durations that came out as NaN.
  return percentile95(durations.filter(Number.isFinite));
}
