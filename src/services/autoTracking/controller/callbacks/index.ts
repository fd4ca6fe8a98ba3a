/*
 * Assembles the callbacks through which the tracking engine asks for check-ins and check-outs and
 * tells of sites entered and left. Check-ins and check-outs go on to their own modules together
 * with the shared scope. A confirmed activity, or an exit in semi-automatic mode, becomes a
 * geofence event for the mode service, and the host is refreshed afterwards.
 */
import type { WorkSite } from '#platform/attendanceCore';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { resolveWorkSiteProjectId, resolveWorkSiteProjectName } from '@/services/attendanceCore/workSites';
import { type PontajGeofenceEvent, pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { either } from '@/utils/either';
import { phoneTime } from '@/utils/time';
import type { SeamlessTrackingCallbacks } from '../../seamlessTimeTracking';
import { type CallbackScope, isOpen } from './call';
import { onAutoCheckIn } from './onAutoCheckIn';
import { onAutoCheckOut } from './onAutoCheckOut';
import { onManualCheckIn } from './onManualCheckIn';

export type { CallbackHost, CallbackScope, SeamlessCallbackContext, SeamlessCallbackResult } from './call';

/**
 * The site's own id and name step in where no project can be resolved. The time is that of the
 * call.
 */
function geofenceEvent(site: WorkSite, isEntering: boolean): PontajGeofenceEvent {
  return {
    projectId: resolveWorkSiteProjectId(site) ?? site.id,
    projectName: resolveWorkSiteProjectName(site) ?? site.name,
    latitude: site.latitude,
    longitude: site.longitude,
    isEntering,
    timestamp: phoneTime.now(),
  };
}

/** By which the tracking engine puts attendance on record. */
export function createSeamlessCallbacks(scope: CallbackScope) {
  const { host } = scope;
  return {
    isAlreadyCheckedIn: either(
      isOfflineV2Enabled,
      () => timeTrackingService.isCheckedIn(),
      () => timeTrackingService.isCheckedIn() || isOpen(host.todayEntry()),
    ),
    onAutoCheckIn: (site, context) => onAutoCheckIn(scope, site, context),
    onManualCheckIn: (site, context) => onManualCheckIn(scope, site, context),
    onAutoCheckOut: (site, hoursWorked, context) => onAutoCheckOut(scope, site, hoursWorked, context),
    // Entering alone reports no geofence event; that waits for `onActivityConfirmed`.
    onEnter: () => host.refreshSeamlessState(),
    async onActivityConfirmed(site: WorkSite) {
      // Awaited so that the refresh comes after the entry has been handled; if handling it fails,
      // the refresh is skipped.
      await pontajModeService.handleGeofenceEntry(geofenceEvent(site, true));
      host.refreshSeamlessState();
    },
    async onExit(site: WorkSite) {
      // Read at the moment of leaving, so a change of mode during the visit counts.
      const isSemiAutomatic = pontajModeService.getConfig().mode === 'semi_auto';
      if (isSemiAutomatic) await pontajModeService.handleGeofenceExit(geofenceEvent(site, false));
      host.refreshSeamlessState();
    },
  } satisfies SeamlessTrackingCallbacks;
}
