import { http } from '#platform/http';
import { readSealedFile } from '@/platform/sealedFiles';
import { attempt } from '@/utils/attempt';

const UPLOAD_TIMEOUT_MS = 60_000;

export interface PhotoUpload {
  /** A one-time address that the backend gave for this photo. */
  uploadUrl: string;
  /** The address of a file, or its bytes where the caller has read them already. */
  photo: string | Uint8Array;
  mimeType: string;
  /** Begins the errors: "gate_photo" gives "gate_photo_timeout", "gate_photo_upload_403", "gate_photo_upload_invalid". */
  errorPrefix: string;
}

/** Answers the id under which the backend has stored the photo. */
export async function uploadPhoto({ uploadUrl, photo, mimeType, errorPrefix }: PhotoUpload): Promise<string> {
  const body = typeof photo === 'string' ? await readSealedFile(photo) : photo;
  const response = await http
    .request({
      method: 'POST',
      url: uploadUrl,
      headers: { 'Content-Type': mimeType },
      body,
      timeoutMs: UPLOAD_TIMEOUT_MS,
    })
    .catch((cause: Error) => {
      throw cause.message === 'Request timeout' ? new Error(`${errorPrefix}_timeout`, { cause }) : cause;
    });
  if (!response.ok) throw new Error(`${errorPrefix}_upload_${response.status}`);
  const storageId: unknown = attempt(() => JSON.parse(response.text).storageId);
  if (typeof storageId !== 'string' || !storageId) throw new Error(`${errorPrefix}_upload_invalid`);
  return storageId;
}
