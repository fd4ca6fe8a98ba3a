/*
 * Prefers the tracking snapshot that was already published, if its refresh time falls in the
 * holder's time on this phone, and otherwise builds one from the live state.
 */
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import {
  buildTrackingDiagnosticSnapshotV2,
  type RawTrackingDiagnostics,
  type TrackingDiagnosticSnapshotV2,
  trackingDiagnosticSnapshotService,
} from '@/services/autoTracking/trackingDiagnosticSnapshotService';
import { isTimeOfHolder, type PhoneHolder } from './phoneHolder';

/** What automatic attendance last published of itself for this worker; put together now where that is nothing yet. */
export async function readTrackingDiagnostics(
  holder: PhoneHolder,
  added: RawTrackingDiagnostics = {},
): Promise<TrackingDiagnosticSnapshotV2> {
  const published = await trackingDiagnosticSnapshotService.getSnapshot();
  if (published && isTimeOfHolder(holder, published.refreshedAt)) return published;
  const live = seamlessTracking.getTrackingHealthStateV2();
  // Later spreads win: the live fields come first, then the same values under the names that the
  // builder takes, then the caller's additions. A sitesCount passed in therefore replaces
  // worksitesLoaded. A published snapshot is returned without these additions.
  return buildTrackingDiagnosticSnapshotV2({
    ...live,
    trackingHealthEffectiveState: live.effectiveState,
    trackingHealthReasons: live.reasonCodes,
    trackingHealthProvider: live.providerRuntime.provider,
    trackingHealthRefreshedAt: live.refreshedAt,
    sitesCount: live.worksitesLoaded,
    ...added,
  });
}
