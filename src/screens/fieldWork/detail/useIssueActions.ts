/*
 * Lets a worker report an issue as resolved, with a note and photos. Unlike the machine's actions
 * this is decided online: resolve checks the input, sends the decision with the issue's mutation
 * token, and then reloads the subject. Uploading a photo changes that token, so the newest one is
 * chosen from the snapshot and the last upload. The note and photos are cleared after success
 * alone; each failure returns before that.
 */
import { useState } from 'react';
import { wakeThen } from '@/hooks/fieldWork/useFieldStoreRead';
import { useLucrarePhotos } from '@/hooks/fieldWork/useLucrarePhotos';
import { useEntered } from '@/hooks/useEntered';
import { useLatest } from '@/hooks/useLatest';
import { uploadProblemPhoto } from '@/services/fieldWork/issues/problemPhoto';
import { decideOnce, NOT_CONFIRMED } from '@/services/fieldWork/onlineCall';
import { goesWithoutPhoto } from '@/services/fieldWork/tasks/reportChecks';
import { wasUnheard } from '@/services/foundation/callFailure';
import { refusalReason } from '@/services/foundation/refusalReason';
import { dropUndefined } from '@/utils/plainData';
import type { SubjectDetail } from './useSubjectDetail';

export type IssueActions = ReturnType<typeof useIssueActions>;

/** Does nothing for a subject that is no issue. */
export function useIssueActions(detail: SubjectDetail) {
  const { session, complain } = detail;
  const issueId = detail.subjectType === 'issue' ? detail.subjectId : null;
  const [resolution, setResolution] = useEntered('issue_resolution', issueId, '');

  // A photo changes the issue. The token that it brings counts until the phone's copy brings another.
  const ofSnapshot = detail.snapshot?.payload.mutationToken;
  // An upload may end several renders after it began, when the `ofSnapshot` of its own render is
  // out of date.
  const latestOfSnapshot = useLatest(ofSnapshot);
  const [ofPhoto, setOfPhoto] = useState<{ token: string; inPlaceOf: unknown } | null>(null);
  // If the snapshot had token A when a photo brought B, B is used while the snapshot still says A.
  // Once it says anything else, the snapshot's token counts again.
  const token = ofPhoto && ofPhoto.inPlaceOf === ofSnapshot ? ofPhoto.token : ofSnapshot;
  const photos = useLucrarePhotos(issueId, async ({ taskId, ...photo }) => {
    // The photo hook calls its subject `taskId`; here that is the issue's id.
    const attached = await uploadProblemPhoto({ ...photo, issueId: taskId });
    if (attached.token) setOfPhoto({ token: attached.token, inPlaceOf: latestOfSnapshot.current });
    else void wakeThen(detail.reloadSubject);
    return attached.evidenceId;
  });

  const resolutionNotes = resolution.trim();
  const saysEnough = resolutionNotes.length >= 3;

  async function resolve(): Promise<void> {
    if (!issueId) return;
    if (!saysEnough) return complain('Scrie pe scurt ce ai făcut.');
    // Asked only while a photo is unsent. A refusal ends here, with the note and the photos kept.
    if (photos.unsent && !(await goesWithoutPhoto(photos))) return;
    if (typeof token !== 'string') return complain('Actualizează lista și încearcă din nou.');
    detail.setMessage(null);
    try {
      await decideOnce(
        session,
        'issues:resolveIssueForSession',
        'issue_resolve',
        dropUndefined({
          issueId,
          resolutionNotes,
          resolutionEvidenceIds: photos.readyEvidenceIds.length > 0 ? photos.readyEvidenceIds : undefined,
          expectedIssueMutationToken: token,
        }),
      );
    } catch (error) {
      // Nobody knows whether an unheard decision arrived, so it is told as unconfirmed and not as
      // unsent.
      if (wasUnheard(error)) return complain(NOT_CONFIRMED);
      if (refusalReason(error) !== 'changed') {
        return complain('Rezolvarea nu s-a trimis. Ai nevoie de semnal; încearcă din nou.');
      }
      // The screen has no button that updates, and leaving it would lose the text.
      void wakeThen(detail.reloadSubject);
      return complain('Problema s-a schimbat între timp. Actualizează și încearcă din nou.');
    }
    setResolution('');
    photos.clear();
    detail.setMessage({ kind: 'success', text: 'Rezolvarea e trimisă. Biroul o verifică.' });
    void wakeThen(detail.reloadSubject);
  }

  // Runs under the detail's own busy state, which it shares with recorded actions.
  return { resolution, setResolution, saysEnough, photos, resolveIssue: () => detail.run(resolve) };
}
