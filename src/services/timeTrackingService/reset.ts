/*
 * All four operations reject with one error, the question about pending sync among them. A caller
 * must not take that rejection for a plain false, which would say that nothing is waiting.
 */
import type { TimeTrackingService } from './index';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function hasPendingSyncForActiveSession(_service: TimeTrackingService): Promise<boolean> {
  unavailable();
}

export async function forceReset(_service: TimeTrackingService, _recovery?: boolean): Promise<void> {
  unavailable();
}

export async function recoverSession(_service: TimeTrackingService, _checkOutTime: number): Promise<void> {
  unavailable();
}

export async function discardRecovery(_service: TimeTrackingService): Promise<void> {
  unavailable();
}
