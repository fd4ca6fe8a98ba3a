/*
 * Ensuring and resuming the runtime reject, whereas stopping it throws at the call, as it is not
 * async. A caller that stops tracking has to guard the call itself, with a null session too.
 */
import type { TimeTrackingService } from './index';
import type { ActiveSession } from './types';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function ensureTrackingRuntimeForSession(
  _service: TimeTrackingService,
  _session: ActiveSession | null,
  _reason: string,
): Promise<void> {
  unavailable();
}

export function stopTrackingRuntime(_service: TimeTrackingService, _session: ActiveSession | null): void {
  unavailable();
}

export async function resumeTrackingAfterCheckoutFailure(
  _service: TimeTrackingService,
  _session: ActiveSession,
): Promise<void> {
  unavailable();
}
