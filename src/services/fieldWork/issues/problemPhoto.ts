/*
 * Sends one photo of an issue to the server: it asks for an upload address, uploads the bytes,
 * finalizes the upload and attaches the photo to the issue. The first three steps form storePhoto,
 * whose result is all that the last step needs. sendAsBefore joins the two halves under the issue
 * id and the file's address.
 */
import { readSealedFile } from '@/platform/sealedFiles';
import { callNow } from '@/services/foundation/callNow';
import { uploadPhoto } from '@/services/foundation/photoUpload';
import type { CapturedSession } from '@/store/signedIn';
import { sendAsBefore } from '../onlineCall';
import { lucrarePhotoMime } from '../tasks/lucrarePhoto';

export interface ProblemPhotoUploadResult {
  evidenceId: string;
  /** The issue's mutation token now that it carries the photo. Null where an earlier call has attached it. */
  token: string | null;
}

interface ProblemPhoto {
  session: CapturedSession;
  issueId: string;
  fileUri: string;
}

interface UploadIntent {
  uploadUrl: string;
  uploadIntentId: string;
  expectedIssueMutationToken: string;
}

const errorPrefix = 'problem_photo';

async function storePhoto({ session, issueId, fileUri }: ProblemPhoto) {
  const bytes = await readSealedFile(fileUri);
  const mimeType = lucrarePhotoMime(fileUri);
  // split gives at least one part, so pop finds something; an address that ends in a slash gives
  // an empty name, and the fixed one is used.
  const fileName = fileUri.split('/').pop()!.slice(0, 200) || 'poza.jpg';
  const { uploadUrl, uploadIntentId, expectedIssueMutationToken } = await callNow<UploadIntent>(
    session,
    'issues:beginIssuePhotoUploadForSession',
    { issueId, fileName, mimeType, byteSize: bytes.length },
  );
  const storageId = await uploadPhoto({ uploadUrl, photo: bytes, mimeType, errorPrefix });
  // Needs the storage id, so it can only follow the upload.
  await callNow(session, 'issues:finalizeIssuePhotoUploadForSession', { uploadIntentId, storageId });
  // This object is sent unchanged as the arguments of the attaching call; a field added here would
  // reach the server as well.
  return { issueId, uploadIntentId, expectedIssueMutationToken };
}

export async function uploadProblemPhoto(photo: ProblemPhoto): Promise<ProblemPhotoUploadResult> {
  const { session, issueId, fileUri } = photo;
  // The token becomes null when the answer leaves it out.
  const { evidenceId, committedIssueMutationToken: token = null } = await sendAsBefore(
    [issueId, fileUri],
    () => storePhoto(photo),
    (stored) =>
      callNow<{ evidenceId: string; committedIssueMutationToken?: string }>(
        session,
        'issues:attachIssuePhotoEvidenceForSession',
        stored,
      ),
  );
  return { evidenceId, token };
}
