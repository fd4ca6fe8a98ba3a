import { crypto } from '#platform/crypto';
import type { SqliteConnection } from '#platform/sqlite';
import { runQueuedWrite } from '@/database/atomicTransaction';
import { readSchemaMeta, writeSchemaMeta } from '@/database/offlineV2/schemaMeta';
import { attendanceCoreModule as core } from '@/services/attendanceCore/module';
import { convex } from '@/services/foundation/convex';
import { deviceIdentityService } from '@/services/foundation/deviceIdentity';
import { boundedRecoveryCall, readRecoveryAssignmentQuery } from './boundedCall';
import { runAttendanceRecoveryCycle } from './cycle';
import { enrollAttendanceRecovery, type RecoveryEnrollment } from './enrollment';
import type { RecoveryOwner } from './owner';
import { type IsCurrent, workerKey } from './scope';

/** Kept in memory only: each process enrols anew. */
export interface RecoveryGrant extends RecoveryOwner, RecoveryEnrollment {
  deviceId: string;
}

const randomId = () => crypto.randomUuid();

export function signWithInstallKey(message: string) {
  return core.signRecoveryMessage(message) as Promise<{ keyId: string; signature: string }>;
}

/** The enrolment, with this phone's ledger, native core and backend. */
export async function obtainGrant(
  db: SqliteConnection,
  owner: RecoveryOwner,
  backendUrl: string,
  isCurrent: IsCurrent,
): Promise<RecoveryGrant> {
  const authority = { ...owner, deviceId: await deviceIdentityService.getDeviceId() };
  const key = `recovery_enrollment_request_v1:${JSON.stringify(workerKey(owner))}`;
  const enrollment = await enrollAttendanceRecovery({
    authority,
    backendUrl,
    isCurrent,
    randomId,
    request: {
      read: () => readSchemaMeta(db, key),
      write: (id) => runQueuedWrite(db, () => writeSchemaMeta(db, key, id)),
    },
    native: { identity: core.getDeviceIdentity, sign: signWithInstallKey, configure: core.configureRecoveryUpload },
    remote: {
      open: (args) => boundedRecoveryCall(convex.mutation('attendanceRecovery:openEnrollment', args)),
      finish: (args) => boundedRecoveryCall(convex.mutation('attendanceRecovery:completeEnrollment', args)),
      key: (args) => boundedRecoveryCall(convex.action('attendanceRecoveryStorage:getWrappingKey', args)),
    },
  });
  return { ...authority, ...enrollment };
}

/** One cycle under the grant. Whatever it staged is uploaded, also when it failed later. */
export async function copyUnderGrant(db: SqliteConnection, grant: RecoveryGrant, isCurrent: IsCurrent): Promise<void> {
  const { companyId, workerId, installKeyId, sessionToken, deviceId } = grant;
  const owner = { companyId, workerId, installKeyId };
  const assignments = 'workerAssignments:listActiveAssignmentsForWorkerPage';
  try {
    await runAttendanceRecoveryCycle({
      db,
      owner,
      isCurrent,
      randomId,
      assignments: {
        read: (page) =>
          readRecoveryAssignmentQuery(convex.watchQuery(assignments, { ...page, sessionToken, deviceId })),
      },
      drafts: core.recoveryDrafts(),
      inventory: core.recoveryInventory(),
      coverage: core.recoveryLocalCoverage(),
      native: { cursor: core.getRecoveryUploadCursor, stage: core.stageRecoveryPack },
    });
  } finally {
    if (isCurrent()) await boundedRecoveryCall(core.requestRecoverySync(owner));
  }
}
