import { callNow } from '@/services/foundation/callNow';
import { uploadPhoto } from '@/services/foundation/photoUpload';
import type { CapturedSession } from '@/store/signedIn';
import type { OfficeTime } from '@/utils/time';
import { sendAsBefore } from '../onlineCall';

export interface LucrarePhoto {
  uri: string;
  evidenceId: string | null;
  /** "ready" once the server holds it and has attached it. */
  state: 'uploading' | 'ready' | 'failed';
  /** It failed without an answer: the office may have it. */
  isUnheard?: boolean;
  /** Earlier versions did not note it. */
  takenAt?: OfficeTime;
}

/** The office has those of a returned report. It sees no other before a report names it, also where the server has it. */
export const isUnseen = ({ uri, evidenceId }: LucrarePhoto) => uri !== evidenceId;

/** Answers the evidence id. `taskId` is whatever the photo is of. */
export type LucrarePhotoUpload = (photo: {
  session: CapturedSession;
  taskId: string;
  fileUri: string;
}) => Promise<string>;

export const MAX_LUCRARE_PHOTOS = 10;
export const NO_INTERNET_FOR_PHOTOS = 'Nu ai internet. Pornește datele mobile sau Wi-Fi ca să trimiți poze.';

export function lucrarePhotoMime(uri: string): string {
  const extension = uri.split('?')[0]!.split('.').pop()!.toLowerCase();
  return extension === 'png' || extension === 'webp' ? `image/${extension}` : 'image/jpeg';
}

async function storePhoto({ session, taskId, fileUri }: Parameters<LucrarePhotoUpload>[0]) {
  const errorPrefix = 'lucrare_photo';
  const ofTask = { taskId, workflowVersion: 2 };
  const intent = await callNow<{ evidenceId?: unknown; uploadUrl?: unknown } | null>(
    session,
    'tasks:generateCompletionEvidenceUploadUrlForSession',
    ofTask,
  );
  const { evidenceId, uploadUrl } = intent ?? {};
  if (typeof evidenceId !== 'string' || typeof uploadUrl !== 'string') throw new Error('lucrare_photo_intent_invalid');
  const storageId = await uploadPhoto({ uploadUrl, photo: fileUri, mimeType: lucrarePhotoMime(fileUri), errorPrefix });
  return { ...ofTask, evidenceId, storageId };
}

export const uploadLucrarePhoto: LucrarePhotoUpload = (photo) =>
  sendAsBefore(
    [photo.taskId, photo.fileUri],
    () => storePhoto(photo),
    async (stored) => {
      await callNow(photo.session, 'tasks:attachCompletionEvidenceForSession', stored);
      return stored.evidenceId;
    },
  );
