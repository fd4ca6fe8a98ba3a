/*
 * Decides whether a worker may record an arrival without a position, and words the notice he sees
 * while automatic location is paused. The decision runs a request through an ordered list of
 * obstacles, then matches the candidate projects with the scope of his assignments, and ends in
 * one project with fixed options or in one reason for refusal. The notice is worked out
 * separately, from the published policy, the eligibility and the blocking code. No state is kept
 * here between calls; the clock is read to see whether a scope has run out.
 */
import { normalizeAttendancePrivacyPolicy } from '@/services/attendanceCore/privacyPolicy';
import type { ManualAttendanceScope } from '@/services/attendanceMode/assignedProjectScope';
import { resolveManualSelfCheckPolicy } from '@/services/attendanceMode/manualSelfCheckPolicy';
import type { PontajConfig } from '@/services/attendanceMode/pontajModeService';
import type { ReadState } from '@/services/foundation/readState';
import { isSameOwner } from '@/store/authStore';
import { firstText, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { officeTime } from '@/utils/time';

/**
 * Either id may be missing or blank; identify then treats the whole owner as unknown.
 */
export interface AttendanceOwner {
  companyId?: string | null;
  workerId?: string | null;
}

export interface RescueProject {
  projectId: string;
  projectName: string;
}

/** What the check-in is told of a rescue. */
export interface ManualRescueOptions {
  manualSource: 'manual_no_gps';
  manualOverride: true;
  missingGps: true;
  supervisorReviewRequired: true;
  locationUnavailableReason: 'privacy_sensing_paused';
  gpsAccuracyAtCheckin: null;
}

/**
 * In the order in which OBSTACLES checks them. The last one is also given after that list, when no
 * project fits.
 */
type RefusalReason =
  | 'owner_changed'
  | 'read_only'
  | 'attendance_unavailable'
  | 'ios_manual_no_gps_unsupported'
  | 'manual_disabled'
  | 'gps_required'
  | 'evidence_required'
  | 'assignment_unavailable';

export type ManualRescueDecision =
  | { allowed: true; reason: 'manual_review_required'; project: RescueProject; options: ManualRescueOptions }
  | { allowed: false; reason: RefusalReason; project: null; options: null };

export interface PrivacyPauseNotice {
  title: string;
  body: string;
  /** The company has published no hours for the worker. */
  missingSchedule: boolean;
}

/** Also a colleague may stand before a phone onto which somebody's attendance is being moved. */
export const RESTORE_HOLD_MESSAGE = 'Pontajul rămâne în pauză pe acest telefon până închei recuperarea sau anularea.';

/** Reasons for which no position is taken, and the worker should know that this is meant so. */
const PAUSE_REASONS = [
  'policy_unavailable',
  'owner_mismatch',
  'policy_expired',
  'outside_authorized_window',
  'duty_stopped',
  'native_continuation_required',
];

const RESCUE_OPTIONS: ManualRescueOptions = {
  manualSource: 'manual_no_gps',
  manualOverride: true,
  missingGps: true,
  supervisorReviewRequired: true,
  locationUnavailableReason: 'privacy_sensing_paused',
  gpsAccuracyAtCheckin: null,
};

/**
 * Both ids must be left after trimming: 'firma-1' with a worker id of ' ' gives null.
 */
function identify({ companyId, workerId }: AttendanceOwner): { companyId: string; workerId: string } | null {
  const owner = { companyId: trimmedOrNull(companyId), workerId: trimmedOrNull(workerId) };
  return owner.companyId && owner.workerId ? { companyId: owner.companyId, workerId: owner.workerId } : null;
}

/**
 * A scope without validUntil has no time limit. Null, NaN or a fraction there is not a safe
 * integer and makes the scope invalid, and a validUntil equal to the present moment has already
 * run out.
 */
function isValidFor(scope: ManualAttendanceScope, owner: AttendanceOwner): boolean {
  const { source, kind, projectIds, validUntil } = scope;
  return (
    isSameOwner(scope, owner) &&
    source === 'authenticated_worker_snapshot' &&
    ['assigned', 'company'].includes(kind) &&
    Array.isArray(projectIds) &&
    (validUntil === undefined || (Number.isSafeInteger(validUntil) && validUntil > officeTime.now()))
  );
}

/** Where the worker may record an arrival that no position proves: at his own projects, as the server named them. */
export function getPontajManualRescueProjects(
  candidates: readonly PlainRecord[],
  owner: AttendanceOwner,
  scope: ManualAttendanceScope | null | undefined,
): RescueProject[] {
  const identified = identify(owner);
  if (!identified || !scope || !isValidFor(scope, identified)) return [];
  // An id with blanks around it is dropped, not repaired: ' yard' does not open the project
  // 'yard'.
  const allowedIds = new Set(scope.projectIds.filter((id) => trimmedOrNull(id) === id));
  const found = new Map<string, RescueProject>();
  for (const candidate of candidates) {
    // Candidates come in several shapes, with the id under one of three keys and the company under
    // one of two.
    const projectId = firstText(candidate._id, candidate.convex_id, candidate.id);
    const projectName = trimmedOrNull(candidate.name);
    const isOwn = firstText(candidate.companyId, candidate.company_id) === identified.companyId;
    // The company is compared although the scope lists the ids, so that a candidate with an
    // allowed id from another company is not offered. Of two candidates with the same id the first
    // usable one stays, even if the later one has another name.
    if (!projectId || !projectName || !isOwn || !allowedIds.has(projectId) || found.has(projectId)) continue;
    found.set(projectId, { projectId, projectName });
  }
  // A Map keeps the order of insertion, so the projects follow the candidates. The decision relies
  // on this when it takes the first.
  return [...found.values()];
}

/** Tells the worker that no position is taken at the moment, and why; null while nothing is paused. */
export function resolvePontajPrivacyPause(state: {
  config: Partial<Pick<PontajConfig, 'privacyPolicy'>> | null | undefined;
  owner: AttendanceOwner;
  /** Of the settings. */
  configState?: ReadState;
  eligibility: { allowed: boolean; reason: string };
  blockingReasonCode?: string | null;
}): PrivacyPauseNotice | null {
  const { allowed, reason } = state.eligibility;
  const published = state.config?.privacyPolicy ?? null;
  const policy = normalizeAttendancePrivacyPolicy(published);
  // A policy that belongs to somebody else must not vouch for this worker's hours. It is still
  // published, though, so it does not count as a missing schedule.
  const ownPolicy = policy && isSameOwner(policy, state.owner) ? policy : null;
  // Settings that could not be read do not show whether hours were published. Without this case
  // the worker would be told that his company published none.
  const isUnread = published === null && state.configState === 'error';
  const missingSchedule = !isUnread && (published === null || ownPolicy?.intervals.length === 0);
  const isPaused = state.blockingReasonCode === 'privacy_sensing_paused' || PAUSE_REASONS.includes(reason);
  const isHeld = state.blockingReasonCode === 'restore_hold';
  // A restore hold, unread settings and a missing schedule raise the notice even when the
  // eligibility allows. A pause reason does so only when it refuses: allowed together with
  // 'privacy_sensing_paused' gives null if his hours are published.
  if (!isHeld && !isUnread && !missingSchedule && (allowed || !isPaused)) return null;

  // The first row that applies wins, so a restore hold hides a missing schedule. Expired hours
  // skip the row about the authorised hours and reach the last one, which applies in any case;
  // find therefore has a result.
  const bodies: [boolean, string][] = [
    [isHeld, RESTORE_HOLD_MESSAGE],
    [missingSchedule, 'Firma nu a publicat programul.'],
    [reason === 'duty_stopped', 'Ai oprit colectarea locației. Pontajul salvat rămâne păstrat.'],
    [ownPolicy !== null && reason !== 'policy_expired', 'Locația se colectează numai în programul autorizat de firmă.'],
    [true, 'Nu putem verifica acum programul publicat. Localizarea automată rămâne oprită.'],
  ];
  const [, body] = bodies.find(([applies]) => applies)!;
  return { title: 'Localizare automată în pauză', body, missingSchedule };
}

export interface ManualRescueRequest {
  /** For whom the screen acts. */
  owner: AttendanceOwner;
  /** Who is signed in now. */
  currentOwner: AttendanceOwner;
  /**
   * Has to be above zero and equal to the generation of the scope, or the assignment counts as
   * unavailable.
   */
  currentSessionGeneration: number | null | undefined;
  readOnly: boolean;
  /** The screen knows by now whether a visit is open. */
  hydrated: boolean;
  active: boolean;
  platform: 'android' | 'ios';
  config: Partial<PontajConfig> | null | undefined;
  assignmentScope?: ManualAttendanceScope | null;
  candidates: readonly PlainRecord[];
  /**
   * Left out, null or empty, it means the first project found.
   */
  projectId?: string | null;
}

/** In this order: the first that stands in the way gives the reason. */
const OBSTACLES: readonly { reason: RefusalReason; stands(request: ManualRescueRequest): boolean }[] = [
  {
    reason: 'owner_changed',
    // An incomplete owner is refused here even when the current owner is incomplete in the same
    // way.
    stands: ({ owner, currentOwner }) => identify(owner) === null || !isSameOwner(owner, currentOwner),
  },
  { reason: 'read_only', stands: ({ readOnly }) => readOnly },
  { reason: 'attendance_unavailable', stands: ({ hydrated, active }) => !hydrated || active },
  { reason: 'ios_manual_no_gps_unsupported', stands: ({ platform }) => platform === 'ios' },
  {
    reason: 'manual_disabled',
    // Only an explicit false for allowWorkerOverride forbids; a missing setting does not.
    stands: ({ config }) => !resolveManualSelfCheckPolicy(config).canSelfClock || config?.allowWorkerOverride === false,
  },
  { reason: 'gps_required', stands: ({ config }) => config?.mode === 'gps_required' || config?.gpsRequired === true },
  { reason: 'evidence_required', stands: ({ config }) => Boolean(config?.requirePhoto || config?.requireNotes) },
  {
    reason: 'assignment_unavailable',
    // A scope read under generation 3 is refused once the session is at 4. The comparison with
    // zero also stops a missing generation that would equal one missing in the scope.
    stands: ({ assignmentScope, currentSessionGeneration: generation }) =>
      !assignmentScope || assignmentScope.sessionGeneration !== generation || !(generation > 0),
  },
];

/** Whether an arrival may be recorded without a position, to be looked at by a supervisor. */
export function resolvePontajManualRescue(request: ManualRescueRequest): ManualRescueDecision {
  const refuse = (reason: RefusalReason) => ({ allowed: false, reason, project: null, options: null }) as const;
  const obstacle = OBSTACLES.find(({ stands }) => stands(request));
  if (obstacle) return refuse(obstacle.reason);

  const { candidates, currentOwner, assignmentScope, projectId } = request;
  // The obstacles have established that currentOwner matches the screen's owner and that a scope
  // exists. Whether that scope is his and still valid is checked in this call, which gives an
  // empty list if not.
  const projects = getPontajManualRescueProjects(candidates, currentOwner, assignmentScope);
  // A project that was asked for is not exchanged for another: if it is not among those found, the
  // answer is a refusal.
  const project = projectId ? projects.find((one) => one.projectId === projectId) : projects[0];
  if (!project) return refuse('assignment_unavailable');
  // Copied, so that a caller who changes his options does not change those of later decisions.
  return { allowed: true, reason: 'manual_review_required', project, options: { ...RESCUE_OPTIONS } };
}
