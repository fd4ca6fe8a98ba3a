/*
 * Rejects with a fixed error, with or without a server entry; the held session stays unchanged.
 */
import type { TimeTrackingService } from './index';
import type { ServerOpenEntry } from './types';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function reconcileWithServer(
  _service: TimeTrackingService,
  _serverEntry?: ServerOpenEntry | null,
): Promise<void> {
  unavailable();
}
