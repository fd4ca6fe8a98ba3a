import { camera } from '#platform/camera';
import { files } from '#platform/files';
import { permissions } from '#platform/permissions';
import {
  getMobileAgentRelease1VerifiedEvidence,
  recordMobileAgentRelease1WorkerConversationPhoto,
  recordMobileAgentRelease1WorkerPhotoProof,
} from '@/services/mobileAgent/bridge';
import { evidenceForPhoto } from '@/services/mobileAgent/conversations/proofEvidence';
import type { CapturedSession } from '@/store/signedIn';
import { officeTime } from '@/utils/time';
import type { MediaDestination } from './conversationRules';
import type { ScreenLink } from './useHeldView';

const PHOTO_QUALITY = 0.75;

/** Where a voice note or photo goes, and for whom. */
export interface Capture extends ScreenLink {
  worker: CapturedSession;
  destination: MediaDestination;
  replyToMessageId: string | null;
  isProof: boolean;
  refresh(): Promise<void>;
}

/** Sealed or not, nobody comes back for the plain file. */
export async function discardCapture(uri: string | null): Promise<void> {
  if (uri) await files.remove(uri).catch(() => undefined);
}

/** Answers whether one was taken. Once the camera has answered it is saved, also for a screen that has closed. */
async function savePhoto({ worker, destination, replyToMessageId, isProof }: Capture): Promise<boolean> {
  const taken = await camera.takePhoto({ quality: PHOTO_QUALITY });
  if (!taken) return false;
  const { uri: photoUri, mimeType, width, height } = taken;
  const photo = { worker, photoUri, mimeType, width, height, capturedAt: officeTime.now() };
  try {
    if (isProof && replyToMessageId) {
      const evidence = evidenceForPhoto(await getMobileAgentRelease1VerifiedEvidence(), photo.capturedAt);
      const { threadId } = destination;
      await recordMobileAgentRelease1WorkerPhotoProof({ ...photo, evidence, threadId, replyToMessageId });
    } else {
      await recordMobileAgentRelease1WorkerConversationPhoto({ ...photo, ...destination });
    }
    return true;
  } finally {
    await discardCapture(photoUri);
  }
}

/** Never rejects. */
export async function takeConversationPhoto(capture: Capture): Promise<void> {
  const { isCurrent, showError, refresh } = capture;
  showError(null);
  try {
    const { status } = await permissions.request('camera');
    if (status !== 'granted') showError('Camera nu este permisă. Activează permisiunea pentru a trimite fotografia.');
    else if (isCurrent() && (await savePhoto(capture))) await refresh();
  } catch {
    showError('Fotografia nu a putut fi salvată pe telefon. Verifică spațiul liber și încearcă din nou.');
  }
}
