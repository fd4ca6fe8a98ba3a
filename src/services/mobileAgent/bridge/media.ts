/*
 * Takes a worker's voice notes and photos, keeps them in the media outbox and sends them on from
 * there. Each exported recorder passes `record` a callback that checks the input and builds the
 * item. `record` settles whose session it is, runs the callback, captures the item and starts a
 * drain without waiting for it. A resolved result therefore means that the item was captured, not
 * that it was delivered. The drain functions push out what waits, apart from any new recording.
 */
import type { FieldEvidenceEnvelope } from '@/database/mobileAgentV1';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { CapturedSession } from '@/store/signedIn';
import { type OfficeTime, officeTime } from '@/utils/time';
import {
  type ConversationMediaSubject,
  conversationMediaTarget,
  readConversationMediaSubject,
} from '../conversationMessages';
import { EVIDENCE_WITHIN_MS } from '../conversations/proofEvidence';
import { timedId } from '../ids';
import type { MediaCaptureRequest } from '../media/begunCaptures';
import { photoMimeType, voiceMimeType } from '../media/mimeTypes';
import { MobileAgentMediaOutbox, waitForRunningDrain } from '../media/outbox';
import { checkCurrent, getRelease1Session, requireRelease1Session } from '../session';
import { createMobileAgentMediaRemote } from '../wire/mediaRemote';
import type { MobileAgentWire } from '../wire/wire';

/**
 * Both ends are allowed: 1000 and 120000 pass, 999 and 120001 are refused.
 */
export const VOICE_MS = { shortest: 1000, longest: 120_000 };
const WORST_ACCURACY_M = 250;

interface Captured {
  /** For whom the screen was opened. It is refused once he has left. */
  worker: CapturedSession;
  threadId: string;
  occurredAt?: OfficeTime;
  wire?: MobileAgentWire;
}

interface Photo extends Captured {
  photoUri: string;
  mimeType?: string | null;
  width: number;
  height: number;
  capturedAt: OfficeTime;
}

export interface VoiceNoteInput extends Captured {
  recordingUri: string;
  durationMs: number;
  subject?: ConversationMediaSubject | null;
  replyToMessageId?: string | null;
}

export interface ConversationPhotoInput extends Photo {
  subject?: ConversationMediaSubject | null;
}

/** With `evidence`, or with a whole location. */
export interface PhotoProofInput extends Photo {
  replyToMessageId: string;
  /**
   * Wins over the location fields below, which are then neither checked nor sent.
   */
  evidence?: FieldEvidenceEnvelope | null;
  photoLatitude?: number;
  photoLongitude?: number;
  photoAccuracyM?: number;
  locationCapturedAt?: number;
}

/** Outboxes keep no state of their own, so one serves as well as another. Attendance goes before all of them. */
export const release1MediaOutbox = (wire?: MobileAgentWire) =>
  new MobileAgentMediaOutbox({
    remote: createMobileAgentMediaRemote(wire),
    beforeUpload: (session) => offlineSyncService.prepareForMediaUpload(session),
  });

export async function drainMobileAgentRelease1Media(): Promise<void> {
  const session = await getRelease1Session();
  // Without a session this resolves and leaves the outbox alone.
  if (session) await release1MediaOutbox().drain(session);
}

/** Also waits for a drain that somebody else has begun. */
export async function finishMobileAgentRelease1Media(): Promise<void> {
  // If this drain rejects, the wait below is not reached and the caller gets the error.
  await drainMobileAgentRelease1Media();
  await waitForRunningDrain();
}

type Item = Omit<MediaCaptureRequest, 'scope' | 'mediaId' | 'threadId' | 'occurredAt'>;

/** `describe` runs once the worker is known to be the screen's, and may refuse the item. */
async function record({ worker, threadId, occurredAt = officeTime.now(), wire }: Captured, describe: () => Item) {
  const scope = await requireRelease1Session();
  // Comes after the await, since the worker may have changed while the session was being fetched.
  checkCurrent(worker);
  // Runs before anything is captured, so an item that it refuses leaves nothing in the outbox; the
  // caller sees a rejected promise.
  const item = describe();
  const outbox = release1MediaOutbox(wire);
  const { mediaId } = await outbox.capture({
    ...item,
    scope,
    threadId,
    occurredAt,
    mediaId: timedId(`worker_${item.mediaKind}`),
  });
  // Not awaited, and its failure is swallowed: the item is already captured, and a failed upload
  // must not look like a failed recording.
  outbox.drain(scope).catch(() => undefined);
  return { status: 'recorded', id: mediaId } as const;
}

/** Refuses a destination that the item could never be sent to. */
function addressed(threadId: string, subject?: ConversationMediaSubject | null) {
  conversationMediaTarget(threadId, subject ?? undefined);
  const conversationSubject = readConversationMediaSubject(subject);
  // The empty object lets callers spread the result without adding a `conversationSubject` key
  // that holds undefined.
  return conversationSubject ? { conversationSubject } : {};
}

function measuresOf({ width, height, capturedAt }: Photo, complaint: string) {
  // The sizes are compared before they are truncated, so 0.9 is refused and 1.9 becomes 1; a
  // stored size is never 0.
  if (![width, height, capturedAt].every(Number.isFinite) || width < 1 || height < 1) throw new Error(complaint);
  return { width: Math.trunc(width), height: Math.trunc(height), capturedAt: Math.trunc(capturedAt) };
}

function placeOf({ evidence, capturedAt, ...place }: PhotoProofInput) {
  if (evidence) {
    // Written as a negated `<=` so that NaN is refused too; a plain `>` would let it through. The
    // gap counts in both directions.
    if (!(Math.abs(evidence.capturedAt - capturedAt) <= EVIDENCE_WITHIN_MS))
      throw new Error('photo_proof_evidence_invalid');
    return { evidence };
  }
  // The defaults make a missing value fail the checks below: accuracy 0 is not above 0, and NaN is
  // not finite.
  const { photoLatitude, photoLongitude, photoAccuracyM = 0, locationCapturedAt = Number.NaN } = place;
  // An accuracy of exactly 250 still passes.
  const isAccurate = photoAccuracyM > 0 && photoAccuracyM <= WORST_ACCURACY_M;
  if (!isAccurate || ![photoLatitude, photoLongitude, locationCapturedAt].every(Number.isFinite)) {
    throw new Error('photo_proof_metadata_invalid');
  }
  return { photoLatitude, photoLongitude, photoAccuracyM, locationCapturedAt: Math.trunc(locationCapturedAt) };
}

const photoFile = ({ photoUri, mimeType }: Photo) =>
  ({ mediaKind: 'photo', sourceUri: photoUri, mimeType: photoMimeType(photoUri, mimeType) }) as const;

export function recordMobileAgentRelease1WorkerVoiceNote(note: VoiceNoteInput) {
  const { recordingUri, durationMs, threadId, subject, replyToMessageId } = note;
  return record(note, () => {
    // Checked before truncation: 120000.5 is refused, while 1000.7 is kept as 1000. The negation
    // also catches NaN.
    if (!(durationMs >= VOICE_MS.shortest && durationMs <= VOICE_MS.longest))
      throw new Error('voice_note_duration_invalid');
    const metadata = { durationMs: Math.trunc(durationMs), ...addressed(threadId, subject) };
    return {
      mediaKind: 'voice',
      sourceUri: recordingUri,
      mimeType: voiceMimeType(recordingUri),
      metadata,
      replyToMessageId,
    };
  });
}

export function recordMobileAgentRelease1WorkerPhotoProof(proof: PhotoProofInput) {
  const { threadId, replyToMessageId } = proof;
  return record(proof, () => {
    // The type asks for a string, but an empty one would still get this far.
    if (!replyToMessageId) throw new Error('photo_proof_request_required');
    const metadata = {
      ...measuresOf(proof, 'photo_proof_metadata_invalid'),
      ...placeOf(proof),
      ...addressed(threadId),
    };
    return { ...photoFile(proof), metadata, replyToMessageId };
  });
}

/**
 * Unlike a proof, this needs no message to reply to and puts no location in the metadata.
 */
export function recordMobileAgentRelease1WorkerConversationPhoto(photo: ConversationPhotoInput) {
  return record(photo, () => ({
    ...photoFile(photo),
    metadata: {
      ...measuresOf(photo, 'conversation_photo_metadata_invalid'),
      ...addressed(photo.threadId, photo.subject),
    },
  }));
}
