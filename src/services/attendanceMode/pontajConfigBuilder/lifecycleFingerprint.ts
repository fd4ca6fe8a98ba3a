/*
 * Condenses the worker, the session generation, the day's lifecycle, the sites and some timing
 * values into one text that can be compared for equality. Each site becomes a piece joined with @,
 * the pieces are sorted and joined with |, and the fields follow each other in a fixed sequence
 * with colons between them. Sorting works on copies, so the caller's lists keep their order.
 */
import type { WorkSite } from '#platform/attendanceCore';
import type { AutomationLifecycle } from './types';

type Part = string | number | null | undefined;

export interface RuntimeLifecycle {
  workerId?: string | null;
  sessionGeneration?: number | null;
  automationLifecycle?: Partial<AutomationLifecycle> | null;
  siteSnapshot?: readonly WorkSite[] | null;
  timingFingerprintParts?: readonly Part[];
}

/**
 * An empty list gives an empty text and not the marker, so [] and null lead to different
 * fingerprints.
 */
const sortedText = (list: readonly string[] | null | undefined, whenAbsent: string) =>
  Array.isArray(list) ? [...list].sort().join(',') : whenAbsent;

function describeSite(site: WorkSite): string {
  const { polygon, wakeCircle } = site;
  // The polygon's points stay unsorted, because their order is the outline itself: the same
  // corners in another order are another shape.
  const parts: Part[] = [
    site.runtimeCandidateKey,
    site.candidateId,
    site.role,
    site.targetProjectId ?? 'none',
    site.assignedPriority ?? 'none',
    site.latitude,
    site.longitude,
    site.radius,
    site.geofenceType ?? 'circle',
    Array.isArray(polygon) ? polygon.map((point) => `${point?.lat},${point?.lng}`).join(';') : 'none',
    wakeCircle ? `${wakeCircle.lat},${wakeCircle.lng},${wakeCircle.radius}` : 'wake:none',
  ];
  return parts.map((part) => part ?? '').join('@');
}

/** Changes when the native core has to be configured again, and not when the sites only come in another order. */
export function buildRuntimeLifecycleFingerprint(runtime: RuntimeLifecycle): string {
  const lifecycle = runtime.automationLifecycle;
  const sites = runtime.siteSnapshot ?? [];
  // An empty worker id counts as none, while session generation 0 is kept as 0. Timing parts come
  // last and unsorted, so each is told apart by its position.
  const parts: Part[] = [
    'attendance_runtime_lifecycle_v1',
    runtime.workerId || 'worker:none',
    runtime.sessionGeneration ?? 'session:none',
    lifecycle?.kind ?? 'kind:none',
    lifecycle?.runtimeAuthority ?? 'authority:none',
    lifecycle?.targetProjectId ?? 'project:none',
    lifecycle?.samePlaceStartStop === true ? 'same_place' : 'distinct_places',
    lifecycle?.samePlaceCloseStrategy ?? 'close:none',
    sortedText(lifecycle?.startRuntimeCandidateKeys, 'start:none'),
    sortedText(lifecycle?.endRuntimeCandidateKeys, 'end:none'),
    sortedText(lifecycle?.worksiteRuntimeCandidateKeys, 'worksites:none'),
    sortedText(lifecycle?.blockedReasonCodes, 'blocked:none'),
    sites.length > 0 ? sites.map(describeSite).sort().join('|') : 'sites:none',
    ...(runtime.timingFingerprintParts ?? []).map((part) => part ?? 'none'),
  ];
  return parts.join(':');
}
