import { camera } from '#platform/camera';
import { files } from '#platform/files';
import { permissions } from '#platform/permissions';
import { lucrarePhotoMime } from '@/services/fieldWork/tasks/lucrarePhoto';
import { convex } from '@/services/foundation/convex';
import { uploadPhoto } from '@/services/foundation/photoUpload';
import { withTimeLimit } from '@/utils/timeLimit';

const errorPrefix = 'gate_photo';
const ADDRESS_LIMIT_MS = 60_000;

/** Answers the file's address, or null when the worker closes the camera. */
export async function takeAvizPhoto(): Promise<string | null> {
  if ((await permissions.request('camera')).status !== 'granted') throw new Error('camera_denied');
  return (await camera.takePhoto({ quality: 0.6 }))?.uri ?? null;
}

/** Answers the id under which the backend has stored the photo. The worker takes a new one after a failure. */
export async function uploadGateReceiptPhoto(photo: {
  sessionToken: string;
  orderId: string;
  fileUri: string;
}): Promise<string> {
  try {
    return await upload(photo);
  } finally {
    await files.remove(photo.fileUri).catch(() => undefined);
  }
}

async function upload({ sessionToken, orderId, fileUri }: Parameters<typeof uploadGateReceiptPhoto>[0]) {
  const uploadUrl = await withTimeLimit(
    convex.mutation('materialSiteDeliveries:generateGateReceiptPhotoUploadUrlForSession', { sessionToken, orderId }),
    ADDRESS_LIMIT_MS,
    `${errorPrefix}_timeout`,
  );
  if (typeof uploadUrl !== 'string' || !uploadUrl) throw new Error(`${errorPrefix}_url_invalid`);
  return uploadPhoto({ uploadUrl, photo: fileUri, mimeType: lucrarePhotoMime(fileUri), errorPrefix });
}
