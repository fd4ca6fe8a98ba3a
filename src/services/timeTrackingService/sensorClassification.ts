/*
 * Throws synchronously for each classification, so the error reaches whoever delivers it directly.
 */
import type { TimeTrackingService } from './index';
import type { ActivityClassification } from './partners';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export function onSensorClassification(_service: TimeTrackingService, _classification: ActivityClassification): void {
  unavailable();
}
