import { camera } from '#platform/camera';
import { keyValue } from '#platform/keyValue';
import { callAs } from '@/services/foundation/callAs';
import type { BackendArguments } from '@/services/foundation/convex';
import { uploadPhoto } from '@/services/foundation/photoUpload';
import type { CapturedSession } from '@/store/signedIn';
import { withTimeLimit } from '@/utils/timeLimit';

export interface LucrarePhoto {
  uri: string;
  evidenceId: string | null;
  /** "ready" once the server holds it and has attached it. */
  state: 'uploading' | 'ready' | 'failed';
}

/** Answers the evidence id. `taskId` is whatever the photo is of. */
export type LucrarePhotoUpload = (photo: {
  session: CapturedSession;
  taskId: string;
  fileUri: string;
}) => Promise<string>;

export const MAX_LUCRARE_PHOTOS = 10;
export const NO_INTERNET_FOR_PHOTOS = 'Nu ai internet. Pornește datele mobile sau Wi-Fi ca să trimiți poze.';

const CALL_LIMIT_MS = 20_000;
const CAMERA_OPEN_FOR_KEY = '@lucrare_photo_camera_v1';

/** Says whose photo it will be: Android may end the application behind the camera, and has the photo for the next. */
export async function takingPhotoOf<Photo>(subject: string, take: () => Promise<Photo>): Promise<Photo> {
  await keyValue.setItem(CAMERA_OPEN_FOR_KEY, subject).catch(() => undefined);
  try {
    return await take();
  } finally {
    await keyValue.removeItem(CAMERA_OPEN_FOR_KEY).catch(() => undefined);
  }
}

/** Never rejects. */
export async function photosLeftFor(subject: string): Promise<string[]> {
  try {
    if ((await keyValue.getItem(CAMERA_OPEN_FOR_KEY)) !== subject) return [];
    await keyValue.removeItem(CAMERA_OPEN_FOR_KEY);
    return await camera.takeLeftPhotos();
  } catch {
    return [];
  }
}

/** One of the backend calls around an upload. */
export const photoCall = <Answer>(
  session: CapturedSession,
  errorPrefix: string,
  name: string,
  args: BackendArguments,
) => withTimeLimit(callAs<Answer>(session, name, args), CALL_LIMIT_MS, `${errorPrefix}_timeout`);

export function lucrarePhotoMime(uri: string): string {
  const extension = uri.split('?')[0]!.split('.').pop()!.toLowerCase();
  return extension === 'png' || extension === 'webp' ? `image/${extension}` : 'image/jpeg';
}

export const uploadLucrarePhoto: LucrarePhotoUpload = async ({ session, taskId, fileUri }) => {
  const errorPrefix = 'lucrare_photo';
  const ofTask = { taskId, workflowVersion: 2 };
  const intent = await photoCall<{ evidenceId?: unknown; uploadUrl?: unknown } | null>(
    session,
    errorPrefix,
    'tasks:generateCompletionEvidenceUploadUrlForSession',
    ofTask,
  );
  const { evidenceId, uploadUrl } = intent ?? {};
  if (typeof evidenceId !== 'string' || typeof uploadUrl !== 'string') throw new Error('lucrare_photo_intent_invalid');
  const storageId = await uploadPhoto({ uploadUrl, photo: fileUri, mimeType: lucrarePhotoMime(fileUri), errorPrefix });
  const attached = { ...ofTask, evidenceId, storageId };
  await photoCall(session, errorPrefix, 'tasks:attachCompletionEvidenceForSession', attached);
  return evidenceId;
};
