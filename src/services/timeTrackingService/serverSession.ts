/*
 * Rejects without taking over the server's record, so the session held on the service stays as it
 * was.
 */
import type { TimeTrackingService } from './index';
import type { ServerCheckIn } from './types';

function unavailable(): never {
  throw new Error('time_tracking_operation_unavailable');
}

export async function setActiveSessionFromServer(
  _service: TimeTrackingService,
  _projectId: string,
  _projectName: string,
  _workerId: string,
  _record: ServerCheckIn,
): Promise<void> {
  unavailable();
}
