/*
 * Sends check-ins and check-outs to the native attendance core as commands and helps to read its
 * answers. Both public submit functions run through submit, which settles the operation id, lets
 * toCommand tidy the request, waits for the answer and, once it is accepted, asks for an early
 * sync. A refusal is an ordinary answer, whereas a native call that rejects reaches the caller.
 * Whether this road applies is told by isMobileNativeAttendanceAuthorityActive, which submit
 * itself does not ask.
 */
import type { NativeManualFallbackAnswer, NativeManualFallbackCommand } from '#platform/attendanceCore';
import { isAttendanceCoreNativeAuthorityEnabled, isOfflineV2Enabled } from '@/config/featureFlags';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { errorText } from '@/utils/errorText';
import { isFiniteNumber, numberOrNull, trimmedOrNull } from '@/utils/plainData';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from './module';

export interface NativeAuthoritySubmitRequest {
  workerId?: string | null;
  companyId?: string | null;
  projectId?: string | null;
  projectName?: string | null;
  siteId?: string | null;
  siteName?: string | null;
  sessionGeneration?: number | null;
  operationId?: string | null;
  reasonCode?: string | null;
  reasonMessage?: string | null;
  /** Latitude, comma, longitude: read where the two numbers are not given. */
  location?: string | null;
  latitude?: number | null;
  longitude?: number | null;
  manualUserAction?: boolean;
  canSelfClock?: boolean;
  requiresSupervisorApproval?: boolean;
}

/**
 * The operation id is a string here even when the core has named none.
 */
type SubmitAnswer = NativeManualFallbackAnswer & { operationId: string };

export const NO_ACTIVE_SESSION = 'no_active_session';

/** The core has ended the visit already: after the longest shift, or by a check-out of which it could not tell. */
export const isVisitOver = (refusal: unknown) => errorText(refusal) === NO_ACTIVE_SESSION;

/** What the core leaves open is settled by the next look at it. */
export const hasEndedVisit = (answer: NativeManualFallbackAnswer) =>
  answer?.accepted !== false || isVisitOver(answer.reason);

/** While this holds, every check-in and check-out is a command to the native core. */
export function isMobileNativeAttendanceAuthorityActive(): boolean {
  // Both flags and the native module are needed; one missing is enough to take commands off this
  // road.
  return isOfflineV2Enabled() && isAttendanceCoreNativeAuthorityEnabled() && isAttendanceCoreNativeAvailable();
}

export function submitNativeAuthorityCheckIn(request: NativeAuthoritySubmitRequest): Promise<SubmitAnswer> {
  return submit('checkin', request);
}

export function submitNativeAuthorityCheckOut(request: NativeAuthoritySubmitRequest): Promise<SubmitAnswer> {
  return submit('checkout', request);
}

/** Asks the core to deliver soon. Its own schedule delivers anyway, so a failure changes nothing. */
export async function requestNativeAuthoritySync(reason: string): Promise<void> {
  await attendanceCoreModule.requestImmediateBackgroundSync(reason).catch(() => undefined);
}

async function submit(action: 'checkin' | 'checkout', request: NativeAuthoritySubmitRequest): Promise<SubmitAnswer> {
  // An id from the caller is kept, so that a repeated request can go out under the same one. Only
  // a missing or blank id is generated.
  const operationId = trimmedOrNull(request.operationId) ?? generateOperationId(action);
  const answer = await attendanceCoreModule.submitManualFallback(toCommand(action, operationId, request));
  // A sync request that is rejected is swallowed there, so it cannot turn an accepted command into
  // a failure. A reason code of manual on a check-in is passed on as manual_checkin.
  if (answer?.accepted === true) await requestNativeAuthoritySync(`${request.reasonCode}_${action}`);
  // The core's own id wins over the one sent. Spreading an absent answer adds nothing, so the
  // caller then gets the id alone.
  return { ...answer, operationId: typeof answer?.operationId === 'string' ? answer.operationId : operationId };
}

/**
 * Blank ids and names become null, and a missing site is filled from the project: projectId p
 * without a siteId goes out with siteId p. A session generation of 3.7 is cut to 3, and NaN
 * becomes null.
 */
function toCommand(
  action: 'checkin' | 'checkout',
  operationId: string,
  request: NativeAuthoritySubmitRequest,
): NativeManualFallbackCommand {
  const projectId = trimmedOrNull(request.projectId);
  const projectName = trimmedOrNull(request.projectName);
  return {
    action,
    siteId: trimmedOrNull(request.siteId) ?? projectId,
    siteName: trimmedOrNull(request.siteName) ?? projectName,
    projectId,
    projectName,
    workerId: trimmedOrNull(request.workerId),
    companyId: trimmedOrNull(request.companyId),
    sessionGeneration: isFiniteNumber(request.sessionGeneration) ? Math.trunc(request.sessionGeneration) : null,
    operationId,
    reasonCode: request.reasonCode,
    reasonMessage: request.reasonMessage ?? `${action} requested through native attendance authority`,
    ...flag('manualUserAction', request.manualUserAction),
    ...position(request),
    ...flag('canSelfClock', request.canSelfClock),
    ...flag('requiresSupervisorApproval', request.requiresSupervisorApproval),
  };
}

/**
 * Each number given beats its written counterpart on its own, so the two sources can be mixed. The
 * pair goes out whole or not at all: a latitude of 44 without any longitude gives an empty object.
 * Zero is a valid coordinate, hence the comparison with null.
 */
function position(request: NativeAuthoritySubmitRequest): { latitude?: number; longitude?: number } {
  const written = readLocation(request.location);
  const latitude = isFiniteNumber(request.latitude) ? request.latitude : written.latitude;
  const longitude = isFiniteNumber(request.longitude) ? request.longitude : written.longitude;
  return latitude === null || longitude === null ? {} : { latitude, longitude };
}

/**
 * Splits at the first comma, so 44.4,26.1 gives 44.4 and 26.1. Text without a comma is tried as a
 * latitude only, and a half that is no number becomes null.
 */
function readLocation(location: unknown): { latitude: number | null; longitude: number | null } {
  const text = trimmedOrNull(location) ?? '';
  const comma = text.indexOf(',');
  const [latitude, longitude] = comma < 0 ? [text, ''] : [text.slice(0, comma), text.slice(comma + 1)];
  return { latitude: numberOrNull(latitude), longitude: numberOrNull(longitude) };
}

/**
 * Leaves the key out unless the value is a boolean, so an explicit false is sent and an undefined
 * is not.
 */
function flag<Name extends string>(name: Name, value: unknown): Partial<Record<Name, boolean>> {
  return typeof value === 'boolean' ? ({ [name]: value } as Record<Name, boolean>) : {};
}
