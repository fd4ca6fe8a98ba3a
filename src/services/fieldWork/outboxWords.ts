import type { FieldAction } from '@/database/mobileAgentV1';
import { copy } from '@/i18n/copy';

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

/** The first that fits the error's code counts. */
const REFUSAL_REASONS: [RegExp, string][] = [
  [/stale|revision|snapshot|conflict/i, 'Între timp s-a schimbat ceva pe server.'],
  [
    /forbidden|not_assigned|not_on_site|permission|scope/i,
    'Nu mai ai dreptul la acest pas sau nu mai ești pe șantier.',
  ],
  [/not_found|deleted|missing/i, 'Nu mai există pe server.'],
  [/invalid|too_many|too_long|range/i, 'Datele nu au fost primite așa cum erau scrise.'],
];

export function refusalReason({ lastErrorCode }: { lastErrorCode?: string | null }): string | null {
  const reason = REFUSAL_REASONS.find(([pattern]) => pattern.test(lastErrorCode ?? ''))?.[1];
  return reason ? copy(reason) : null;
}

/** What a worker is told of a field action that the server has not accepted yet. */
export function outboxWords(action: QueuedAction, noun: OutboxNoun = 'action'): OutboxWords {
  const { state, failureDisposition } = action;
  const captions = CAPTIONS[noun];
  if (state !== 'dead_letter' && !failureDisposition) {
    return { label: copy('Pe telefon'), caption: copy(captions.onItsWay), tone: 'calm', canRetry: false };
  }
  if (failureDisposition === 'review_required') {
    return { label: copy('Necesită verificare'), caption: copy(captions.inReview), tone: 'wait', canRetry: false };
  }
  if (failureDisposition === 'transient_exhausted') {
    return { label: copy('Reîncercare necesară'), caption: copy(captions.exhausted), tone: 'wait', canRetry: true };
  }
  const reason = refusalReason(action);
  const caption = reason ? copy(captions.refusedFor, { reason }) : copy(captions.refused);
  return { label: copy('Nu s-a trimis'), caption, tone: 'refused', canRetry: false };
}
