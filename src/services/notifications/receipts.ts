import { wasJudged } from '@/services/foundation/callFailure';
import { callNow } from '@/services/foundation/callNow';
import type { CompleteSession } from '@/store/signedIn';
import { isRecord, trimmedOrNull } from '@/utils/plainData';
import { feedOwnerKey, notificationFeed } from './feed';
import type { NotificationReceiptTarget } from './types';

type Target = NotificationReceiptTarget | null | undefined;
type AgentMessage = Omit<Extract<NotificationReceiptTarget, { kind: 'mobile_agent_message' }>, 'kind'>;

let recordAgentOpened: ((opened: AgentMessage) => unknown) | undefined;

/** The agent that tells the office which of its messages were opened, handed over at the start of the application. */
export function registerAgentOpenedRecorder(record: (opened: AgentMessage) => unknown): void {
  recordAgentOpened = record;
}

const filled = (value: unknown): string | undefined => (trimmedOrNull(value) === null ? undefined : (value as string));

/** What opening a tapped notice confirms; null for one that confirms nothing. */
export function receiptTargetFromPushData(data: unknown): NotificationReceiptTarget | null {
  if (!isRecord(data)) return null;
  const [messageId, commandId, threadId] = [data.messageId, data.commandId, data.threadId].map(filled);
  if (!messageId) return null;
  if (data.receiptKind === 'worker_announcement') {
    return { kind: 'worker_announcement', messageId, ...(commandId && { commandId }) };
  }
  if (data.receiptKind === 'mobile_agent_message' && commandId) {
    return { kind: 'mobile_agent_message', messageId, commandId, ...(threadId && { threadId }) };
  }
  return null;
}

/** Those on their way: what comes meanwhile sends none of them again. */
const telling = new Map<string, Promise<boolean>>();

/** Whether the server now knows that the worker has read it. Never rejects. */
export async function syncNotificationRead(target: Target, worker: CompleteSession): Promise<boolean> {
  if (target?.kind !== 'worker_announcement') return false;
  const { messageId } = target;
  const key = JSON.stringify([feedOwnerKey(worker), messageId]);
  const told = telling.get(key) ?? tellRead(messageId, worker).finally(() => telling.delete(key));
  telling.set(key, told);
  return told;
}

async function tellRead(messageId: string, worker: CompleteSession): Promise<boolean> {
  const confirm = () => notificationFeed.confirmReadTold(messageId, worker);
  try {
    await callNow(worker, 'workerAnnouncements:markReadForSession', { announcementId: messageId });
  } catch (error) {
    // Of one that it has withdrawn the office wants to hear nothing more.
    if (wasJudged(error)) await confirm();
    return false;
  }
  await confirm();
  return true;
}

/** For what was read while nobody answered. */
export async function syncEarlierReads(worker: CompleteSession): Promise<void> {
  const items = await notificationFeed.listNotifications(worker);
  const untold = items.filter(({ read, isReadTold }) => read && !isReadTold);
  await Promise.all(untold.map(({ receiptTarget }) => syncNotificationRead(receiptTarget, worker)));
}

async function tellAgent(target: Target): Promise<boolean> {
  if (target?.kind !== 'mobile_agent_message') return false;
  const { kind, ...opened } = target;
  try {
    const answer = await recordAgentOpened?.(opened);
    return answer === true || (isRecord(answer) && ['recorded', 'completed'].includes(String(answer.status)));
  } catch {
    return false;
  }
}

/** Tells the sender that the worker has opened it. Never rejects. */
export async function recordNotificationOpened(target: Target, worker: CompleteSession) {
  const [agentOpenRecorded, serverReadRecorded] = await Promise.all([
    tellAgent(target),
    syncNotificationRead(target, worker),
  ]);
  return { serverReadRecorded, agentOpenRecorded };
}
