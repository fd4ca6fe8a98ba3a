/*
 * Builds one list out of the worker's local rows and the server's messages. Rows written before
 * the server had named their thread are first moved to the id known today: office rows to
 * `composeThreadId`, rows about a subject to the thread that `SubjectThreads` finds. Each thread
 * is then merged by itself, its keys get a prefix, and all entries are sorted together. Filing
 * also records what threads are about, so photos and texts must be filed before the first merge
 * asks for a subject.
 */
import type { FieldAction, FieldSubject, MediaManifest } from '@/database/mobileAgentV1';
import { clientIdOf, inOrderOfTime } from './entries';
import { readConversationMediaSubject } from './mediaTarget';
import { mergeWorkerConversationMessages } from './thread';
import { isSameSubject, isTeamThread, localThreadId, OFFICE_THREAD_ID } from './threadIds';
import type { ConversationContext, ConversationMessage, ConversationSources, RemoteConversationMessage } from './types';

export interface OfficeConversationSources extends Required<ConversationSources> {
  /** The backend's id of the office thread, once it is known. */
  composeThreadId: string | null;
}

/** Finds the thread of a message that was written about a subject, and remembers what each thread is about. */
class SubjectThreads {
  private readonly subjects = new Map<string, ConversationContext>();

  constructor(private readonly remote: readonly RemoteConversationMessage[]) {
    // When messages of one thread carry different contexts, the last in the list wins.
    for (const { threadId, context } of remote) if (context) this.subjects.set(threadId, context);
  }

  subjectOf(threadId: string): ConversationContext | undefined {
    return this.subjects.get(threadId);
  }

  file(subject: FieldSubject & { title?: string }, isItsCopy: (message: RemoteConversationMessage) => boolean): string {
    // Goes from the surest source to the weakest: the thread of the server's copy, a thread known
    // to be about the subject, then the local id. For 'wall' that is 'local:task:wall' until a
    // message about it arrives from 'wall thread'.
    const threadId =
      this.remote.find(isItsCopy)?.threadId ??
      [...this.subjects].find(([, known]) => isSameSubject(known, subject))?.[0] ??
      localThreadId(subject);
    // A known context is kept, so a local row does not overwrite the server's title.
    if (!this.subjects.has(threadId)) this.subjects.set(threadId, { ...subject, title: subject.title ?? '' });
    return threadId;
  }
}

function fileManifest(manifest: MediaManifest, threads: SubjectThreads): MediaManifest {
  const subject = readConversationMediaSubject(manifest.metadata.conversationSubject);
  // Only a medium under its subject's own local id is moved; one from an office, team or server
  // thread stays where it is.
  if (!subject || localThreadId(subject) !== manifest.threadId) return manifest;
  const isItsCopy = ({ context, messageId, clientMessageId }: RemoteConversationMessage) =>
    isSameSubject(context, subject) &&
    (messageId === manifest.serverMessageId || clientMessageId === manifest.clientMessageId);
  return { ...manifest, threadId: threads.file(subject, isItsCopy) };
}

function fileAction(action: FieldAction, threads: SubjectThreads): { action: FieldAction; threadId: string } {
  // The server's id settles the match alone, while an equal client id counts only together with
  // the same subject.
  const isItsCopy = ({ context, messageId, clientMessageId }: RemoteConversationMessage) =>
    messageId === action.canonicalEntityId ||
    (isSameSubject(context, action.subject) && clientMessageId === clientIdOf(action));
  return { action, threadId: threads.file(action.subject, isItsCopy) };
}

/** All the worker's threads with the office as one list. Team threads are no part of it. */
export function mergeOfficeConversationMessages(sources: OfficeConversationSources): ConversationMessage[] {
  const { inbox, remote } = sources;
  const officeThreadId = sources.composeThreadId || OFFICE_THREAD_ID;
  const intoOfficeThread = <Item extends { threadId: string }>(item: Item): Item =>
    item.threadId === OFFICE_THREAD_ID ? { ...item, threadId: officeThreadId } : item;

  const threads = new SubjectThreads(remote);
  // Comes before the texts because a photo's subject may bring a title, and the first row filed
  // for an unknown thread decides what is remembered of it. In the other order the thread would
  // keep an empty title.
  const mediaManifests = sources.mediaManifests.map((manifest) => intoOfficeThread(fileManifest(manifest, threads)));
  const texts = sources.fieldActions
    .filter(({ actionType }) => actionType === 'conversation_text')
    .map((action) => fileAction(action, threads));
  const replies = sources.replies.map(intoOfficeThread);

  const threadIds = new Set(
    [...inbox, ...replies, ...mediaManifests, ...remote, ...texts].map((item) => item.threadId),
  );
  if (officeThreadId !== OFFICE_THREAD_ID) threadIds.delete(OFFICE_THREAD_ID);

  const mergeThread = (threadId: string): ConversationMessage[] => {
    const subject = threads.subjectOf(threadId);
    // Only the texts are narrowed down here, since their thread was worked out above and is not
    // part of the action. The other lists go in whole, and the merge picks the thread's rows by
    // `threadId`.
    const fieldActions = texts.filter((text) => text.threadId === threadId).map(({ action }) => action);
    // Tells the two ways of retrying apart within one thread: the text x gets 'field', the photo p
    // beside it 'reply'.
    const sentAsActions = new Set<string | null>(fieldActions.map(clientIdOf));
    // A key names what the thread is about, not the id that it has today.
    const plainPrefix = threadId === officeThreadId ? OFFICE_THREAD_ID : threadId;
    // 'local:task:wall' and the later 'wall thread' both give 'subject:task:wall', and the office
    // thread keeps its local name after it becomes 't'. With today's id in the prefix, the keys
    // would change at that moment.
    const prefix = subject ? `subject:${subject.subjectType}:${subject.subjectId}` : plainPrefix;
    const thread = { threadId, subject, inbox, replies, remote, fieldActions, mediaManifests };
    return mergeWorkerConversationMessages(thread).map((entry) => ({
      ...entry,
      key: `${prefix}:${entry.key}`,
      context: entry.context ?? subject ?? null,
      retryKind: sentAsActions.has(entry.clientMessageId) ? 'field' : 'reply',
    }));
  };
  // The merged threads are joined one after the other, so their own order is not enough and the
  // whole list is sorted again.
  return inOrderOfTime([...threadIds].filter((id) => id && !isTeamThread(id)).flatMap(mergeThread));
}
