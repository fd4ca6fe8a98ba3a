/*
 * Lets the office read and answer a worker's threads, mark or close them, and take part in team
 * channels. An answer is built from its kind, with voice and photo content generated on the spot
 * and written to storage, then sent by the thread rules in one transaction, after which the
 * worker's phone is woken. Team controls check that worker and team belong together before they
 * write.
 */
import { createHash } from 'node:crypto';
import { humFor } from '@/platform/simulated/voice';
import { drawPicture } from '../../phone/picture';
import { type Attachment, checkedBody, sendOfficeMessage, threadFor } from '../rules/agent/threads';
import { addTeamMessage, messagesOfTeam, requireTeam } from '../rules/teams';
import { type Reader, randomId } from '../store';
import { wakePhoneOf } from './mobileAgent';
import type { ControlParts } from './parts';
import { workerOf } from './workerOf';

export type OfficeAnswerKind = 'text' | 'voice' | 'photo' | 'proof_request';

const VOICE_NOTE_MS = 3000;

export function conversationControls(parts: ControlParts) {
  const { store, storage, now } = parts;

  // The bytes go to storage under a fresh random key, and what is returned only describes them.
  // Length and hash are taken from the same bytes, so they match what was stored.
  function attach(bytes: Uint8Array, mimeType: string): Attachment {
    const objectKey = `conversations/office/${randomId()}`;
    storage.write(objectKey, bytes, mimeType);
    const sha256 = createHash('sha256').update(bytes).digest('hex');
    return { objectKey, mimeType, byteLength: bytes.length, sha256, details: {} };
  }

  // Voice and photo answers carry an attachment and no intent, the other two an intent and no
  // attachment. A text becomes the intent `message`, while `proof_request` is passed on under its
  // own name.
  function contentOf(db: Reader, kind: OfficeAnswerKind) {
    if (kind === 'voice') return { mediaKind: kind, attachment: attach(humFor(VOICE_NOTE_MS), 'audio/wav') };
    if (kind !== 'photo') return { intent: kind === 'text' ? 'message' : kind };
    // Numbered by the messages of all workers together: with 4 stored, the picture is drawn with
    // 5.
    const picture = drawPicture(db.all('messages').length + 1, 'from the office');
    return { mediaKind: kind, attachment: attach(picture, 'image/jpeg') };
  }

  return {
    /** The worker's threads with their messages, oldest first; `url` opens a recording or photo that has arrived. */
    listThreads: ({ workerId }: { workerId: string }) =>
      store.read((db) =>
        db
          .all('threads', (thread) => thread.workerId === workerId)
          .map((thread) => ({
            ...thread,
            messages: db
              .all('messages', ({ threadId }) => threadId === thread._id)
              .map(({ attachment, ...message }) => ({
                ...message,
                url:
                  attachment && (message.direction === 'outbound' || message.status !== 'queued')
                    ? storage.fileUrl(attachment.objectKey)
                    : null,
              })),
          })),
      ).value,

    /** Into the thread, or into the worker's conversation with the office. Answers the message's id. */
    answerWorker(answer: { workerId: string; threadId?: string; kind: OfficeAnswerKind; body: string }): string {
      const { workerId, threadId, kind, body } = answer;
      const { messageId } = store.transact((db) => {
        // A given thread id wins. Without one, and also with an empty one, the office destination
        // is used.
        const thread = threadFor(db, workerOf(db, workerId), threadId ? { threadId } : { destination: 'office' });
        return sendOfficeMessage(db, thread, { body, ...contentOf(db, kind) }, now());
      });
      // Stays behind the transaction, so that the message is already stored when the phone is
      // woken.
      wakePhoneOf(parts, workerId);
      return messageId;
    },

    markThreadSeen: ({ threadId }: { threadId: string }) =>
      store.transact((db) => {
        // Covers what the worker wrote, not the office's own messages. Of these only `delivered`
        // ones become seen, so a queued message stays queued and one already seen keeps its first
        // `officeSeenAt`.
        for (const message of db.all('messages', (one) => one.threadId === threadId && one.direction === 'inbound')) {
          if (message.status === 'delivered')
            db.patch('messages', message._id, { status: 'seen', officeSeenAt: now() });
        }
      }),

    closeThread: ({ threadId }: { threadId: string }) =>
      store.transact((db) => void db.patch('threads', threadId, { state: 'closed' })),

    listTeams: () =>
      store.read((db) =>
        db.all('teamChannels').map(({ _id, companyId, title, memberIds }) => ({
          _id,
          title,
          people: db
            .all('workers', (worker) => worker.companyId === companyId)
            .map((worker) => ({
              workerId: worker._id,
              name: worker.name,
              isMember: memberIds.includes(worker._id),
            })),
          messages: messagesOfTeam(db, _id),
        })),
      ).value,

    writeToTeam: ({ teamId, workerId, body }: { teamId: string; workerId: string; body: string }) =>
      store.transact((db) => {
        const author = workerOf(db, workerId);
        requireTeam(db, author, teamId);
        // Each call makes a new client message id, so writing the same text twice gives two
        // different ids.
        addTeamMessage(db, author, { teamId, body: checkedBody(body), clientMessageId: randomId(), createdAt: now() });
      }),

    setTeamMember: ({ teamId, workerId, isMember }: { teamId: string; workerId: string; isMember: boolean }) =>
      store.transact((db) => {
        const team = db.get('teamChannels', teamId);
        // An unknown team has no company to compare and fails here too, with the same error as a
        // team of another firm.
        if (team?.companyId !== workerOf(db, workerId).companyId) throw new Error(`There is no team ${teamId}`);
        // Asking for the state that already holds changes nothing. This keeps a member from being
        // listed twice and `membershipChanges` from counting a call without effect.
        if (team.memberIds.includes(workerId) === isMember) return;
        const memberIds = isMember ? [...team.memberIds, workerId] : team.memberIds.filter((id) => id !== workerId);
        db.patch('teamChannels', teamId, { memberIds, membershipChanges: team.membershipChanges + 1 });
      }),
  };
}
