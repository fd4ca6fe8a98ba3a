/*
 * Works out whose attendance an outbox row is by holding three sources against each other: the
 * payload, the row's own columns and the sign-in context from the engine. The payload wins over
 * the columns, and the sign-in only fills in a company that neither of them names. A plain Error
 * says that the row itself is at fault, a `RowMustWaitError` that it may fit a later sign-in. That
 * is why the row is checked against itself before it is checked against the sign-in.
 */
import type { NativeAttendanceOutboxRow } from '#platform/attendanceCore';
import type { NativeAttendancePayload } from '@/services/attendanceCore/payloads';
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import type { OfflineSyncService } from '../offlineSyncService';
import { RowMustWaitError } from './ackDisposition';

/** Whose attendance a native row is, and what it is known by. */
export interface NativeRowIdentity {
  action: NonNullable<NativeAttendancePayload['action']>;
  companyId: string;
  workerId: string;
  projectId: string;
  projectName: string;
  sessionGeneration: number | null;
  idempotencyKey: string;
  sourceLabel: 'attendance_core_native_commit' | 'attendance_core_manual_fallback';
}

const SOURCE_LABELS: Record<string, NativeRowIdentity['sourceLabel'] | undefined> = {
  attendance_native_commit: 'attendance_core_native_commit',
  attendance_manual_fallback: 'attendance_core_manual_fallback',
};

/**
 * A row that contradicts itself can never be recorded. One that only does not fit who is signed in now waits for its
 * owner: on a shared phone, a colleague who signs in must not cost anybody an hour.
 */
export function resolveRowIdentity(
  engine: OfflineSyncService,
  row: NativeAttendanceOutboxRow,
  payload: NativeAttendancePayload,
  isInKioskCustody: boolean,
): NativeRowIdentity {
  const { action, projectId, projectName } = payload;
  const sourceLabel = SOURCE_LABELS[payload.kind ?? ''];
  if (!sourceLabel || !action) throw new Error('unsupported_native_outbox_payload');

  const signedIn = engine.resolveCriticalTelemetryContext();
  const own = {
    workerId: trimmedOrNull(row.workerId),
    companyId: trimmedOrNull(row.companyId),
    sessionGeneration: wholeOrNull(row.sessionGeneration),
  };
  const workerId = payload.workerId ?? own.workerId;
  const isOwnerSignedIn = workerId !== null && signedIn.workerId === workerId;
  const stampedCompanyId = payload.companyId ?? own.companyId;
  // Only the owner's own sign-in may lend the company. With an unstamped row of `dan` and `eva`
  // signed in, it stays undefined, or her company would be written onto his hours.
  const companyId = stampedCompanyId ?? (isOwnerSignedIn ? signedIn.companyId : undefined);
  const sessionGeneration = payload.sessionGeneration ?? own.sessionGeneration;

  const isComplete = workerId !== null && projectId !== null && projectName !== null;
  if (!companyId) {
    // The owner's next sign-in tells the company.
    const Failure = isComplete ? RowMustWaitError : Error;
    throw new Failure('native_outbox_company_scope_missing');
  }
  if (!isComplete) throw new Error('native_outbox_missing_identity_fields');
  // The payload has already won above, so this fires only when both sources are filled and differ:
  // payload `dan` with column `eva` throws, while an empty payload takes `eva` from the column and
  // passes.
  if (own.workerId !== null && own.workerId !== workerId) throw new Error('native_outbox_worker_scope_mismatch');
  if (own.companyId !== null && own.companyId !== companyId) throw new Error('native_outbox_company_scope_mismatch');
  if (own.sessionGeneration !== null && own.sessionGeneration !== sessionGeneration) {
    throw new Error('native_outbox_session_generation_mismatch');
  }

  if (signedIn.workerId && !isOwnerSignedIn && !isInKioskCustody)
    throw new RowMustWaitError('native_outbox_worker_scope_mismatch');
  // Kiosk custody lifts the worker and generation checks, but not this one.
  if (signedIn.companyId && signedIn.companyId !== companyId) {
    throw new RowMustWaitError('native_outbox_company_scope_mismatch');
  }
  // A company borrowed from the sign-in does not count as a stamp. A stamped row of generation 3
  // passes while its owner is signed in with generation 4; an unstamped one has to wait, unless
  // the kiosk keeps it.
  const isStampedForSignedIn = isOwnerSignedIn && stampedCompanyId !== null && signedIn.companyId === companyId;
  const isOtherGeneration =
    signedIn.sessionGeneration !== undefined &&
    sessionGeneration !== null &&
    sessionGeneration !== signedIn.sessionGeneration;
  if (isOtherGeneration && !isStampedForSignedIn && !isInKioskCustody) {
    throw new RowMustWaitError('native_outbox_session_generation_mismatch');
  }

  // The last resort is built from the operation id alone, so another attempt at the same row comes
  // to the same key.
  const idempotencyKey =
    payload.idempotencyKey ?? trimmedOrNull(row.idempotencyKey) ?? `attendance_core_${row.operationId}`;
  return { action, companyId, workerId, projectId, projectName, sessionGeneration, idempotencyKey, sourceLabel };
}

function wholeOrNull(value: unknown): number | null {
  const number = finiteOrNull(value);
  return number === null ? null : Math.trunc(number);
}
