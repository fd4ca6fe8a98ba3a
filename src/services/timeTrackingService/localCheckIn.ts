/*
 * Rejects each legacy check-in with a fixed error; the project, worker, server entry and options
 * fill the signature and are not read.
 */
import type { TimeTrackingService } from './index';
import type { CheckInOptions, CheckInResult, ServerOpenEntry } from './types';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function legacyCheckIn(
  _service: TimeTrackingService,
  _projectId: string,
  _projectName: string,
  _workerId: string,
  _serverEntry?: ServerOpenEntry | null,
  _options?: CheckInOptions,
): Promise<CheckInResult> {
  unavailable();
}
