/**
 * Supplies the retry numbers and the fallback order for each operation type. Two lookups serve
 * callers and fall back to a default policy and the sync flow for types they do not know. The
 * flows are validated as the module loads, so an unsound one stops the import instead of surfacing
 * during an operation. Lookups hand out the shared constants, not copies, and callers must not
 * change them.
 */
export interface RetryPolicy {
  /**
   * Counts the first try, so 3 attempts mean at most two waits.
   */
  maxAttempts: number;
  baseDelayMs: number;
  /** Caps the growing wait; the jitter comes on top. */
  maxDelayMs: number;
  /**
   * Upper bound of the random extra wait, which is rounded down to whole milliseconds.
   */
  jitterMs: number;
}

export type FallbackStepId = 'A' | 'B' | 'C' | 'D';

export interface FallbackStep {
  id: FallbackStepId;
  description: string;
  /**
   * Unique within a flow; the orchestrator reports it as the fallbackAction of the step.
   */
  actionKey: string;
}

export type FallbackFlow = readonly Readonly<FallbackStep>[];

/**
 * Gives waits of 750 and 1500 ms before jitter, well below the cap.
 */
const DEFAULT_POLICY: Readonly<RetryPolicy> = { maxAttempts: 3, baseDelayMs: 750, maxDelayMs: 10000, jitterMs: 250 };

/**
 * The cap matters once doubling passes it. With 5 attempts sync_push waits 1000, 2000, 4000 and
 * 8000 ms, 15 seconds in all before jitter, and stays under its 30000.
 */
const POLICIES: Readonly<Record<string, Readonly<RetryPolicy>>> = {
  checkin: { maxAttempts: 4, baseDelayMs: 600, maxDelayMs: 8000, jitterMs: 300 },
  checkout: { maxAttempts: 5, baseDelayMs: 600, maxDelayMs: 10000, jitterMs: 300 },
  sync_push: { maxAttempts: 5, baseDelayMs: 1000, maxDelayMs: 30000, jitterMs: 500 },
  sync_pull: { maxAttempts: 3, baseDelayMs: 1000, maxDelayMs: 15000, jitterMs: 400 },
  location_fix: { maxAttempts: 3, baseDelayMs: 500, maxDelayMs: 5000, jitterMs: 200 },
  activity_update: { maxAttempts: 3, baseDelayMs: 500, maxDelayMs: 5000, jitterMs: 200 },
  background_recovery: { maxAttempts: 3, baseDelayMs: 1500, maxDelayMs: 20000, jitterMs: 500 },
};

const CHECKIN_FLOW: FallbackFlow = [
  { id: 'A', actionKey: 'gps_geofence_primary', description: 'GPS high-accuracy geofence check-in' },
  { id: 'B', actionKey: 'gps_recheck', description: 'Dwell + hysteresis + closest-site re-check' },
  { id: 'C', actionKey: 'wifi_schedule_fallback', description: 'Wi-Fi + schedule assisted fallback' },
  { id: 'D', actionKey: 'manual_supervisor_fallback', description: 'Manual/supervisor/QR fallback with audit reason' },
];

const CHECKOUT_FLOW: FallbackFlow = [
  { id: 'A', actionKey: 'direct_checkout', description: 'Direct checkout mutation' },
  { id: 'B', actionKey: 'local_queue_checkout', description: 'Durable local queue write' },
  { id: 'C', actionKey: 'reconciliation_retry', description: 'Reconnect reconciliation retry' },
  { id: 'D', actionKey: 'needs_review_alert', description: 'Needs-review workflow + operator alert' },
];

const SYNC_FLOW: FallbackFlow = [
  { id: 'A', actionKey: 'foreground_sync', description: 'Foreground sync' },
  { id: 'B', actionKey: 'background_sync', description: 'Background sync task' },
  { id: 'C', actionKey: 'watchdog_recovery', description: 'Watchdog recovery' },
  { id: 'D', actionKey: 'diagnostic_escalation', description: 'Diagnostic + ops escalation' },
];

/**
 * The position in this list fixes the id expected at each step, and its length is the greatest
 * depth of a flow.
 */
const STEP_IDS: readonly FallbackStepId[] = ['A', 'B', 'C', 'D'];

export function getRetryPolicy(type?: string | null): Readonly<RetryPolicy> {
  // Asks for own keys so that inherited names such as "constructor" are not taken for policies;
  // null and an empty type also end at the default.
  return (type && Object.hasOwn(POLICIES, type) && POLICIES[type]) || DEFAULT_POLICY;
}

/** From the normal way of doing an operation to ever more conservative ones. */
export function getFallbackGraph(type?: string | null): FallbackFlow {
  if (type === 'checkin') return CHECKIN_FLOW;
  if (type === 'checkout') return CHECKOUT_FLOW;
  // Also the answer for location, activity, unknown and missing types.
  return SYNC_FLOW;
}

export function validateFallbackFlow(name: string, steps: readonly { id: string; actionKey: string }[]): void {
  const fail = (fault: string) => {
    throw new Error(`Fallback flow "${name}" ${fault}`);
  };
  if (steps.length === 0) fail('is empty.');
  // Must come before the loop, where a fifth step would have no expected id to compare with.
  if (steps.length > STEP_IDS.length) fail(`exceeds max depth ${STEP_IDS.length}.`);
  const actionKeys = new Set<string>();
  // Stops at the first fault. A flow may be shorter than four steps, but must start at A and leave
  // no gap.
  steps.forEach(({ id, actionKey }, index) => {
    const expected = STEP_IDS[index];
    if (id !== expected) fail(`has invalid step order at index ${index}: expected ${expected}, got ${id}.`);
    if (actionKeys.has(actionKey)) fail(`contains duplicate actionKey ${actionKey}.`);
    actionKeys.add(actionKey);
  });
}

validateFallbackFlow('checkin', CHECKIN_FLOW);
validateFallbackFlow('checkout', CHECKOUT_FLOW);
validateFallbackFlow('sync', SYNC_FLOW);
