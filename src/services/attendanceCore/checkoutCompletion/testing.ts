/*
 * Drives a simulated phone through a workday to get real native rows, and turns such rows into the
 * check-in command and the completion request. Both ends of the visit are fixed constants, so
 * tests can compare stored times and hours exactly.
 */
import { FAR_AWAY, HOUR, MINUTE, MORNING, SITE_A, WORKER, workingPhone } from '@simulator/testing/attendanceCore';
import type { NativeAttendanceOutboxRow } from '#platform/attendanceCore';
import { buildNativeCheckInCommand, normalizeNativeAttendancePayload } from '../payloads';
import type { NativeCheckoutCompletionRequest } from '.';

export const CAME = MORNING + HOUR;
export const LEFT = CAME + 8 * HOUR;

/** What the native core records of a worker who is at the site from `CAME` until `LEFT`. */
export async function recordWorkday() {
  const phone = await workingPhone();
  phone.passUntil(CAME);
  phone.place = SITE_A;
  phone.core.surroundingsChanged();
  phone.passUntil(LEFT);
  phone.place = FAR_AWAY;
  phone.core.surroundingsChanged();
  // The phone's clock therefore ends half an hour past `LEFT`.
  phone.pass(30 * MINUTE);
  // Relies on the check-in being listed before the check-out. With fewer than two rows, the
  // assertions below would let undefined through.
  const [cameRow, leftRow] = await phone.module.listPendingAttendanceOutbox(10);
  return { phone, cameRow: cameRow!, leftRow: leftRow! };
}

export function checkInOf({ operationId, payload }: NativeAttendanceOutboxRow) {
  const native = normalizeNativeAttendancePayload(payload);
  return buildNativeCheckInCommand({
    ...WORKER,
    payload: native,
    operationId,
    idempotencyKey: `key-${operationId}`,
    checkInTs: native.checkInTs!,
  });
}

/**
 * The key is derived from the operation id, so separate processes build the same request from one
 * row. A missing check-in time becomes NaN, which equals no real time, while 0 would be a valid
 * one.
 */
export function checkOutOf({ operationId, outboxId, payload }: NativeAttendanceOutboxRow) {
  const native = normalizeNativeAttendancePayload(payload);
  const request: NativeCheckoutCompletionRequest = {
    ...native,
    companyId: WORKER.companyId,
    workerId: native.workerId ?? '',
    projectId: native.projectId ?? '',
    checkInTs: native.checkInTs ?? Number.NaN,
    operationId,
    idempotencyKey: `key-${operationId}`,
    nativeOutboxId: outboxId,
  };
  return request;
}
