import { giveUpMobileAgentRelease1FieldAction } from '@/services/mobileAgent/bridge';
import { pendingSubmissionsService } from '@/services/submissions';

/** The worker no longer wants what the office has refused. Each entry lies in one of the two. */
export async function giveUpRefused(id: string): Promise<void> {
  await giveUpMobileAgentRelease1FieldAction(id);
  await pendingSubmissionsService.acknowledge(id);
}
