import { resolveConvexUrl } from '@/config/convexRuntime';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { attempt } from '@/utils/attempt';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';

/** The native core needs the server's time to know when a worker really came. */
export async function anchorServerTime(): Promise<void> {
  const url = serverTimeOffsetService.hasAnchor() ? undefined : attempt(() => resolveConvexUrl().convexUrl);
  if (url) await serverTimeOffsetService.refreshFromServerDateHeader(url);
  const anchor = serverTimeOffsetService.getAnchorForNativePush();
  if (anchor) attendanceCoreModule.setServerTimeAnchor(anchor.serverWallMs, anchor.elapsedRealtimeMs);
}
