/*
 * Holds the open leave form of one worker and turns it into a queued request. Changes are accepted
 * while the draft is in its editing phase; submitting freezes it under its id, hands it to the
 * queue and then empties the form. The id ties the steps together: it changes with the content, so
 * a repeated submission is known as the same one.
 */
import { changes, type DraftState, OpenDraft } from '@/services/foundation/drafts/openDraft';
import { type CompleteSessionOwner, isCompleteOwner, type SessionOwner } from '@/store/authStore';
import { type LeaveDraft, leaveDraftService, newLeaveDraftOperationId, periodOf } from './leaveDraftService';
import { pendingSubmissionsService } from './pendingSubmissionsService';
import type { PendingSubmission } from './types';

export type LeaveDraftState = DraftState<LeaveDraft>;
export type LeaveDraftPatch = Partial<Pick<LeaveDraft, 'type' | 'startDate' | 'endDate' | 'notes' | 'showNotes'>>;

export class LeaveDraftEditor extends OpenDraft<CompleteSessionOwner, LeaveDraft> {
  constructor(owner: SessionOwner) {
    super(leaveDraftService, isCompleteOwner(owner) ? owner : null);
  }

  update(patch: LeaveDraftPatch): void {
    const held = this.editable;
    if (held?.phase !== 'editing' || !changes(held, patch)) return;
    // Showing the notes field is not part of the request. Any other change needs a new id, as the
    // old one may not stand for two contents.
    const isSameRequest = Object.keys(patch).every((name) => name === 'showNotes');
    this.edit({ ...held, ...patch, operationId: isSameRequest ? held.operationId : newLeaveDraftOperationId() });
  }

  async prepareSubmission(expectedOperationId: string): Promise<LeaveDraft> {
    const draft: LeaveDraft = { ...this.loaded(), phase: 'submitting' };
    if (expectedOperationId !== draft.operationId) throw new Error('leave_draft_changed_before_submit');
    if (!periodOf(draft)) throw new Error('leave_draft_invalid_period');
    // The frozen draft must be stored before anything is queued: after a restart an editable form
    // could be changed, get a new id and be sent as a second request.
    await this.write(draft);
    return draft;
  }

  /**
   * Freeze, queue, empty the form. Wherever the process ends on this way, what is left is either no request or one
   * under the frozen id, which the queue and the backend each take once.
   */
  async queueRequest(expectedOperationId: string): Promise<PendingSubmission<'leave_request'>> {
    const owner = this.ownScope();
    const draft = await this.prepareSubmission(expectedOperationId);
    const notes = draft.notes.trim();
    // The period exists, since preparing the submission rejects a draft without one. Notes of
    // spaces only are left out.
    const request = { type: draft.type, ...periodOf(draft)!, ...(notes && { notes }) };
    const { operationId, meant } = draft;
    const item = await pendingSubmissionsService.enqueue(
      'leave_request',
      request,
      owner,
      undefined,
      operationId,
      meant?.corrects,
    );
    // The request is already queued, so a failure here is not the worker's concern. The form stays
    // frozen, and submitting it again repeats the same id.
    await this.clearAfterQueue(draft.operationId).catch(() => undefined);
    return item;
  }
}
