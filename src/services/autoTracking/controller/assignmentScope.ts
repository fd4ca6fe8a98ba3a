/*
 * Settles which projects count for a worker's automatic attendance, and reduces a project list to
 * a string that can be compared. The first function weighs configuration, bootstrap state and the
 * worker's identity into flags, from which the status loading, empty or ready follows. The second
 * joins one line per project into a signature.
 */
import type { PontajConfigSnapshot } from '@/services/attendanceMode/pontajConfigSnapshot';
import type { PontajMode } from '@/services/attendanceMode/pontajModeService';
import type { BootstrapProject } from '@/services/workerSession/mobileSessionBootstrap';
import { isRealWorker } from '@/store/signedIn';
import type { AssignmentScopeStatus, TrackingInputs } from './types';

/** Which projects the worker is assigned to, as far as that is known. */
export interface AssignmentScope {
  status: AssignmentScopeStatus;
  count: number | null;
  isAwaitingCount: boolean;
  /** By the office, on his projects. */
  isAnswered: boolean;
  isConfirmedEmpty: boolean;
  /** The company assigns nobody: every project counts. */
  isAllProjectsFallback: boolean;
  isStrict: boolean;
  projects: readonly BootstrapProject[];
}

/**
 * One shared array, so that repeated empty results keep the same reference.
 */
const NONE: readonly BootstrapProject[] = [];

export function resolveAssignmentScope(
  { owner, config, bootstrap }: TrackingInputs,
  serviceConfig: Partial<PontajConfigSnapshot>,
  mode: PontajMode | null,
): AssignmentScope {
  // `??` passes over only null and undefined, so an explicit false in `config` wins over true in
  // `serviceConfig`.
  const isStrict =
    config?.strictAssignmentScopeForAutoAttendance ?? serviceConfig.strictAssignmentScopeForAutoAttendance ?? false;
  const count = config?.assignmentScopeCount ?? serviceConfig.assignmentScopeCount ?? null;
  const isAnswered = (bootstrap.isBootstrapV2 || bootstrap.isFallback) && !bootstrap.isLoading;
  const isAssigned = bootstrap.projects.length > 0;
  // Where this is false the status is never "loading", however little has been answered.
  const isRelevant = isRealWorker(owner.workerId) && (mode === 'full_auto' || isStrict);
  const isAwaitingCount = owner.hasToken && isRelevant && count === null;
  const isLoading = isRelevant && (!isAnswered || isAwaitingCount);
  const isConfirmedEmpty = isStrict && isAnswered && !isAssigned;
  // While loading, projects are handed out once the office has answered: with two projects and
  // only the count missing, the status is "loading" and both are returned.
  const isKnown = isLoading ? isAnswered : !isConfirmedEmpty;
  return {
    status: isLoading ? 'loading' : isConfirmedEmpty ? 'empty' : 'ready',
    count,
    isAwaitingCount,
    isAnswered,
    isConfirmedEmpty,
    isAllProjectsFallback: isRelevant && !isStrict && isAnswered && !isAssigned,
    isStrict,
    projects: isKnown ? bootstrap.projects : NONE,
  };
}

/**
 * Rounding hides tiny differences: 44.42680004 and 44.4268 both give "44.426800".
 */
const fixed = (value: number, digits = 6) => Number(value).toFixed(digits);

/**
 * Absent parts become empty strings, so the others keep their places. Worker ids are sorted in a
 * copy, which leaves the project untouched.
 */
function describeProject(project: BootstrapProject): string {
  const { lat, lng, radius, geofenceType, polygon, wakeCircle } = project.location ?? {};
  return [
    project._id,
    project.name,
    lat,
    lng,
    radius,
    geofenceType,
    polygon?.map((point) => `${fixed(point.lat)}:${fixed(point.lng)}`).join(';'),
    wakeCircle && `${fixed(wakeCircle.lat)}:${fixed(wakeCircle.lng)}:${fixed(wakeCircle.radius, 2)}`,
    project.autoCheckInMode,
    project.geofenceEnabled === false ? '0' : '1',
    [...(project.allowedWorkerIds ?? [])].sort().join(','),
  ]
    .map((part) => part ?? '')
    .join('|');
}

/** Changes with whatever decides which sites are watched, and where they lie. */
export function buildProjectScopeSignature(projects: readonly BootstrapProject[]): string {
  // Sorted, so that the same projects in another order give the same signature.
  return projects.map(describeProject).sort().join('||');
}
