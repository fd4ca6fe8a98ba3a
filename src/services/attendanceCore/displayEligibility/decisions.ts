import type { AttendanceCoreUiProjection, PrivacySensingPermission } from '#platform/attendanceCore';
import type { PontajConfig } from '@/services/attendanceMode/pontajModeService';
import { finiteOrNull, recordsOf } from '@/utils/plainData';
import { type AttendancePrivacyReason, resolveAttendancePrivacyEligibility } from '../privacyPolicy';
import type { OwnedPrivacyEligibility } from '../sensingPrivacy';
import { isPermissionOfSession } from '../sensingPrivacy/nativePermission';

type Projection = AttendanceCoreUiProjection | null | undefined;

export interface NativeDisplayOwner {
  companyId: string | null;
  workerId: string | null;
}

export interface NativeDisplayContext {
  owner: NativeDisplayOwner;
  sessionGeneration: number | null;
  consent: boolean;
  config: Pick<PontajConfig, 'privacyPolicy' | 'privacyDutyStop'>;
  /** By the privacy clock. */
  now: number;
}

/** May the worker's position be shown to the worker, and until when? */
export interface DisplayEligibility extends Omit<OwnedPrivacyEligibility, 'reason'> {
  reason: AttendancePrivacyReason | 'display_owner_unavailable';
  /** The sign-in, where the display does not rest on a native permission. */
  displayGeneration?: number | null;
}

export interface NativeDisplayFix {
  latitude: number;
  longitude: number;
  ageMs: number;
  accuracyM?: number | null;
  speedMps?: number | null;
  /** When it was taken, by the privacy clock. */
  at: number;
}

export const FIX_LIFE_MS = 60_000;

/** The core does not sense, for no other reason than that no session is open. */
function isIdle(permission: PrivacySensingPermission): boolean {
  return permission.allowed === false && permission.reason === 'no_active_session';
}

/** The project whose hours govern the display; null when there is none, or more than one. */
export function getPontajNativeDisplayProject(
  projection: Projection,
  owner: NativeDisplayOwner,
  nativeSites?: readonly Record<string, unknown>[] | null,
): string | null {
  const permission = projection?.privacySensingPermission;
  if (permission?.companyId !== owner.companyId || permission?.workerId !== owner.workerId) return null;
  const liveSiteId = permission?.reason === 'no_active_session' ? projection?.liveGpsCandidateSiteId : null;
  const candidate = permission?.projectId || liveSiteId;
  if (!candidate) return null;
  const projects = recordsOf(nativeSites)
    .filter((site) => [site.siteId, site.runtimeCandidateKey, site.candidateId].includes(candidate))
    .map(({ projectId }) => projectId)
    .filter((projectId): projectId is string => typeof projectId === 'string' && projectId !== '');
  const distinct = [...new Set(projects)];
  return distinct.length > 1 ? null : (distinct[0] ?? candidate);
}

/** The core's permission, when it was given to this worker, in this sign-in, under the policy that holds now. */
function permissionForOwner(projection: Projection, context: NativeDisplayContext): PrivacySensingPermission | null {
  const { owner, sessionGeneration, consent, config, now } = context;
  const permission = projection?.privacySensingPermission;
  const evaluatedAt = finiteOrNull(permission?.evaluatedAt);
  const isOwned =
    consent &&
    Boolean(owner.companyId && owner.workerId) &&
    permission?.companyId === owner.companyId &&
    permission?.workerId === owner.workerId &&
    Number(sessionGeneration) > 0 &&
    isPermissionOfSession(permission, owner.companyId, owner.workerId, sessionGeneration) &&
    permission.policyRevision === config.privacyPolicy?.revision &&
    evaluatedAt !== null &&
    evaluatedAt > 0 &&
    evaluatedAt <= now &&
    Number.isFinite(now);
  return isOwned ? permission : null;
}

/** While the core is idle and nothing is unsettled, the published hours decide in its place. */
export function resolvePontajNativeDisplayEligibility(
  input: NativeDisplayContext & {
    projection: Projection;
    /** What the sensing rules say for the display project. */
    base: DisplayEligibility;
    nativeSites?: readonly Record<string, unknown>[] | null;
  },
): DisplayEligibility {
  const { projection, base, owner, config, now, nativeSites } = input;
  const permission = permissionForOwner(projection, input);
  if (!permission) {
    return { ...base, allowed: false, interval: null, cutoffAt: null, reason: 'display_owner_unavailable' };
  }
  if (permission.allowed === true) return base;
  const isSettled =
    !projection?.pendingCheckOut &&
    projection?.nativeMaterializationState !== 'stalled' &&
    projection?.blockingReasonCode !== 'restore_hold' &&
    projection?.blockingReasonCode !== 'recovery_hold';
  if (!isIdle(permission) || !isSettled) return { ...base, allowed: false };

  const signedIn = { companyId: owner.companyId!, workerId: owner.workerId! };
  const published = resolveAttendancePrivacyEligibility(config.privacyPolicy, {
    ...signedIn,
    at: now,
    projectId: getPontajNativeDisplayProject(projection, owner, nativeSites),
    dutyStop: config.privacyDutyStop,
  });
  return { ...base, ...published, ...signedIn, revision: config.privacyPolicy?.revision ?? null };
}

/** Two displays with the same key may stand for one another; null where nothing may be displayed. */
export function pontajDisplayEligibilityKey(eligibility: DisplayEligibility | null | undefined): string | null {
  const { allowed, companyId, workerId, revision, displayGeneration, interval, cutoffAt } = eligibility ?? {};
  if (!allowed || !companyId || !workerId || !revision || !interval || !Number.isFinite(cutoffAt)) return null;
  const { id, projectId, dutyId, continuationOperationId } = interval;
  return JSON.stringify([
    companyId,
    workerId,
    revision,
    displayGeneration,
    id,
    projectId,
    dutyId,
    continuationOperationId,
    cutoffAt,
  ]);
}

/** The core's last position, when it is fresh and was taken inside the hours in which it may be displayed. */
export function getPontajNativeDisplayFix(
  projection: Projection,
  eligibility: DisplayEligibility,
  now?: number,
): NativeDisplayFix | null {
  const permission = projection?.privacySensingPermission;
  const { interval, cutoffAt } = eligibility;
  if (!permission || !interval || cutoffAt === null || !pontajDisplayEligibilityKey(eligibility)) return null;
  const idle = isIdle(permission);
  const isPermitted =
    (permission.allowed === true || idle) &&
    Boolean(permission.generation) &&
    permission.companyId === eligibility.companyId &&
    permission.workerId === eligibility.workerId &&
    permission.policyRevision === eligibility.revision;

  const fix = projection?.lastEvaluatedFix;
  const [latitude, longitude, ageMs] = [fix?.latitude, fix?.longitude, fix?.ageMs].map(finiteOrNull);
  const evaluatedAt = finiteOrNull(permission.evaluatedAt) ?? 0;
  if (!isPermitted || latitude == null || longitude == null || ageMs == null || evaluatedAt <= 0) return null;

  const at = evaluatedAt - ageMs;
  const reference = now ?? evaluatedAt;
  const isFresh = ageMs >= 0 && ageMs <= FIX_LIFE_MS && reference >= evaluatedAt && reference - at <= FIX_LIFE_MS;
  const isInside = interval.startTsUtc <= at && at < cutoffAt;
  if (!isFresh || !isInside || !(idle || isInPermittedWindow(permission, interval, at))) return null;
  return { ...fix, latitude, longitude, ageMs, at };
}

function isInPermittedWindow(
  permission: PrivacySensingPermission,
  interval: NonNullable<DisplayEligibility['interval']>,
  at: number,
): boolean {
  const [startsAt, endsAt, cutoffAt] = [permission.startTsUtc, permission.endTsUtc, permission.cutoffAt].map(
    finiteOrNull,
  );
  return (
    permission.projectId === interval.projectId &&
    permission.intervalId === interval.id &&
    (permission.dutyId ?? null) === (interval.dutyId ?? null) &&
    startsAt != null &&
    endsAt != null &&
    cutoffAt != null &&
    startsAt <= at &&
    at < Math.min(endsAt, cutoffAt)
  );
}
