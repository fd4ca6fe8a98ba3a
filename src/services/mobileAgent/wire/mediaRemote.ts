/*
 * Takes a voice note or photo to the backend in three steps. The begin step announces type, size,
 * digest and details, and yields either an upload grant or the receipt of an earlier delivery; the
 * upload step PUTs the bytes to the granted address; the finalize step names the message and
 * yields the receipt. The first and last go through the wire's action under a session checked
 * against the manifest, the middle one is plain HTTP. Nothing is remembered between steps, so the
 * caller carries messageId, address and headers onward.
 */
import { http } from '#platform/http';
import type { MediaManifest, MediaReceipt } from '@/database/mobileAgentV1';
import { finiteOrNull, isRecord, type PlainRecord } from '@/utils/plainData';
import { conversationMediaTarget } from '../conversationMessages';
import { MEDIA_TRANSFER_LIMIT_MS } from '../media/limits';
import type { MediaRemote } from '../media/outbox';
import { SHA256_HEX } from '../media/vault';
import { getRelease1Session, sameSigningSession } from '../session';
import {
  callOf,
  controlPlane,
  isInstant,
  type MobileAgentWire,
  productionWire,
  recordOrEmpty,
  requiredText,
} from './wire';

/**
 * The stage is put in front of these names, so 'begin' with a voice note calls
 * beginWorkerVoiceNoteUploadForSession.
 */
const UPLOAD_FUNCTIONS = { voice: 'WorkerVoiceNoteUploadForSession', photo: 'WorkerPhotoProofUploadForSession' };
const PLACE_MEMBERS = ['photoLatitude', 'photoLongitude', 'photoAccuracyM', 'locationCapturedAt'];

/** Nothing else of the storage's answer is kept: it may repeat the signed address. */
const STORAGE_CODES = [
  'SignatureDoesNotMatch',
  'AccessDenied',
  'InvalidRequest',
  'InvalidArgument',
  'BadDigest',
  'XAmzContentSHA256Mismatch',
  'NotImplemented',
  'RequestTimeout',
  'SlowDown',
  'EntityTooLarge',
];

/**
 * Throws media_<name>_invalid for a number that is missing or not finite, so a manifest with a gap
 * fails before the backend is called.
 */
function detailsOf({ mediaKind, metadata }: MediaManifest): PlainRecord {
  const number = (name: string) => {
    const value = finiteOrNull(metadata[name]);
    if (value === null) throw new Error(`media_${name}_invalid`);
    return value;
  };
  // Cuts the fraction off: a durationMs of 1234.9 is sent as 1234.
  const whole = (name: string) => Math.trunc(number(name));
  if (mediaKind === 'voice') return { durationMs: whole('durationMs') };
  const photo = { width: whole('width'), height: whole('height'), capturedAt: whole('capturedAt') };
  // An evidence record takes precedence: the loose place members are then neither checked nor
  // sent.
  if (isRecord(metadata.evidence)) return { ...photo, evidence: metadata.evidence };
  // One of the four names is enough to require them all. A photo with photoLatitude but no
  // photoAccuracyM throws media_photoAccuracyM_invalid instead of going out without its place.
  if (!PLACE_MEMBERS.some((name) => name in metadata)) return photo;
  return {
    ...photo,
    latitude: number('photoLatitude'),
    longitude: number('photoLongitude'),
    accuracyM: number('photoAccuracyM'),
    locationCapturedAt: whole('locationCapturedAt'),
  };
}

/**
 * Reads the receipt for both ways a delivery can end: the duplicate found by begin and the answer
 * to finalize.
 */
function mapMediaReceipt(raw: unknown): MediaReceipt {
  if (!isRecord(raw)) throw new Error('media_backend_receipt_capability_unavailable');
  const { status, acceptedAt } = raw;
  // Lower-cased before the pattern is tried, so the digest is returned in one spelling whatever
  // case the backend used.
  const sha256 = requiredText(raw.sha256, 'media_receipt_sha256').toLowerCase();
  if (!SHA256_HEX.test(sha256) || (status !== 'delivered' && status !== 'duplicate') || !isInstant(acceptedAt)) {
    throw new Error('media_receipt_invalid');
  }
  return {
    receiptId: requiredText(raw.receiptId, 'media_receipt_id'),
    mediaId: requiredText(raw.mediaId, 'media_receipt_media_id'),
    messageId: requiredText(raw.messageId, 'media_receipt_message_id'),
    sha256,
    status,
    acceptedAt,
  };
}

export function createMobileAgentMediaRemote(wire: Partial<MobileAgentWire> = productionWire): MediaRemote {
  /** Only under the session that claimed the row. */
  async function call(
    stage: 'begin' | 'finalize',
    manifest: MediaManifest,
    args: () => PlainRecord,
  ): Promise<PlainRecord> {
    // The wire may be given in part, so a missing action is reported before the session is even
    // read.
    if (!wire.action) throw new Error('media_backend_capability_unavailable');
    const session = await getRelease1Session();
    if (!session || !sameSigningSession(session, manifest)) {
      throw new Error('media_session_scope_changed');
    }
    const name = controlPlane(stage + UPLOAD_FUNCTIONS[manifest.mediaKind]);
    // The arguments are built only here, after wire and session have passed. A bad manifest under
    // a changed session therefore fails with media_session_scope_changed, not with a complaint
    // about its metadata.
    return recordOrEmpty(await callOf(session, wire.action)(name, args()));
  }

  return {
    async begin(manifest) {
      const { threadId, metadata, clientMessageId, mimeType, occurredAt, replyToMessageId } = manifest;
      const { status, receipt, messageId, uploadUrl, requiredHeaders } = await call('begin', manifest, () => ({
        ...conversationMediaTarget(threadId, metadata.conversationSubject),
        clientMessageId,
        mimeType,
        byteLength: manifest.plaintextByteLength,
        sha256: manifest.plaintextSha256,
        occurredAt,
        ...(replyToMessageId && { replyToMessageId }),
        ...detailsOf(manifest),
      }));
      // The backend has this media already: its receipt is handed back and there is no address to
      // upload to.
      if (status === 'duplicate') return { status, receipt: mapMediaReceipt(receipt) };
      if (
        status !== 'upload_granted' ||
        typeof messageId !== 'string' ||
        typeof uploadUrl !== 'string' ||
        !isRecord(requiredHeaders)
      ) {
        throw new Error('media_upload_grant_invalid');
      }
      // Header values are made strings, so a length given as 42 goes out as '42'.
      const headers = Object.entries(requiredHeaders).map(([name, value]) => [name, String(value)]);
      return { status, messageId, uploadUrl, requiredHeaders: Object.fromEntries(headers) };
    },

    async upload({ uploadUrl: url, requiredHeaders: headers, bytes: body }) {
      const { ok, status, text } = await http.request({
        method: 'PUT',
        url,
        headers,
        body,
        timeoutMs: MEDIA_TRANSFER_LIMIT_MS,
      });
      if (ok) return;
      // A listed code is appended, as in media_r2_upload_failed:403:AccessDenied; with another
      // code, or none, the message ends after the status.
      const code = /<Code>([A-Za-z]{1,64})<\/Code>/.exec(text)?.[1] ?? '';
      throw new Error(`media_r2_upload_failed:${status}${STORAGE_CODES.includes(code) ? `:${code}` : ''}`);
    },

    async finalize({ manifest, messageId }) {
      const answer = await call('finalize', manifest, () => ({ messageId }));
      // The outer answer must say 'delivered' for this very message, while the receipt inside it
      // may also say 'duplicate'.
      if (answer.status !== 'delivered' || answer.messageId !== messageId)
        throw new Error('media_delivery_receipt_invalid');
      return { receipt: mapMediaReceipt(answer.receipt) };
    },
  };
}
