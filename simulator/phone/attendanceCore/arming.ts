/*
 * Decides which work sites are to be watched and notes the result as evidence. Automatic mode, the
 * foreground permission and location services must all be on; otherwise the list is empty and
 * nothing is noted. Both exported steps read the owner's open session afresh, so a check-in or
 * check-out changes the order at the next call.
 */
import type { Site } from './configuration';
import type { CoreParts } from './parts';

/** Android watches no more places than this for one application. */
const MOST_ARMED_SITES = 100;

export function mayArm({ configuration, surroundings }: CoreParts): boolean {
  const { foreground, locationServices } = surroundings.permissions();
  return configuration.isAutomatic && foreground && locationServices;
}

/** The site of the open visit comes first: a departure from there must not be missed. */
export function armedSites(core: CoreParts): Site[] {
  if (!mayArm(core)) return [];
  const { configuration, attendance } = core;
  const openProjectId = attendance.openSession(configuration.owner)?.projectId;
  // The open visit's project gets -1, ahead of priorities from 0 up. With 130 sites, 100 stay and
  // 30 are reported as omitted.
  const rank = ({ projectId, priority }: Site) => (projectId === openProjectId ? -1 : priority);
  return [...configuration.sites].sort((one, other) => rank(one) - rank(other)).slice(0, MOST_ARMED_SITES);
}

export function recordArming(core: CoreParts): void {
  if (!mayArm(core)) return;
  const { configuration, attendance, evidence } = core;
  const armed = armedSites(core);
  const omittedCandidateCount = configuration.sites.length - armed.length;
  const session = attendance.openSession(configuration.owner);
  evidence.note('attendance_geofence_arm_success', {
    siteIds: armed.map(({ siteId }) => siteId),
    activeSessionSiteId: session?.projectId ?? null,
    armedCount: armed.length,
    overflow: omittedCandidateCount > 0,
    geofenceOverflow: omittedCandidateCount > 0,
    omittedCandidateCount,
    rankingSource: session ? 'active_session' : 'assigned_priority',
  });
}
