/*
 * Both duty-stop operations reject with the same error before using the service, so a caller has
 * to handle a rejected promise.
 */
import type { TimeTrackingService } from './index';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function stopExplicitDuty(_service: TimeTrackingService): Promise<void> {
  unavailable();
}

export async function clearExplicitDutyStop(
  _service: TimeTrackingService,
  _companyId: string,
  _workerId: string,
): Promise<void> {
  unavailable();
}
