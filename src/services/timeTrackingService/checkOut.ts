/*
 * Rejects each check-out with a fixed error, whatever notes or options come along; the service is
 * not touched.
 */
import type { TimeTrackingService } from './index';
import type { CheckOutOptions, CheckOutResult } from './types';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function checkOut(
  _service: TimeTrackingService,
  _notes?: string | null,
  _options?: CheckOutOptions,
): Promise<CheckOutResult> {
  unavailable();
}
