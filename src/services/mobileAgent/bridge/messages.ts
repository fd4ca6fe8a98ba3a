/*
 * Passes opened notifications and worker replies on to the configured host, and reads a team's
 * replies straight from the local store. Each record or retry asks `host()` anew, while listing
 * goes around the host and needs a session instead. Recording and listing for a team both derive
 * the thread id with `teamThreadId`, so what is recorded for a team is found again under the same
 * thread.
 */
import { mobileAgentV1Store, type WorkerReply } from '@/database/mobileAgentV1';
import { captureFeedOwner } from '@/services/notifications';
import { officeTime } from '@/utils/time';
import type { MobileAgentRecordResult, NotificationOpenedInput, WorkerReplyInput } from '../runtime/hostTypes';
import { getRelease1Session } from '../session';
import { teamThreadId } from '../teamBinding';
import { ensureMobileAgentRelease1Configured as host } from './host';

const TEAM_REPLIES_LISTED = 50;

export async function recordMobileAgentRelease1NotificationOpened(
  opened: NotificationOpenedInput,
): Promise<MobileAgentRecordResult> {
  // The captured owner only fills in for a missing `expectedOwner`, yet without one the call ends
  // with `no_session` even when the input names an owner.
  const worker = captureFeedOwner();
  if (!worker) return { status: 'no_session' };
  return host().recordNotificationOpened({ ...opened, expectedOwner: opened.expectedOwner ?? worker });
}

export const recordMobileAgentRelease1WorkerReply = (reply: Omit<WorkerReplyInput, 'team'>) =>
  host().recordWorkerReply(reply);

export const retryMobileAgentRelease1WorkerReply = (clientMessageId: string) =>
  host().retryWorkerReply(clientMessageId);

interface TeamReply {
  teamId: string;
  membershipRevision: string;
  clientMessageId: string;
  body: string;
}

export function recordMobileAgentRelease1TeamReply({ teamId, membershipRevision, clientMessageId, body }: TeamReply) {
  const team = { id: teamId, membershipRevision };
  return host().recordWorkerReply({
    threadId: teamThreadId(teamId),
    team,
    clientMessageId,
    body,
    occurredAt: officeTime.now(),
  });
}

/** The newest, among which are those that still wait; oldest first. */
export async function listMobileAgentRelease1TeamReplies(teamId: string): Promise<WorkerReply[]> {
  const session = await getRelease1Session();
  if (!session) return [];
  // With 60 replies in the thread, asking for the newest first keeps the last 50 and not the first
  // 50; the reversal below then restores the order of reading.
  const newest = { threadId: teamThreadId(teamId), limit: TEAM_REPLIES_LISTED, newestFirst: true };
  return (await mobileAgentV1Store.listWorkerReplies(session, newest)).reverse();
}
