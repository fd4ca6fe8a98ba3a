/*
 * Rejects a move to another project at once: neither a check-out nor a check-in is begun here.
 */
import type { TimeTrackingService } from './index';
import type { CheckInResult, TransitionOptions } from './types';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function transitionToProject(
  _service: TimeTrackingService,
  _projectId: string,
  _projectName: string,
  _workerId: string,
  _options?: TransitionOptions,
): Promise<CheckInResult> {
  unavailable();
}
