import { OpenEntry } from '@/services/foundation/drafts/openEntry';
import { createMobileFieldOperationId, recordMobileAgentRelease1FieldAction } from '@/services/mobileAgent/bridge';
import { type CompleteSessionOwner, isCompleteOwner, type SessionOwner } from '@/store/authStore';
import type { MaterialDraft, MaterialDraftService } from './draftService';

export class MaterialDraftEditor<Draft extends MaterialDraft> extends OpenEntry<CompleteSessionOwner, Draft> {
  constructor(
    private readonly service: MaterialDraftService<Draft>,
    owner: SessionOwner,
  ) {
    super(service, isCompleteOwner(owner) ? owner : null);
  }

  readonly prepare = async (projectId: string): Promise<Draft> =>
    this.freeze(this.loaded(), projectId, (time) => this.service.identify(createMobileFieldOperationId(), time));

  /**
   * Freeze, record, empty the form. Wherever the process ends on this way, the next try records the frozen id again,
   * which the outbox and the server each take once. A form that is closed meanwhile stops nothing, another session does:
   * then it answers false.
   */
  readonly send = async (projectId: string, isCurrent: () => boolean): Promise<boolean> => {
    const draft = await this.prepare(projectId);
    if (!isCurrent()) return false;
    const input = this.service.inputOf(this.ownScope(), draft);
    const answer = await recordMobileAgentRelease1FieldAction(input);
    if (!isCurrent()) return false;
    if (answer.status !== 'recorded' || answer.id !== input.operationId) throw new Error(this.service.receiptMismatch);
    await this.clearAfterQueue(input.operationId);
    return isCurrent();
  };
}
