import { crypto } from '#platform/crypto';
import type { CompleteSessionOwner } from '@/store/authStore';
import { handedIn, type Meant, type Place } from './meant';
import { changes, OpenDraft } from './openDraft';

/** A form that is handed in about a site. */
export interface EntryDraft {
  meant?: Meant;
  /** Names exactly one content, where the form needs that before it is sent. */
  revision?: string;
  /** Set once it was made ready to be sent: it can then only be sent again as it is. */
  submission: { operationId: string } | null;
}

export abstract class OpenEntry<Scope, Draft extends EntryDraft> extends OpenDraft<Scope, Draft> {
  readonly update = (patch: Partial<Omit<Draft, 'submission'>>, here?: Place): void => {
    const held = this.editable;
    if (!held || held.submission || !changes<Draft>(held, patch as Partial<Draft>)) return;
    this.edit({ ...held, ...patch, ...(held.revision && { revision: crypto.randomUuid() }) }, here);
  };

  /** Rejects a draft that says too little. One that is ready already keeps its first identity. */
  protected async freeze(held: Draft, projectId: string, submission: NonNullable<Draft['submission']>): Promise<Draft> {
    const meant = held.meant && handedIn(held.meant, projectId);
    const frozen = held.submission ? held : this.drafts.checked({ ...held, meant, submission }, this.ownScope());
    // Once more where the phone did not take it before: sent all the same, it would be there again with another identity.
    await this.write(frozen);
    return frozen;
  }
}

/** What the outbox is given of it, whenever and however often. Null for one that is not ready. */
export function frozenEntry({ companyId, workerId }: CompleteSessionOwner, { submission, meant }: EntryDraft) {
  if (!submission || !meant?.projectId) return null;
  const { operationId } = submission;
  const { projectId, at: occurredAt, corrects } = meant;
  return {
    ...{ expectedOwner: { companyId, workerId }, operationId, idempotencyKey: operationId, occurredAt, corrects },
    subject: { subjectType: 'site' as const, subjectId: projectId, projectId },
  };
}
