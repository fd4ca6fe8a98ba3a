import { resolveConvexUrl } from '@/config/convexRuntime';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { attempt } from '@/utils/attempt';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { answerWithin } from '@/utils/timeLimit';

const WAIT_MS = 4000;

/** Without the server's time the native core records nobody. So a late answer counts, too, though nobody waits for it. */
export async function anchorServerTime(): Promise<void> {
  await answerWithin(learnServerTime(), WAIT_MS);
}

async function learnServerTime(): Promise<void> {
  const url = serverTimeOffsetService.hasAnchor() ? undefined : attempt(() => resolveConvexUrl().convexUrl);
  if (url) await serverTimeOffsetService.refreshFromServerDateHeader(url);
  const anchor = serverTimeOffsetService.getAnchorForNativePush();
  if (anchor) attendanceCoreModule.setServerTimeAnchor(anchor.serverWallMs, anchor.elapsedRealtimeMs);
}
