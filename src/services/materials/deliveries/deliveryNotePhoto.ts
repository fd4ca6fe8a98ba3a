/*
 * Takes a photo with the camera and, in a separate step, uploads it for an order. The upload first
 * asks the backend for an address and then sends the file there.
 */
import { camera } from '#platform/camera';
import { permissions } from '#platform/permissions';
import { lucrarePhotoMime } from '@/services/fieldWork/tasks/lucrarePhoto';
import { callNow } from '@/services/foundation/callNow';
import { uploadPhoto } from '@/services/foundation/photoUpload';
import type { CapturedSession } from '@/store/signedIn';

const errorPrefix = 'gate_photo';

/** Answers the file's address, or null when the worker closes the camera. */
export async function takeAvizPhoto(): Promise<string | null> {
  // A refused permission throws, so that it is not taken for a camera the worker closed, which
  // answers null.
  if ((await permissions.request('camera')).status !== 'granted') throw new Error('camera_denied');
  return (await camera.takePhoto({ quality: 0.6 }))?.uri ?? null;
}

interface GateReceiptPhoto {
  session: CapturedSession;
  orderId: string;
  fileUri: string;
}

/** Answers the id under which the backend has stored the photo. */
export async function uploadGateReceiptPhoto({ session, orderId, fileUri }: GateReceiptPhoto): Promise<string> {
  const uploadUrl = await callNow(session, 'materialSiteDeliveries:generateGateReceiptPhotoUploadUrlForSession', {
    orderId,
  });
  // The answer is checked before use, so a missing address fails here as gate_photo_url_invalid
  // and not during the upload.
  if (typeof uploadUrl !== 'string' || !uploadUrl) throw new Error(`${errorPrefix}_url_invalid`);
  return uploadPhoto({ uploadUrl, photo: fileUri, mimeType: lucrarePhotoMime(fileUri), errorPrefix });
}
