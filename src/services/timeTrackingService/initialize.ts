/*
 * Initialization rejects with a fixed error and sets nothing on the service.
 */
import type { TimeTrackingService } from './index';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function initialize(_service: TimeTrackingService): Promise<void> {
  unavailable();
}
