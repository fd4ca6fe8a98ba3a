/*
 * Neither function answers null here, though the type allows it: both reject, so a caller has to
 * handle that apart from a missing position.
 */
import type { TimeTrackingService } from './index';
import type { GeoPoint } from './types';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function getCurrentLocation(_service: TimeTrackingService, _request?: object): Promise<GeoPoint | null> {
  unavailable();
}

export async function getLocationFallback(
  _service: TimeTrackingService,
  _request?: object,
  _skipSensingCheck?: boolean,
): Promise<GeoPoint | null> {
  unavailable();
}
