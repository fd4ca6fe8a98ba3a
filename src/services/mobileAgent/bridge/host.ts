import { waitForStoredSession } from '@/store/storedSession';
import { refreshRelease1Context } from '../adapters/contextRefresh';
import { captureRelease1HealthSnapshotContext, collectRelease1HealthSnapshot } from '../adapters/health';
import { presentRelease1InboxItem } from '../adapters/presentation';
import { configureMobileAgentV1, getMobileAgentV1Host, type MobileAgentV1Host } from '../runtime/host';
import type { MobileAgentWakeRequest, MobileAgentWakeResult } from '../runtime/hostTypes';
import { getRelease1Session } from '../session';
import { createMobileAgentRelease1Transport } from '../wire/controlPlane';
import { createMobileAgentRelease1WorkerReplyDrain } from '../wire/replyDelivery';
import type { MobileAgentWire } from '../wire/wire';
import { drainMobileAgentRelease1Media } from './media';

/** The host of this process. Only the first call's wire counts. */
export function ensureMobileAgentRelease1Configured(wire?: MobileAgentWire): MobileAgentV1Host {
  return (
    getMobileAgentV1Host() ??
    configureMobileAgentV1({
      transport: createMobileAgentRelease1Transport(wire),
      getSession: getRelease1Session,
      workerReplyDrain: createMobileAgentRelease1WorkerReplyDrain(wire),
      adapters: {
        refreshContext: refreshRelease1Context,
        presentInboxItem: presentRelease1InboxItem,
        captureHealthSnapshotContext: captureRelease1HealthSnapshotContext,
        collectHealthSnapshot: collectRelease1HealthSnapshot,
      },
    })
  );
}

/** Brings what the office has sent and delivers what waits, media last. */
export async function handleMobileAgentRelease1Wake(
  options: MobileAgentWakeRequest = {},
): Promise<MobileAgentWakeResult> {
  // A push may have started the process, and a notice needs to know whose it is.
  await waitForStoredSession();
  const result = await ensureMobileAgentRelease1Configured().handleWake(options);
  await drainMobileAgentRelease1Media().catch(() => undefined);
  return result;
}
