import { camera } from '#platform/camera';
import { files } from '#platform/files';
import { permissions } from '#platform/permissions';
import { lucrarePhotoMime } from '@/services/fieldWork/tasks/lucrarePhoto';
import { callAs } from '@/services/foundation/callAs';
import { uploadPhoto } from '@/services/foundation/photoUpload';
import type { CapturedSession } from '@/store/signedIn';
import { withTimeLimit } from '@/utils/timeLimit';

const errorPrefix = 'gate_photo';
const ADDRESS_LIMIT_MS = 60_000;

/** Answers the file's address, or null when the worker closes the camera. */
export async function takeAvizPhoto(): Promise<string | null> {
  if ((await permissions.request('camera')).status !== 'granted') throw new Error('camera_denied');
  return (await camera.takePhoto({ quality: 0.6 }))?.uri ?? null;
}

/** Answers the id under which the backend has stored the photo. The worker takes a new one after a failure. */
export async function uploadGateReceiptPhoto(
  session: CapturedSession,
  orderId: string,
  fileUri: string,
): Promise<string> {
  try {
    const uploadUrl = await withTimeLimit(
      callAs(session, 'materialSiteDeliveries:generateGateReceiptPhotoUploadUrlForSession', { orderId }),
      ADDRESS_LIMIT_MS,
      `${errorPrefix}_timeout`,
    );
    if (typeof uploadUrl !== 'string' || !uploadUrl) throw new Error(`${errorPrefix}_url_invalid`);
    return await uploadPhoto({ uploadUrl, photo: fileUri, mimeType: lucrarePhotoMime(fileUri), errorPrefix });
  } finally {
    await files.remove(fileUri).catch(() => undefined);
  }
}
