/*
 * Chooses what a worker reads about a field action that has not been accepted, and whether he is
 * offered to send it again. `outboxWords` goes from the state and failure disposition to one of
 * four outcomes, and takes the reason from the error code only for a refusal. `refusedCaption` can
 * also be used alone, by callers that hold an error code but no queued action.
 */
import type { FieldAction } from '@/database/mobileAgentV1';
import { copy } from '@/i18n/copy';
import { type RefusalReason, reasonOfCode } from '@/services/foundation/refusalReason';

export type QueuedAction = Pick<FieldAction, 'state' | 'failureDisposition' | 'lastErrorCode'>;

/** Romanian speaks of a request in the feminine, of a step in the masculine. */
export type OutboxNoun = 'request' | 'action';

export interface OutboxWords {
  label: string;
  caption: string;
  tone: 'calm' | 'wait' | 'refused';
  /** Only where sending it again is safe. */
  canRetry: boolean;
}

/**
 * Both nouns need the same keys, because the caption is picked by noun first and by outcome
 * second. `refusedFor` must keep its `{{reason}}` slot.
 */
const CAPTIONS = {
  request: {
    onItsWay: 'Se trimite singură când revine internetul.',
    inReview: 'Cererea e păstrată pe telefon; biroul trebuie să verifice contul tău.',
    refused: 'Serverul a refuzat-o. Spune biroului ce ai vrut să notezi.',
    refusedFor: 'Serverul a refuzat-o: {{reason}} Spune biroului ce ai vrut să notezi.',
    exhausted:
      'Cererea e păstrată pe telefon; nu a mers de mai multe ori, de obicei din lipsă de semnal. Se poate retrimite în siguranță.',
  },
  action: {
    onItsWay: 'Se trimite singur când revine internetul.',
    inReview: 'Pasul e păstrat pe telefon; biroul trebuie să verifice contul tău.',
    refused: 'Serverul l-a refuzat. Spune biroului ce ai vrut să notezi.',
    refusedFor: 'Serverul l-a refuzat: {{reason}} Spune biroului ce ai vrut să notezi.',
    exhausted:
      'Pasul e păstrat pe telefon; nu a mers de mai multe ori, de obicei din lipsă de semnal. Se poate retrimite în siguranță.',
  },
};

/**
 * Partial on purpose of use: a reason without words here gives null from `refusalWords`, and the
 * caption falls back to the general refusal. Each text is a full sentence, since another follows
 * it in `refusedFor`.
 */
const REASONS: Partial<Record<RefusalReason, string>> = {
  changed: 'Între timp s-a schimbat ceva pe server.',
  access: 'Nu mai ai dreptul la acest pas sau nu mai ești pe șantier.',
  gone: 'Nu mai există pe server.',
  invalid: 'Datele nu au fost primite așa cum erau scrise.',
};

interface Refused {
  lastErrorCode?: string | null;
}

/**
 * Null both when the code leads to no reason and when the reason has no words, so a caller cannot
 * tell the two apart.
 */
export function refusalWords({ lastErrorCode }: Refused): string | null {
  const reason = reasonOfCode(lastErrorCode ?? '');
  const words = reason && REASONS[reason];
  return words ? copy(words) : null;
}

/** Why the server has refused it, and what the worker can do then. */
export function refusedCaption(refused: Refused, noun: OutboxNoun): string {
  const reason = refusalWords(refused);
  return reason ? copy(CAPTIONS[noun].refusedFor, { reason }) : copy(CAPTIONS[noun].refused);
}

/** What a worker is told of a field action that the server has not accepted yet. */
export function outboxWords(action: QueuedAction, noun: OutboxNoun = 'action'): OutboxWords {
  const { state, failureDisposition } = action;
  const captions = CAPTIONS[noun];
  // Both conditions must hold. An action with a disposition is shown as stopped even if its state
  // is not `dead_letter`.
  if (state !== 'dead_letter' && !failureDisposition) {
    return { label: copy('Pe telefon'), caption: copy(captions.onItsWay), tone: 'calm', canRetry: false };
  }
  if (failureDisposition === 'review_required') {
    return { label: copy('Necesită verificare'), caption: copy(captions.inReview), tone: 'wait', canRetry: false };
  }
  // The one outcome that offers a retry: the attempts ran out, but the server has not refused the
  // action.
  if (failureDisposition === 'transient_exhausted') {
    return { label: copy('Reîncercare necesară'), caption: copy(captions.exhausted), tone: 'wait', canRetry: true };
  }
  // Whatever is left is treated as refused, including a `dead_letter` with no disposition, so an
  // unfamiliar case never offers a retry.
  return { label: copy('Nu s-a trimis'), caption: refusedCaption(action, noun), tone: 'refused', canRetry: false };
}
