/*
 * Takes voice notes and photos from a worker's phone in two steps and hands out links with a
 * limited life for playing them back. Beginning an upload records a message with its announced
 * size and hash and grants an upload URL; finishing it compares what storage holds with that
 * announcement and marks the message delivered. The message's status ties the steps together:
 * while it is queued, the bytes are not yet confirmed. The begin and finish actions come from two
 * factories, each called once for voice and once for photos.
 */
import { createHash } from 'node:crypto';
import { type ObjectType, type PropertyValidators, v } from 'convex/values';
import { action, refusal } from '../../define';
import { FROM_PHONE, requireAgentEnabled, requirePhone } from '../../rules/agent/access';
import { receiveWorkerMessage } from '../../rules/agent/threads';
import type { Document, Reader } from '../../store';

// A phone gives a recording up when a refusal says "receipt", "size" or "integrity": only a final one may.

const GRANT_LIFE_MS = 10 * 60_000;

/**
 * The patterns cover the whole type and admit no parameters: "audio/mp4" passes,
 * "audio/webm;codecs=opus" does not. The body is the text stored for a message that has none of
 * its own.
 */
const KINDS = {
  voice: { body: 'Mesaj vocal', mimeType: /^audio\/[\w.+-]+$/, maxBytes: 5 * 1024 * 1024 },
  photo: { body: 'Fotografie', mimeType: /^image\/[\w.+-]+$/, maxBytes: 8 * 1024 * 1024 },
};

const UPLOAD = {
  ...FROM_PHONE,
  destination: v.optional(v.literal('office')),
  threadId: v.optional(v.string()),
  subjectType: v.optional(v.string()),
  subjectId: v.optional(v.string()),
  clientMessageId: v.string(),
  mimeType: v.string(),
  byteLength: v.number(),
  sha256: v.string(),
  occurredAt: v.number(),
  replyToMessageId: v.optional(v.string()),
};

const OF_MESSAGE = { ...FROM_PHONE, messageId: v.string() };

/**
 * Built from the stored message alone, so a repeated call gives the same receipt except for its
 * status. The message must have an attachment.
 */
function receiptOf(message: Document<'messages'>, status: 'delivered' | 'duplicate') {
  const { _id: messageId, clientMessageId: mediaId, attachment, _creationTime: acceptedAt } = message;
  return { receiptId: `media:${messageId}`, mediaId, messageId, sha256: attachment!.sha256, status, acceptedAt };
}

/**
 * Checks the phone first, then the ownership. A missing message, another worker's and one without
 * an attachment get the same refusal. Direction and status are left to the callers, which differ
 * in what they accept.
 */
function ownMedia(context: { db: Reader; now: number }, args: ObjectType<typeof OF_MESSAGE>) {
  const { worker } = requirePhone(context, args);
  const message = context.db.get('messages', args.messageId);
  if (message?.workerId !== worker._id || !message.attachment) {
    throw refusal('media_not_found', 'The worker has no such recording or photo');
  }
  return { message, attachment: message.attachment };
}

/**
 * The fields in ofKind are validated with the rest, but the cast hides them from the handler's
 * types; they are reached by name when the details are gathered.
 */
function beginUpload(mediaKind: keyof typeof KINDS, ofKind: PropertyValidators) {
  const kind = KINDS[mediaKind];
  return action({
    args: { ...ofKind, ...UPLOAD } as typeof UPLOAD,
    run: async ({ transact, storage, now }, args) => {
      const { destination, threadId, subjectType, subjectId, clientMessageId, mimeType, byteLength, sha256 } = args;
      const message = transact((db) => {
        const { worker } = requirePhone({ db, now }, args);
        requireAgentEnabled(db, worker._id);
        // Whole numbers from 1 to the kind's limit pass, both ends included; zero, fractions and
        // NaN are refused.
        if (!Number.isInteger(byteLength) || byteLength < 1 || byteLength > kind.maxBytes) {
          throw refusal('media_size_invalid', `At most ${kind.maxBytes} bytes are taken`);
        }
        // The hash must be in lower case because finalizeUpload compares it as text with a
        // lower-case hex digest.
        if (!kind.mimeType.test(mimeType) || !/^[0-9a-f]{64}$/.test(sha256)) {
          throw refusal('media_invalid', 'The type or the hash is malformed');
        }
        // The key follows from the worker and the phone's own message id, so a repeat under the
        // same id points at the same object.
        const objectKey = `conversations/${worker._id}/${clientMessageId}`;
        // Keeps just the arguments peculiar to the kind, such as durationMs for voice, so the
        // session token is not stored with the attachment.
        const details = Object.fromEntries(Object.entries(args).filter(([name]) => name in ofKind));
        return receiveWorkerMessage(db, worker, {
          to: { destination, threadId, subjectType, subjectId },
          clientMessageId,
          body: kind.body,
          mediaKind,
          occurredAt: args.occurredAt,
          replyToMessageId: args.replyToMessageId,
          attachment: { objectKey, mimeType, byteLength, sha256, details },
        });
      });
      // Past the queued state there is nothing left to upload, so a receipt is given instead of a
      // URL. A message still queued gets a fresh grant, which lets a broken upload start over.
      if (message.status !== 'queued') return { status: 'duplicate', receipt: receiptOf(message, 'duplicate') };
      const headers = { 'Content-Type': mimeType };
      const grant = { key: message.attachment!.objectKey, byteLength, headers, expiresAt: now + GRANT_LIFE_MS };
      return {
        status: 'upload_granted',
        messageId: message._id,
        uploadUrl: storage.putUrl(grant),
        requiredHeaders: headers,
      };
    },
  });
}

function finalizeUpload(mediaKind: keyof typeof KINDS) {
  return action({
    args: OF_MESSAGE,
    run: async ({ transact, storage, now }, args) =>
      transact((db) => {
        const { message, attachment } = ownMedia({ db, now }, args);
        // ownMedia also lets through messages sent to the worker, and either kind of media;
        // neither may be finished here.
        if (message.direction !== 'inbound' || message.mediaKind !== mediaKind) {
          throw refusal('media_not_found', 'The worker began no such upload');
        }
        // A message already delivered skips the reading and hashing, so finishing twice gives the
        // same receipt.
        if (message.status === 'queued') {
          // The length is compared first: if nothing has arrived it is undefined, which differs
          // from any announced length, and the hash is not attempted. A refusal here leaves the
          // message queued, so the upload can be tried again.
          const bytes = storage.read(attachment.objectKey)?.bytes;
          if (
            bytes?.length !== attachment.byteLength ||
            createHash('sha256').update(bytes).digest('hex') !== attachment.sha256
          ) {
            throw refusal('upload_incomplete', 'What arrived is not what was announced');
          }
          db.patch('messages', message._id, { status: 'delivered' });
        }
        return { status: 'delivered', messageId: message._id, receipt: receiptOf(message, 'delivered') };
      }),
  });
}

export const beginWorkerVoiceNoteUploadForSession = beginUpload('voice', { durationMs: v.number() });

export const beginWorkerPhotoProofUploadForSession = beginUpload('photo', {
  width: v.number(),
  height: v.number(),
  capturedAt: v.number(),
  evidence: v.optional(v.record(v.string(), v.any())),
  latitude: v.optional(v.number()),
  longitude: v.optional(v.number()),
  accuracyM: v.optional(v.number()),
  locationCapturedAt: v.optional(v.number()),
});

export const finalizeWorkerVoiceNoteUploadForSession = finalizeUpload('voice');
export const finalizeWorkerPhotoProofUploadForSession = finalizeUpload('photo');

export const getConversationMediaPlaybackGrantForSession = action({
  args: OF_MESSAGE,
  run: async ({ transact, storage, now }, args) => {
    const { message, attachment } = transact((db) => ownMedia({ db, now }, args));
    // A worker's own upload can be played once its bytes are confirmed. Messages in the other
    // direction do not pass through that check.
    if (message.direction === 'inbound' && message.status === 'queued') {
      throw refusal('media_not_found', 'It has not arrived yet');
    }
    const { objectKey: key, mimeType, sha256, byteLength } = attachment;
    const expiresAt = now + GRANT_LIFE_MS;
    return {
      url: storage.getUrl({ key, expiresAt }),
      mediaKind: message.mediaKind,
      mimeType,
      expiresAt,
      sha256,
      byteLength,
    };
  },
});
