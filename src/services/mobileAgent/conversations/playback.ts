/*
 * Turns a photo or recording of a conversation into a plain file that can be opened. The session
 * is taken once and handed to the media cache, which calls back for a grant and for the bytes when
 * it needs them; the bytes are then written out and the file's uri is returned. The session is
 * checked again after the waits, and a copy that was written while the session ended is removed
 * before the error goes on.
 */
import { http } from '#platform/http';
import type { MediaKind } from '@/database/mobileAgentV1';
import { removePlainCopy, writePlainCopy } from '@/platform/plainCopies';
import { errorText } from '@/utils/errorText';
import { finiteOrNull } from '@/utils/plainData';
import { officeTime } from '@/utils/time';
import { type ConversationMediaPlaybackGrant, MobileAgentConversationMediaCache } from '../media/conversationCache';
import { SHA256_HEX } from '../media/vault';
import type { MobileAgentSession } from '../runtime/transport';
import { checkCurrent, requireRelease1Session } from '../session';
import { callOf, controlPlane, type MobileAgentWire, productionWire, recordOrEmpty, requiredText } from '../wire/wire';

/** Eight megabytes over a building site's connection. */
const DOWNLOAD_LIMIT_MS = 120_000;

/**
 * Types not listed get a fallback when the file is written, so only those that differ from it need
 * an entry.
 */
const EXTENSIONS = new Map([
  ['image/png', 'png'],
  ['image/webp', 'webp'],
  ['image/heic', 'heic'],
  ['image/heif', 'heic'],
  ['audio/webm', 'webm'],
  ['audio/ogg', 'ogg'],
]);

interface WantedMedia {
  messageId: string;
  mediaKind: MediaKind;
  wire?: MobileAgentWire;
}

export interface OpenedConversationMedia {
  /** A plain copy, which whoever opened it has to remove. */
  uri: string;
  mediaKind: MediaKind;
  mimeType: string;
  source: 'cache' | 'download';
}

async function fetchConversationMediaPlaybackGrant(
  session: MobileAgentSession,
  { messageId, mediaKind, wire = productionWire }: WantedMedia,
): Promise<ConversationMediaPlaybackGrant> {
  checkCurrent(session);
  const ask = callOf(session, wire.action);
  const args = { messageId: requiredText(messageId, 'media_message_id') };
  const answer = recordOrEmpty(await ask(controlPlane('getConversationMediaPlaybackGrantForSession'), args));
  // Asking was a wait, and an answer meant for an earlier session must not be used.
  checkCurrent(session);
  // Missing numbers become 0, which the checks below refuse: an expiry of 0 is not later than now,
  // and a length of 0 is less than 1. The digest is lowercased before it is tested.
  const grant = {
    url: requiredText(answer.url, 'media_playback_url'),
    mimeType: requiredText(answer.mimeType, 'media_playback_mime_type'),
    sha256: requiredText(answer.sha256, 'media_playback_sha256').toLowerCase(),
    expiresAt: finiteOrNull(answer.expiresAt) ?? 0,
    byteLength: finiteOrNull(answer.byteLength) ?? 0,
    mediaKind,
  };
  // The backend has to answer for the same kind of media that was asked for, with a grant that has
  // not run out, an https address and a whole, positive length.
  const isSound =
    answer.mediaKind === mediaKind &&
    grant.expiresAt > officeTime.now() &&
    grant.url.startsWith('https://') &&
    SHA256_HEX.test(grant.sha256) &&
    Number.isSafeInteger(grant.byteLength) &&
    grant.byteLength >= 1;
  if (!isSound) throw new Error('media_playback_grant_invalid');
  return grant;
}

export const getMobileAgentRelease1MediaPlaybackGrant = async (wanted: WantedMedia) =>
  fetchConversationMediaPlaybackGrant(await requireRelease1Session(), wanted);

async function download(session: MobileAgentSession, { url, byteLength }: ConversationMediaPlaybackGrant) {
  const { ok, status, bytes } = await http
    .requestBytes({ method: 'GET', url, expectedLength: byteLength, timeoutMs: DOWNLOAD_LIMIT_MS })
    .catch((error) => {
      // The wrong size is recognised by the exact text of the error, so a change of that wording
      // would let it pass through untranslated. Other errors are thrown on as they are.
      const isWrongSize = errorText(error) === 'Unexpected content length';
      throw isWrongSize ? new Error('conversation media download size integrity failed') : error;
    });
  if (!ok) throw new Error(`media_download_http_${status}`);
  checkCurrent(session);
  return bytes;
}

function writeTemporaryConversationMedia(messageId: string, mimeType: string, bytes: Uint8Array) {
  const type = mimeType.toLowerCase();
  // For example 'image/HEIF' gives heic, 'image/jpeg' gives jpg and 'audio/mp4' gives m4a.
  return writePlainCopy(messageId, EXTENSIONS.get(type) ?? (type.startsWith('image/') ? 'jpg' : 'm4a'), bytes);
}

export const removeMobileAgentRelease1TemporaryMedia = removePlainCopy;

/** Out of the sealed cache, or else from the backend. Nothing of it outlives a change of session. */
export async function openMobileAgentRelease1ConversationMedia(wanted: WantedMedia): Promise<OpenedConversationMedia> {
  // Both callbacks and the cache scope use this one session, so a grant asked for later cannot
  // belong to another one.
  const session = await requireRelease1Session();
  const cache = new MobileAgentConversationMediaCache({
    remote: {
      getGrant: () => fetchConversationMediaPlaybackGrant(session, wanted),
      download: (grant) => download(session, grant),
    },
  });
  const { mediaKind } = wanted;
  const messageId = requiredText(wanted.messageId, 'media_message_id');
  const { bytes, mimeType, source } = await cache.open({ scope: session, messageId, mediaKind });
  checkCurrent(session);
  const uri = await writeTemporaryConversationMedia(messageId, mimeType, bytes);
  // Writing is a wait too. If the session ended meanwhile, the caller never receives the uri and
  // could not remove the copy, so it is removed here.
  try {
    checkCurrent(session);
  } catch (error) {
    await removeMobileAgentRelease1TemporaryMedia(uri);
    throw error;
  }
  return { uri, mediaKind, mimeType, source };
}
