/*
 * Lets a worker add photos to an open problem and resolve it. A photo passes through three calls
 * in order: begin records what will be uploaded and gives the URL, finalize ties the stored file
 * to that record, and attach makes it evidence. Resolving accepts only photos that were attached
 * to the same problem. The mutation token handed out by one call is expected by the next, so that
 * a change made in between is noticed.
 */
import { v } from 'convex/values';
import { mutation, refusal } from '../define';
import { answerOnce } from '../rules/givenAnswers';
import { changeIssue, requireOpenIssue } from '../rules/issues';
import { requireSession } from '../rules/sessions';
import { mutationTokenOf } from '../rules/tasks/task';
import type { Reader } from '../store';

const MOST_PHOTO_BYTES = 10_000_000;
const PHOTO_TYPES = ['image/jpeg', 'image/png', 'image/webp'];
const OF_ISSUE = { sessionToken: v.string(), issueId: v.string() };

const noSuchPhoto = () => refusal('issue_photo_invalid', 'That is no photo of this problem');

/**
 * A photo that does not exist and one of another worker get the same refusal, so the answer does
 * not tell which ids are in use.
 */
function requireOwnPhoto(db: Reader, workerId: string, uploadIntentId: string) {
  const photo = db.get('issuePhotos', uploadIntentId);
  if (photo?.workerId !== workerId) throw noSuchPhoto();
  return photo;
}

export const beginIssuePhotoUploadForSession = mutation({
  args: { ...OF_ISSUE, fileName: v.string(), mimeType: v.string(), byteSize: v.number() },
  run: (context, { sessionToken, issueId, mimeType, byteSize }) => {
    const { worker } = requireSession(context, sessionToken);
    const issue = requireOpenIssue(context.db, worker, issueId);
    // Written as a negated range so that NaN is refused as well: it fails both comparisons. A size
    // of exactly 10,000,000 bytes still passes.
    if (!PHOTO_TYPES.includes(mimeType) || !(byteSize > 0 && byteSize <= MOST_PHOTO_BYTES)) throw noSuchPhoto();
    const workerId = worker._id;
    const uploadIntentId = context.db.insert('issuePhotos', {
      issueId,
      workerId,
      mimeType,
      byteSize,
      isAttached: false,
    })._id;
    // The purpose ties the upload to this one photo. Finalizing compares the same string, so a
    // file uploaded for another photo cannot be used here.
    const uploadUrl = context.storage.uploadUrl({ workerId, purpose: `issue:${uploadIntentId}` });
    return { uploadUrl, uploadIntentId, expectedIssueMutationToken: mutationTokenOf(issue) };
  },
});

export const finalizeIssuePhotoUploadForSession = mutation({
  args: { sessionToken: v.string(), uploadIntentId: v.string(), storageId: v.string() },
  run: (context, { sessionToken, uploadIntentId, storageId }) => {
    const { db } = context;
    const { mimeType, byteSize } = requireOwnPhoto(
      db,
      requireSession(context, sessionToken).worker._id,
      uploadIntentId,
    );
    const file = db.get('storedFiles', storageId);
    // Compares the stored file with what was declared at the beginning: purpose, size and type. A
    // missing file fails on its purpose, so the later comparisons can read it.
    if (file?.purpose !== `issue:${uploadIntentId}` || file.byteLength !== byteSize || file.contentType !== mimeType) {
      throw noSuchPhoto();
    }
    db.patch('issuePhotos', uploadIntentId, { storageId });
    return null;
  },
});

export const attachIssuePhotoEvidenceForSession = mutation({
  args: { ...OF_ISSUE, uploadIntentId: v.string(), expectedIssueMutationToken: v.string() },
  run: (context, { sessionToken, issueId, uploadIntentId, expectedIssueMutationToken }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    const photo = requireOwnPhoto(db, worker._id, uploadIntentId);
    // A photo without storageId was begun but not finalized, and cannot serve as evidence yet.
    if (photo.issueId !== issueId || !photo.storageId) throw noSuchPhoto();
    // A repeat ends here, before the expected token is compared, so it succeeds even if the
    // problem has changed since. It carries no committed token, as nothing was changed.
    if (photo.isAttached) return { evidenceId: uploadIntentId };
    // No field is changed, but the call goes through changeIssue all the same, and the token
    // returned below is taken from its result.
    const issue = changeIssue(context, requireOpenIssue(db, worker, issueId, expectedIssueMutationToken), {});
    db.patch('issuePhotos', uploadIntentId, { isAttached: true });
    return { evidenceId: uploadIntentId, committedIssueMutationToken: mutationTokenOf(issue) };
  },
});

export const resolveIssueForSession = mutation({
  args: {
    ...OF_ISSUE,
    resolutionNotes: v.string(),
    resolutionEvidenceIds: v.optional(v.array(v.string())),
    expectedIssueMutationToken: v.string(),
    intentId: v.string(),
    idempotencyKey: v.string(),
  },
  run: (context, { sessionToken, issueId, resolutionNotes, resolutionEvidenceIds = [], ...args }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    // The checks are inside the callback on purpose. Outside it, a repeat of a successful call
    // would meet the resolved problem before answerOnce had seen its key.
    return answerOnce(db, { functionName: 'resolveIssue', key: args.idempotencyKey, workerId: worker._id }, () => {
      const issue = requireOpenIssue(db, worker, issueId, args.expectedIssueMutationToken);
      if (issue.ownerId !== worker._id) throw refusal('issue_resolve_forbidden', 'Only its owner resolves a problem');
      if (resolutionNotes.trim().length < 3) throw refusal('issue_resolution_invalid', 'Say what was done');
      const photos = resolutionEvidenceIds.map((id) => db.get('issuePhotos', id));
      // An unknown id gives no photo and fails too. An empty list passes, so photos are optional.
      if (!photos.every((photo) => photo?.issueId === issueId && photo.isAttached)) throw noSuchPhoto();
      changeIssue(context, issue, { status: 'resolved', resolutionNotes, resolutionEvidenceIds });
      return null;
    });
  },
});
