/*
 * Connects the enrolment and the copying cycle, which take their dependencies as arguments, to
 * this phone's database, native core and backend. A grant must be obtained first; the cycle then
 * runs with the install key and device id that it carries. Both steps receive isCurrent, so that
 * work for a session that has ended can stop.
 */
import { crypto } from '#platform/crypto';
import type { SqliteConnection } from '#platform/sqlite';
import { runQueuedWrite } from '@/database/atomicTransaction';
import { readSchemaMeta, writeSchemaMeta } from '@/database/offlineV2/schemaMeta';
import { attendanceCoreModule as core } from '@/services/attendanceCore/module';
import { callAs } from '@/services/foundation/callAs';
import type { BackendArguments } from '@/services/foundation/convex';
import { deviceIdentityService } from '@/services/foundation/deviceIdentity';
import type { CompleteSession } from '@/store/signedIn';
import { boundedRecoveryCall, readRecoveryQueryAs } from './boundedCall';
import { runAttendanceRecoveryCycle } from './cycle';
import { enrollAttendanceRecovery, type RecoveryEnrollment } from './enrollment';
import { type IsCurrent, type WorkerScope, workerKey } from './scope';

/** Kept in memory only: each process enrols anew. */
export interface RecoveryGrant extends WorkerScope, RecoveryEnrollment {
  deviceId: string;
}

const randomId = () => crypto.randomUuid();

export function signWithInstallKey(message: string) {
  return core.signRecoveryMessage(message) as Promise<{ keyId: string; signature: string }>;
}

/** The enrolment, with this phone's ledger, native core and backend. */
export async function obtainGrant(
  db: SqliteConnection,
  session: CompleteSession,
  backendUrl: string,
  isCurrent: IsCurrent,
): Promise<RecoveryGrant> {
  const { companyId, workerId } = session;
  const deviceId = await deviceIdentityService.getDeviceId();
  // The device id is spread last, so it goes with each call and a deviceId in the arguments cannot
  // replace it.
  const call = <Answer>(name: string, args?: BackendArguments, kind?: 'action') =>
    boundedRecoveryCall(callAs<Answer>(session, name, { ...args, deviceId }, kind));
  // The key holds the worker's identity, so workers who share a phone do not pick up each other's
  // enrolment request.
  const key = `recovery_enrollment_request_v1:${JSON.stringify(workerKey(session))}`;
  const enrollment = await enrollAttendanceRecovery({
    owner: session,
    backendUrl,
    isCurrent,
    randomId,
    request: {
      // The request id lies in the database, unlike the grant, so a later process can find the id
      // that an earlier one wrote.
      read: () => readSchemaMeta(db, key),
      // The write goes through the queue of writes, while the read above uses the connection
      // directly.
      write: (id) => runQueuedWrite(db, () => writeSchemaMeta(db, key, id)),
    },
    native: { identity: core.getDeviceIdentity, sign: signWithInstallKey, configure: core.configureRecoveryUpload },
    remote: {
      open: (args) => call('attendanceRecovery:openEnrollment', args),
      finish: (args) => call('attendanceRecovery:completeEnrollment', args),
      // This one is called as an action, and gets the device id although its own arguments are
      // empty.
      key: () => call('attendanceRecoveryStorage:getWrappingKey', {}, 'action'),
    },
  });
  return { companyId, workerId, deviceId, ...enrollment };
}

/** One cycle under the grant. Whatever it staged is uploaded, also when it failed later. */
export async function copyUnderGrant(
  db: SqliteConnection,
  session: CompleteSession,
  grant: RecoveryGrant,
  isCurrent: IsCurrent,
): Promise<void> {
  const { companyId, workerId, installKeyId, deviceId } = grant;
  // The install key id is part of the owner here, so the cycle and the sync request concern this
  // installation's copy and not just the worker.
  const owner = { companyId, workerId, installKeyId };
  const assignments = 'workerAssignments:listActiveAssignmentsForWorkerPage';
  try {
    await runAttendanceRecoveryCycle({
      db,
      owner,
      isCurrent,
      randomId,
      assignments: { read: (page) => readRecoveryQueryAs(session, assignments, { ...page, deviceId }) },
      drafts: core.recoveryDrafts(),
      inventory: core.recoveryInventory(),
      coverage: core.recoveryLocalCoverage(),
      native: { cursor: core.getRecoveryUploadCursor, stage: core.stageRecoveryPack },
    });
  } finally {
    // If the session ended during the cycle, no sync is requested in its name.
    if (isCurrent()) await boundedRecoveryCall(core.requestRecoverySync(owner));
  }
}
