import { crypto } from '#platform/crypto';
import type { CompleteSessionOwner } from '@/store/authStore';
import { type OfficeTime, officeTime } from '@/utils/time';
import { handedIn, type Meant, type Place, placeIn, placeOf, type SiteForm, withMeant } from './meant';
import { changes, OpenDraft } from './openDraft';

/** A form that is handed in about a site. */
export interface EntryDraft extends SiteForm {
  /** Names exactly one content, where the form needs that before it is sent. */
  revision?: string;
}

export abstract class OpenEntry<Scope, Draft extends EntryDraft> extends OpenDraft<Scope, Draft> {
  /**
   * `here` is what the worker sees as his site and task: the form is about that, and not about what he has tapped there
   * before, also when he presses what is chosen already.
   */
  readonly update = (patch: Partial<Omit<Draft, 'submission'>>, here?: Place): void => {
    const held = this.editable;
    if (!held || held.submission) return;
    // Before the phone knew his sites he saw none.
    const isPlaced = this.drafts.meantOf(held)?.projectId;
    const next = { ...held, ...(here && !isPlaced && placeIn(held, here)), ...patch };
    if (changes(held, next)) this.editAnew(next);
  };

  /** Another entry in the same words, of now. */
  readonly makeTodays = (here: Place): void => {
    const held = this.editable;
    if (held && !held.submission) this.editAnew(withMeant(held, { at: officeTime.now(), ...here }));
  };

  /** Rejects a draft that says too little. One that is ready already keeps its first identity. */
  protected async freeze(
    held: Draft,
    projectId: string,
    identify: (occurredAt: OfficeTime) => NonNullable<Draft['submission']>,
  ): Promise<Draft> {
    const meant = { ...this.toHandIn(held), projectId };
    const ready = () => ({ ...withMeant(held, meant), submission: identify(meant.at) });
    const frozen = held.submission ? held : this.drafts.checked(ready(), this.ownScope());
    // Once more where the phone did not take it before: sent all the same, it would be there again with another identity.
    await this.write(frozen);
    return frozen;
  }

  protected toHandIn(held: Draft): Meant {
    return handedIn(this.drafts.meantOf(held) ?? { at: officeTime.now(), ...placeOf(held) });
  }

  private editAnew(draft: Draft): void {
    this.edit({ ...draft, ...(draft.revision && { revision: crypto.randomUuid() }) });
  }
}

/** What the outbox is given of it, whenever and however often. Null for one that is not ready. */
export function frozenEntry({ companyId, workerId }: CompleteSessionOwner, draft: EntryDraft) {
  const { submission, projectId, correctsId: corrects } = draft;
  if (!submission || !projectId) return null;
  const { operationId, occurredAt } = submission;
  return {
    ...{ expectedOwner: { companyId, workerId }, operationId, idempotencyKey: operationId, occurredAt, corrects },
    subject: { subjectType: 'site' as const, subjectId: projectId, projectId },
  };
}
