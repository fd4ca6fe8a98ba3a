/*
 * Both forms of the reconciliation reject with the same error. The boolean one does not answer
 * false, so a caller has to catch the failure and cannot read it from a result.
 */
import type { TimeTrackingService } from './index';
import type { NativeCheckoutReconciliation, NativeCheckoutRequest } from './types';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function reconcileAfterNativeAuthorityCheckout(
  _service: TimeTrackingService,
  _request?: NativeCheckoutRequest,
): Promise<boolean> {
  unavailable();
}

export async function reconcileAfterNativeAuthorityCheckoutDetailed(
  _service: TimeTrackingService,
  _request: NativeCheckoutRequest,
): Promise<NativeCheckoutReconciliation> {
  unavailable();
}
