import type { PrivacySensingPermission } from '#platform/attendanceCore';
import type { PontajConfig } from '@/services/attendanceMode/pontajModeService';
import { resolveOutboundProjectId } from '@/services/foundation/outboundIdentity';
import { type CompleteSessionOwner, useAuthStore } from '@/store/authStore';
import { readSignedInWorker } from '@/store/signedIn';
import { trimmedOrNull } from '@/utils/plainData';
import { attendanceCorePartner } from '../partners';
import {
  type AttendancePrivacyEligibility,
  type AttendancePrivacyReason,
  type AttendancePrivacyRequest,
  deny,
  resolveAttendancePrivacyEligibility,
  resolveAttendancePrivacyHistoricalEligibility,
  resolveAttendancePrivacyLocalCaptureEligibility,
} from '../privacyPolicy';
import { resolveContinuationGrant } from './continuationGrant';
import { isVetoed, nativeSensingPermission } from './nativePermission';
import { getAttendancePrivacyNow } from './privacyClock';

/** Whom a question is about. What is left out means the signed-in worker, or any project. */
export interface AttendancePrivacyScope {
  companyId?: string | null;
  workerId?: string | null;
  projectId?: string | null;
}

export interface AttendanceCaptureRequest extends AttendancePrivacyScope {
  /** When the data was captured, by the privacy clock. */
  at: number;
}

export interface OwnedPrivacyEligibility extends AttendancePrivacyEligibility {
  /** The signed-in worker; null when the question was refused before the policy was read. */
  companyId: string | null;
  workerId: string | null;
  /** Of the configured policy. */
  revision: string | null;
}

type Resolve = (config: PontajConfig, owner: CompleteSessionOwner) => AttendancePrivacyEligibility;

function refuse(reason: AttendancePrivacyReason): OwnedPrivacyEligibility {
  return { ...deny(reason), companyId: null, workerId: null, revision: null };
}

function isOther(asked: string | null | undefined, signedIn: string): boolean {
  return Boolean(asked) && asked !== signedIn;
}

function answer(scope: AttendancePrivacyScope, needsConsent: boolean, resolve: Resolve): OwnedPrivacyEligibility {
  try {
    const owner = readSignedInWorker();
    if (!owner) return refuse('owner_unavailable');
    if (isOther(scope.companyId, owner.companyId) || isOther(scope.workerId, owner.workerId)) {
      return refuse('owner_mismatch');
    }
    if (needsConsent && useAuthStore.getState().trackingConsentAccepted !== true) return refuse('consent_unavailable');
    const config = attendanceCorePartner('pontajModeService').getConfig();
    return { ...resolve(config, owner), ...owner, revision: trimmedOrNull(config.privacyPolicy?.revision) };
  } catch {
    return refuse('policy_unavailable');
  }
}

function resolveSensing(
  { privacyPolicy }: PontajConfig,
  request: AttendancePrivacyRequest,
  permission: PrivacySensingPermission | null,
): AttendancePrivacyEligibility {
  const published = resolveAttendancePrivacyEligibility(privacyPolicy, request);
  if (!permission || published.reason === 'duty_stopped') return published;
  if (!published.interval) return resolveContinuationGrant(privacyPolicy, permission, request) ?? published;
  const isForbidden = isVetoed(permission, request, published.interval, privacyPolicy?.revision);
  return isForbidden ? deny('outside_authorized_window') : published;
}

/** May the phone sense the worker now? */
export function getAttendanceSensingEligibility(scope: AttendancePrivacyScope = {}): OwnedPrivacyEligibility {
  return answer(scope, true, (config, owner) => {
    const { projectId } = scope;
    const request = { ...owner, projectId, at: getAttendancePrivacyNow(), dutyStop: config.privacyDutyStop };
    return resolveSensing(config, request, nativeSensingPermission.of(owner));
  });
}

function captureRequest(
  { projectId, at }: AttendanceCaptureRequest,
  owner: CompleteSessionOwner,
): AttendancePrivacyRequest {
  // The key of a zone on the way names no project: it stays, and no hours fit it.
  return { ...owner, projectId: resolveOutboundProjectId({ projectId })?.projectId ?? projectId, at };
}

/** May data captured then be kept and uploaded? Present consent does not matter: the hour was allowed or it was not. */
export function getAttendanceCaptureEligibility(request: AttendanceCaptureRequest): OwnedPrivacyEligibility {
  return answer(request, false, ({ privacyPolicy, privacyPolicyHistory }, owner) =>
    resolveAttendancePrivacyHistoricalEligibility(privacyPolicy, privacyPolicyHistory, captureRequest(request, owner)),
  );
}

/** May data captured then be kept on the phone? A continuation that only the phone knows yet counts here. */
export function getAttendanceLocalCaptureEligibility(request: AttendanceCaptureRequest): OwnedPrivacyEligibility {
  return answer(request, false, ({ privacyPolicy, privacyPolicyHistory }, owner) =>
    resolveAttendancePrivacyLocalCaptureEligibility(
      privacyPolicy,
      privacyPolicyHistory,
      captureRequest(request, owner),
    ),
  );
}
