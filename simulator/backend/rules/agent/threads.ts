/*
 * Keeps the conversations between workers and the office: it finds or begins the thread for a
 * destination, stores messages in both directions, and follows how far an office's message has
 * come. A worker's message passes the check for repeats, then the choice of thread, then the
 * insert. An office's message is stored along with the command that presents it, and
 * `noteMessageReached` moves it on when the phone reports back.
 */
import { refusal } from '../../define';
import type { Document, Reader, Writer } from '../../store';
import { projectsOf } from '../access';
import { fingerprintOf } from '../fingerprint';
import { ownerOf } from './access';
import { sendCommand } from './commands';
import { findSubject } from './subjects';

export interface Attachment {
  /** In the object storage. */
  objectKey: string;
  mimeType: string;
  byteLength: number;
  sha256: string;
  /** A recording's length; a photo's size, time and place. */
  details: Record<string, unknown>;
}

interface MessageFields {
  /** "inbound" is from the worker. */
  direction: 'inbound' | 'outbound' | 'system';
  authorKind: 'assistant' | 'supervisor' | 'worker' | 'system';
  body: string;
  intent: string;
  mediaKind: 'text' | 'voice' | 'photo';
  status: 'queued' | 'delivered' | 'seen' | 'failed';
  createdAt: number;
  replyToMessageId?: string;
  attachment?: Attachment;
  officeSeenAt?: number;
  /** Of a worker's message: its id on the phone, and what it said under that id. */
  clientMessageId?: string;
  fingerprint?: string;
}

declare module '../../schema' {
  interface Tables {
    /** A conversation between one worker and the office: about a subject, or about anything. */
    threads: OfWorker & {
      title: string;
      state: 'active' | 'closed';
      subjectType?: string;
      subjectId?: string;
      projectId?: string | null;
    };
    messages: OfWorker & MessageFields & { threadId: string };
  }
}

type Worker = Document<'workers'>;
type Thread = Document<'threads'>;
type Message = Document<'messages'>;

/** Exactly one of: the office, a thread, a subject. */
export interface Destination {
  destination?: 'office';
  threadId?: string;
  subjectType?: string;
  subjectId?: string;
}

export const MAX_BODY = 4000;

/**
 * A thread without a subject is the office's. Closed ones are passed over, so the next message to
 * the office begins a new thread.
 */
export const findOfficeThread = (db: Reader, workerId: string) =>
  db.first('threads', (one) => one.workerId === workerId && !one.subjectType && one.state === 'active');

/**
 * Unlike the office's, a closed thread is found here too. `threadFor` then refuses the message,
 * and no second thread begins for the same subject.
 */
export const findSubjectThread = (db: Reader, workerId: string, subjectType: string, subjectId: string) =>
  db.first(
    'threads',
    (one) => one.workerId === workerId && one.subjectType === subjectType && one.subjectId === subjectId,
  );

function describeSubject(db: Reader, worker: Worker, subjectType: string, subjectId: string) {
  // A site among the worker's projects needs no published subject. Any other site is looked up
  // below like the remaining types.
  const site = subjectType === 'site' && projectsOf(db, worker).find(({ _id }) => _id === subjectId);
  if (site) return { title: site.name, projectId: site._id };
  const published = findSubject(db, worker._id, { subjectType, subjectId });
  if (!published) throw refusal('subject_not_found', 'The worker has no such subject');
  const { title, name } = published.payload;
  // The name stands in only where the title is null or missing; an empty title is kept.
  return { title: String(title ?? name ?? ''), projectId: published.projectId };
}

function findOrBeginThread(db: Writer, worker: Worker, to: Destination): Thread | null {
  const { destination, threadId, subjectType, subjectId } = to;
  const begun = { ...ownerOf(worker), state: 'active' } as const;
  // Exactly one form may be given, and a subject's type and id only come together. A thread id
  // with a stray subject id is refused too, since the type is missing.
  if ([destination, threadId, subjectType].filter(Boolean).length !== 1 || !subjectType !== !subjectId) {
    throw refusal('conversation_destination_invalid', 'A message has one destination');
  }
  if (destination) return findOfficeThread(db, worker._id) ?? db.insert('threads', { ...begun, title: 'Birou' });
  // After the check above, only a thread id can be left here. It may name no thread or another
  // worker's, which `threadFor` refuses.
  if (!subjectType || !subjectId) return db.get('threads', threadId);
  return (
    findSubjectThread(db, worker._id, subjectType, subjectId) ??
    db.insert('threads', { ...begun, subjectType, subjectId, ...describeSubject(db, worker, subjectType, subjectId) })
  );
}

/** The worker's open thread for the destination, begun where there is none yet. */
export function threadFor(db: Writer, worker: Worker, to: Destination): Thread {
  const thread = findOrBeginThread(db, worker, to);
  if (thread?.workerId !== worker._id) throw refusal('thread_not_found', 'The worker has no such thread');
  if (thread.state !== 'active') throw refusal('thread_not_active', 'The office has closed the thread');
  return thread;
}

export function addMessage(db: Writer, { _id: threadId, companyId, workerId }: Thread, fields: MessageFields): Message {
  return db.insert('messages', { companyId, workerId, threadId, ...fields });
}

export function checkedBody(text: unknown): string {
  // Trimming comes first, so a blank text is refused as empty and outer spaces do not count
  // towards the limit. Exactly 4000 characters still pass.
  const body = typeof text === 'string' ? text.trim() : '';
  if (!body) throw refusal('message_body_invalid', 'A message needs a text');
  if (body.length > MAX_BODY) throw refusal('message_body_too_long', `A message has at most ${MAX_BODY} characters`);
  return body;
}

export interface WorkerMessage extends Pick<MessageFields, 'body' | 'mediaKind' | 'replyToMessageId' | 'attachment'> {
  to: Destination;
  clientMessageId: string;
  occurredAt: number;
}

/** Once for each id of the phone, which is looked up first: the thread may have been closed since. */
export function receiveWorkerMessage(db: Writer, worker: Worker, { to, occurredAt, ...said }: WorkerMessage): Message {
  const { clientMessageId, body, mediaKind, replyToMessageId, attachment } = said;
  const where = [to.destination, to.threadId, to.subjectType, to.subjectId];
  // The time is left out on purpose of comparison: the same message sent again with another
  // `occurredAt` still counts as known. An attachment is compared by its hash and length, not by
  // its object key.
  const fingerprint = fingerprintOf([
    where,
    body,
    mediaKind,
    replyToMessageId,
    attachment?.sha256,
    attachment?.byteLength,
  ]);
  const known = db.first('messages', (one) => one.workerId === worker._id && one.clientMessageId === clientMessageId);
  if (known?.fingerprint === fingerprint) return known;
  // The id is taken by a message with other content, and storing this one would leave two under
  // one id.
  if (known) throw refusal('client_message_id_collision', 'Another message has this id');

  const thread = threadFor(db, worker, to);
  // The message replied to must be the worker's own conversation partner's or their own, in
  // whichever thread; one that does not exist fails the same test.
  if (replyToMessageId && db.get('messages', replyToMessageId)?.workerId !== worker._id) {
    throw refusal('reply_target_not_found', 'The worker has no such message');
  }
  // `to` and `occurredAt` were split off because a message has no such fields. With an attachment
  // it starts as "queued", otherwise as "delivered".
  return addMessage(db, thread, {
    ...said,
    fingerprint,
    direction: 'inbound',
    authorKind: 'worker',
    intent: 'worker_reply',
    status: attachment ? 'queued' : 'delivered',
    createdAt: occurredAt,
  });
}

export interface OfficeMessage extends Partial<Pick<MessageFields, 'intent' | 'mediaKind' | 'attachment'>> {
  body: string;
  title?: string;
  senderLabel?: string;
}

/** It stays "queued" until the phone has run the command that presents it. */
export function sendOfficeMessage(db: Writer, thread: Thread, message: OfficeMessage, now: number) {
  const { title, senderLabel, intent = 'message', mediaKind = 'text', attachment } = message;
  // The text is checked before the first write, so a refused one leaves neither a message nor a
  // command.
  const body = checkedBody(message.body);
  const { _id: messageId } = addMessage(db, thread, {
    direction: 'outbound',
    authorKind: 'supervisor',
    status: 'queued',
    createdAt: now,
    body,
    intent,
    mediaKind,
    attachment,
  });
  // The message is stored first because the command needs its id. The attachment stays with the
  // message and is not part of the payload.
  const payload = { messageId, threadId: thread._id, title, body, senderLabel, intent, mediaKind };
  const command = sendCommand(db, thread.workerId, { commandType: 'present_message_v1', payload });
  return { messageId, commandId: command._id };
}

/** An office's message only moves forward, and only by its own worker. */
export function noteMessageReached(
  db: Writer,
  workerId: string,
  messageId: string,
  status: 'delivered' | 'seen',
): void {
  const message = db.get('messages', messageId);
  // "Seen" is final, so a late "delivered" changes nothing, while "seen" may follow "queued"
  // directly. An unknown, inbound or foreign message is passed over without a refusal, so the
  // receipt or event that named it is still taken.
  if (message?.workerId !== workerId || message.direction !== 'outbound' || message.status === 'seen') return;
  db.patch('messages', messageId, { status });
}
