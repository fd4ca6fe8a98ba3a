/*
 * Queues nothing: both functions reject with one fixed error and leave the service as it was.
 */
import type { TimeTrackingService } from './index';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function queueCheckInWithFailSafe(_service: TimeTrackingService): Promise<void> {
  unavailable();
}

export async function queueCheckOutWithFailSafe(_service: TimeTrackingService): Promise<void> {
  unavailable();
}
