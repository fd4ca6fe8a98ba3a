/*
 * Turns a refused check-in into a local copy of the visit that is already open.
 * suppressTypedCheckInConflict first settles which visit that is, from the typed conflict and the
 * open server entry, and reports the suppression. It then picks one way to mirror the visit and
 * runs it. A successful mirror clears the stored conflict; without one, the conflict is stored
 * through seamlessTracking. Either way the caller gets true and must not treat the refusal as an
 * ordinary failure.
 */
import type { CheckInConflictInfo } from '@/services/offlineSync/syncErrors';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { errorText } from '@/utils/errorText';
import { finiteOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { seamlessTracking } from '../../../seamlessTimeTracking';
import { type Call, findProject, isOpen } from '../call';

export interface ConflictRequest {
  conflict: CheckInConflictInfo | null;
  todayEntry: ServerTimeEntry | null | undefined;
  isExplicitTransition: boolean;
  /**
   * Read for a same-project conflict alone, as the start of the mirrored visit; a conflict with
   * another project takes its start from the active visit.
   */
  decisionTimestampMs?: number;
  triggerReason: string | null;
  reconciliationMode: string | null;
}

/** The visit that stands in the way, as far as anybody has said which it is. */
interface ActiveVisit {
  projectId?: string;
  projectName?: string;
  entryId?: string;
  checkInTs?: number;
}

interface Mirror {
  source: 'server_today_entry' | 'typed_same_project_error' | 'typed_other_project_error';
  projectId?: string;
  projectName?: string;
  entryId?: string | null;
  /**
   * Deferred so that choosing a mirror changes nothing yet; runMirror calls it inside its own try.
   */
  run(): Promise<void>;
}

/**
 * The conflict's own fields win over the server entry, which fills the gaps. With activeProjectId
 * 'B' and no name, the name comes from an open entry for 'B', or else from findProject.
 */
function findActiveVisit(call: Call, conflict: CheckInConflictInfo, open: ServerTimeEntry | null): ActiveVisit {
  const projectId = conflict.activeProjectId ?? open?.projectId;
  // An open entry may belong to another project than the conflict names. If the conflict says 'B'
  // and the entry is for 'A', the name of 'A' must not be attached to 'B'.
  const nameOfEntry = open?.projectId === projectId ? open?.projectName : undefined;
  const nameOfOther = conflict.activeProjectName ?? nameOfEntry ?? (projectId && findProject(call, projectId)?.name);
  return {
    projectId,
    projectName: (conflict.kind === 'same_project' ? call.projectName : nameOfOther) || undefined,
    entryId: conflict.activeEntryId,
    checkInTs: conflict.activeCheckInTs ?? open?.checkIn,
  };
}

function chooseMirror(
  call: Call,
  request: ConflictRequest,
  open: ServerTimeEntry | null,
  active: ActiveVisit,
): Mirror | null {
  // An open server entry takes precedence over the typed error, because it can be handed to
  // reconcileWithServer whole instead of being pieced together.
  if (open) {
    const { projectId, projectName, _id: entryId } = open;
    const run = () => timeTrackingService.reconcileWithServer(open);
    return { source: 'server_today_entry', projectId, projectName, entryId, run };
  }
  const isSameProject = request.conflict?.kind === 'same_project';
  const { projectId, projectName } = isSameProject ? call : active;
  // A session cannot be set without a project id, a project name and a worker, so null sends the
  // caller to store the conflict instead.
  if (!projectId || !projectName || !call.workerId) return null;
  const { workerId, operationId } = call;
  // A start time that finiteOrNull turns into null falls back to the phone's present time; 1000.6
  // would be rounded to 1001.
  const checkInTs = Math.round(
    finiteOrNull(isSameProject ? request.decisionTimestampMs : active.checkInTs) ?? phoneTime.now(),
  );
  const visit = { serverEntryId: active.entryId, checkInTs, operationId };
  return {
    source: isSameProject ? 'typed_same_project_error' : 'typed_other_project_error',
    projectId,
    projectName,
    entryId: active.entryId ?? null,
    run: () => timeTrackingService.setActiveSessionFromServer(projectId, projectName, workerId, visit),
  };
}

/**
 * A failing mirror is reported and answered with false, not thrown, so the caller can still store
 * the conflict.
 */
async function runMirror({ report }: Call, mirror: Mirror): Promise<boolean> {
  const { source: mirrorSource, projectId: resolvedActiveProjectId, entryId: activeEntryId } = mirror;
  const metadata = { mirrorSource, resolvedActiveProjectId, activeEntryId };
  try {
    await mirror.run();
    const details = { ...metadata, resolvedActiveProjectName: mirror.projectName };
    report('server_duplicate_local_mirror_success', 'success', null, details);
    return true;
  } catch (error) {
    const details = { ...metadata, message: errorText(error) };
    report('server_duplicate_local_mirror_failed', 'failure', 'local_mirror_from_server_failed', details);
    return false;
  }
}

/**
 * The backend refused a check-in because a visit is open already: it is shown here as well, in place of an error.
 * False when the refusal was for another reason.
 */
export async function suppressTypedCheckInConflict(call: Call, request: ConflictRequest): Promise<boolean> {
  const { conflict, triggerReason, reconciliationMode } = request;
  // In an explicit transition a visit on another project is left to the caller, who gets false. A
  // same-project conflict is suppressed even then.
  if (!conflict || (conflict.kind === 'other_project' && request.isExplicitTransition)) return false;
  const open = isOpen(request.todayEntry) ? request.todayEntry : null;
  const active = findActiveVisit(call, conflict, open);
  const { projectId: resolvedActiveProjectId, projectName: resolvedActiveProjectName } = active;
  const { entryId: activeEntryId, checkInTs: activeCheckInTs } = active;
  const resolved = { resolvedActiveProjectId, resolvedActiveProjectName, activeEntryId };
  call.report(`server_duplicate_${conflict.kind}_suppressed`, 'info', conflict.code, {
    ...resolved,
    attemptedSiteId: call.site.id,
    attemptedSiteName: call.site.name,
    activeCheckInTs,
    triggerReason,
    reconciliationMode,
  });

  const mirror = chooseMirror(call, request, open, active);
  if (mirror && (await runMirror(call, mirror))) {
    await seamlessTracking.clearSuppressedCheckInConflict();
  } else {
    // The resolved project, name and start overwrite those of the raw conflict, so what is stored
    // includes the details filled in from the server entry.
    await seamlessTracking.noteSuppressedCheckInConflict({
      conflictInfo: {
        ...conflict,
        activeProjectId: resolvedActiveProjectId,
        activeProjectName: resolvedActiveProjectName,
        activeCheckInTs,
      },
      attemptedSiteId: call.site.id,
      operationId: call.operationId,
    });
    const reason = conflict.kind === 'other_project' ? 'missing_server_project_context' : 'mirror_not_required';
    const details = { ...resolved, reason, suppressionPersisted: true };
    call.report('server_duplicate_local_mirror_skipped', 'info', null, details);
  }
  // Runs after both branches, since the mirrored session and the stored conflict have each changed
  // by now.
  call.host.refreshSeamlessState();
  return true;
}
