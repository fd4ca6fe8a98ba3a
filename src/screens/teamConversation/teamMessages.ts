/*
 * Describes the pages of teams and messages, and joins a page with the replies stored on the phone
 * into one list. The two sources meet on clientMessageId, so a message that both of them have is
 * shown once. Server statuses and local states share one field, which statusCaption puts into
 * words.
 */
import { WAITING_LABELS } from '@/components/conversations/wording';
import type { WorkerReply } from '@/database/mobileAgentV1';
import { copy } from '@/i18n/copy';

interface ServerPage<Item> {
  page: Item[];
  isDone: boolean;
  continueCursor: string;
}

export interface TeamChannel {
  id: string;
  title: string;
  unreadCount?: number;
}

interface TeamMessage {
  id: string;
  body: string;
  authorName: string;
  authorId: string;
  clientMessageId?: string;
  createdAt: number;
  status: string;
}

export type ChannelPage = ServerPage<TeamChannel>;

export interface TeamMessagesPage extends ServerPage<TeamMessage> {
  viewerId: string;
  canSend: boolean;
  membershipRevision: string;
  title: string;
  memberCount: number;
}

export interface ShownTeamMessage extends Pick<TeamMessage, 'id' | 'body' | 'authorName' | 'createdAt' | 'status'> {
  isOwn: boolean;
  /** Of one that only the phone has. */
  reply?: WorkerReply;
}

/** The server's page, and the worker's own messages that are not on it. Oldest first. */
export function mergeTeamMessages(
  team: TeamMessagesPage | undefined,
  replies: readonly WorkerReply[],
  isFirstPage: boolean,
): ShownTeamMessage[] {
  const served = (team?.page ?? []).map((message) => ({ ...message, isOwn: message.authorId === team?.viewerId }));
  // Only the viewer's own messages can replace a local reply; the server's row then wins, with its
  // status.
  const arrived = new Set(served.filter(({ isOwn }) => isOwn).map(({ clientMessageId }) => clientMessageId));
  // The first page keeps even a finished reply until the server's page contains it, so it does not
  // vanish in between. Older pages leave finished replies out, but show unfinished ones.
  const local = replies
    .filter(({ clientMessageId, state }) => !arrived.has(clientMessageId) && (isFirstPage || state !== 'done'))
    .map((reply) => {
      const { clientMessageId: id, body, createdAt, state: status } = reply;
      return { id, body, createdAt, status, authorName: copy('Tu'), isOwn: true, reply };
    });
  // Equal times fall back to the id, which keeps the order stable between renders.
  return [...served, ...local].sort((one, other) => one.createdAt - other.createdAt || one.id.localeCompare(other.id));
}

export function statusCaption(status: string): string {
  if (status === 'done' || status === 'accepted') return copy('Salvat în grup');
  if (status === 'dead_letter') return copy('Nu s-a trimis');
  return copy(WAITING_LABELS[status] ?? 'Stare necunoscută');
}
