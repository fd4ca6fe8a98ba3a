import type { MobileAgentV1Store, NewMediaManifest } from '@/database/mobileAgentV1';
import { inCurrentContainer } from '@/utils/currentContainer';

export interface MediaCaptureRequest
  extends Pick<
    NewMediaManifest,
    'scope' | 'mediaId' | 'threadId' | 'replyToMessageId' | 'mediaKind' | 'mimeType' | 'metadata' | 'occurredAt'
  > {
  sourceUri: string;
}

// Sealing takes seconds on a cheap phone. What is noted here, a later process can finish.
// Only the capture chain writes it.
const KEY = 'media_captures_begun_v1';

export async function listBegunCaptures(store: MobileAgentV1Store): Promise<MediaCaptureRequest[]> {
  const noted: MediaCaptureRequest[] = JSON.parse((await store.getMeta(KEY)) ?? '[]');
  return noted.map((request) => ({ ...request, sourceUri: inCurrentContainer(request.sourceUri) }));
}

/** A file holds one recording: an earlier note of the same file no longer describes it. */
async function replaceNote(store: MobileAgentV1Store, sourceUri: string, notes: MediaCaptureRequest[]): Promise<void> {
  const others = (await listBegunCaptures(store)).filter((one) => one.sourceUri !== inCurrentContainer(sourceUri));
  await store.setMeta(KEY, JSON.stringify([...others, ...notes]));
}

export const noteCaptureBegun = (store: MobileAgentV1Store, request: MediaCaptureRequest) =>
  replaceNote(store, request.sourceUri, [request]);

export const noteCaptureEnded = (store: MobileAgentV1Store, { sourceUri }: MediaCaptureRequest) =>
  replaceNote(store, sourceUri, []);
