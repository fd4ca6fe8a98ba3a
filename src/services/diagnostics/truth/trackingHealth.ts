import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import {
  buildTrackingDiagnosticSnapshotV2,
  type RawTrackingDiagnostics,
  type TrackingDiagnosticSnapshotV2,
  trackingDiagnosticSnapshotService,
} from '@/services/autoTracking/trackingDiagnosticSnapshotService';

/** What automatic attendance last published of itself; put together now where it has not yet published anything. */
export async function readTrackingDiagnostics(added: RawTrackingDiagnostics): Promise<TrackingDiagnosticSnapshotV2> {
  const published = await trackingDiagnosticSnapshotService.getSnapshot();
  if (published) return published;
  const live = seamlessTracking.getTrackingHealthStateV2();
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
