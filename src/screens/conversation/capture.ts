import { Image } from 'react-native';
import { camera } from '#platform/camera';
import { permissions } from '#platform/permissions';
import type { FieldEvidenceEnvelope } from '@/database/mobileAgentV1';
import { addressOfSealedFile } from '@/platform/sealedFiles';
import { alertService } from '@/services/feedback/alertService';
import { keepCapture, letGo, photosLeftFor, takingPhotoOf } from '@/services/foundation/captures';
import {
  type ConversationPhotoInput,
  getMobileAgentRelease1VerifiedEvidence,
  recordMobileAgentRelease1WorkerConversationPhoto,
  recordMobileAgentRelease1WorkerPhotoProof,
} from '@/services/mobileAgent/bridge';
import { evidenceForPhoto } from '@/services/mobileAgent/conversations/proofEvidence';
import type { CapturedSession } from '@/store/signedIn';
import { type OfficeTime, officeTime } from '@/utils/time';
import type { MediaDestination } from './conversationRules';
import type { ScreenLink } from './useHeldView';

const PHOTO_QUALITY = 0.75;
const NOT_SAVED = 'Fotografia nu a putut fi salvată pe telefon. Verifică spațiul liber și încearcă din nou.';

const NOT_STORED = {
  title: 'Nu e salvată încă',
  buttons: ['Încearcă din nou', 'Renunț la ea'],
  destructive: true,
};

const PROOF_LOST = {
  title: 'Fă din nou fotografia cerută',
  message:
    'Telefonul a închis aplicația cât timp o făceai, așa că nu se știe sigur când și unde ai făcut-o. Nu a fost trimisă.',
};

/** Where a voice note or photo goes, and for whom. */
export interface Capture extends ScreenLink {
  worker: CapturedSession;
  destination: MediaDestination;
  replyToMessageId: string | null;
  isProof: boolean;
  refresh(): Promise<void>;
}

/** What the next process has to know of a photo, should Android end this one behind the camera. */
type BegunPhoto = Pick<Capture, 'destination' | 'isProof'> & { openedAt: OfficeTime };

const photoOwner = ({ companyId, workerId }: CapturedSession) => JSON.stringify(['conversation', companyId, workerId]);

/**
 * On a full phone he is asked, and can make room meanwhile. Answers whether it is stored. After the end of his session it is
 * neither that nor let go: the form that names it has it for his next one.
 */
export async function storeCapture(
  made: string,
  { worker, failure }: { worker: CapturedSession; failure: string },
  store: (uri: string) => Promise<unknown>,
): Promise<boolean> {
  const uri = await keepCapture(made);
  const isStored = await store(uri).then(
    () => true,
    () => false,
  );
  if (isStored) return true;
  if (worker.token() === null) return false;
  const isWanted = (await alertService.show({ ...NOT_STORED, message: failure })) === 0;
  if (isWanted) return storeCapture(uri, { worker, failure }, store);
  await letGo(uri);
  return false;
}

/** Answers whether one was taken and stored. Once the camera has answered it is saved, also for a screen that has closed. */
async function savePhoto({ worker, destination, replyToMessageId, isProof }: Capture): Promise<boolean> {
  const begun: BegunPhoto = { destination, isProof, openedAt: officeTime.now() };
  const take = () => camera.takePhoto({ quality: PHOTO_QUALITY });
  const taken = await takingPhotoOf(photoOwner(worker), take, begun);
  if (!taken) return false;
  const { uri, mimeType, width, height } = taken;
  const made = { worker, mimeType, width, height, capturedAt: officeTime.now() };
  let evidence: FieldEvidenceEnvelope | undefined;
  return storeCapture(uri, { worker, failure: NOT_SAVED }, async (photoUri) => {
    const photo = { ...made, photoUri };
    if (!isProof || !replyToMessageId) {
      return recordMobileAgentRelease1WorkerConversationPhoto({ ...photo, ...destination });
    }
    // Of the first try: a later one says nothing of where the photo was taken.
    evidence ??= evidenceForPhoto(await getMobileAgentRelease1VerifiedEvidence(), made.capturedAt);
    const { threadId } = destination;
    return recordMobileAgentRelease1WorkerPhotoProof({ ...photo, evidence, threadId, replyToMessageId });
  });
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
    showError(NOT_SAVED);
  }
}

/** The camera tells it only to the process that has opened it. */
async function sizeOf(photoUri: string): Promise<{ width: number; height: number }> {
  const { address, release } = await addressOfSealedFile(photoUri);
  return new Promise<{ width: number; height: number }>((resolve, reject) =>
    Image.getSize(address, (width, height) => resolve({ width, height }), reject),
  ).finally(release);
}

type MediaTarget = Pick<Capture, 'worker' | 'destination'>;

/**
 * One that was taken before, for which only its file tells how large it is. It stands in the conversation under the time of
 * this call, unless he had sent it earlier. Answers whether it is stored.
 */
export function sendTakenPhoto(
  { worker, destination }: MediaTarget,
  uri: string,
  times: Pick<ConversationPhotoInput, 'capturedAt' | 'occurredAt'>,
) {
  return storeCapture(uri, { worker, failure: NOT_SAVED }, async (photoUri) => {
    const photo = { worker, photoUri, ...(await sizeOf(photoUri)), ...times };
    return recordMobileAgentRelease1WorkerConversationPhoto({ ...photo, ...destination });
  });
}

type LeftPhotoLink = Pick<Capture, 'worker' | 'refresh'>;

/** What he took when Android had ended the application goes where he took it for. Never rejects. */
export async function sendLeftPhoto({ worker, refresh }: LeftPhotoLink): Promise<void> {
  const { uris, details } = await photosLeftFor<BegunPhoto>(photoOwner(worker));
  const [photoUri] = uris;
  if (!photoUri || !details) return;
  // A proof says when and where it was taken, and only the camera knows how long it was open.
  if (details.isProof) {
    void alertService.show(PROOF_LOST);
    return letGo(photoUri);
  }
  const { destination, openedAt } = details;
  const times = { capturedAt: openedAt, occurredAt: openedAt };
  if (await sendTakenPhoto({ worker, destination }, photoUri, times)) await refresh().catch(() => undefined);
}
