/*
 * Turns outbox entries for material requests and use declarations into what a worker sees while
 * they wait: a title, a name, an amount, and a state with its colour. The list is filtered first,
 * then each entry is worded from its payload and its failure disposition. Payloads are read
 * defensively, since an entry has to be shown even when parts of it are missing.
 */
import type { FieldAction } from '@/database/mobileAgentV1';
import { copy } from '@/i18n/copy';
import { outboxWords, type QueuedAction, refusalWords } from '@/services/fieldWork/outboxWords';
import { TONES } from '@/theme/ink';
import { finiteOrNull, toText, trimmedOrNull } from '@/utils/plainData';
import { amountWords } from './amountWords';

export type QueuedMaterialAction = QueuedAction & Pick<FieldAction, 'operationId' | 'actionType' | 'payload'>;

export interface QueuePresentation {
  label: string;
  color: string;
  caption: string;
}

/**
 * The keys are the failure dispositions, with "none" standing in for null, so a new disposition
 * needs an entry here. The texts are kept as written and go through copy() when they are shown.
 */
const REQUEST_STATES = {
  none: { label: 'Pe telefon', caption: 'Se trimite singură când revine internetul.' },
  review_required: {
    label: 'Necesită verificare',
    caption: 'Cererea este păstrată; suportul trebuie să verifice identitatea lucrătorului.',
  },
  permanent: { label: 'Nu s-a trimis', caption: 'Cererea este păstrată pe telefon, dar serverul a refuzat-o.' },
  transient_exhausted: {
    label: 'Reîncercare necesară',
    caption: 'Cererea este păstrată pe telefon și poate fi retrimisă în siguranță.',
  },
};

/**
 * Red is kept for what the server refused for good; everything else stays amber.
 */
const colorOf = (isRefused: boolean) => (isRefused ? TONES.red : TONES.amber).base;

/** The requests and use declarations that the server has not accepted yet. */
export const queuedMaterialWork = <Action extends QueuedMaterialAction>(actions: readonly Action[]): Action[] =>
  actions.filter(
    ({ actionType, state }) =>
      (actionType === 'material_request' || actionType === 'material_consumption') && state !== 'done',
  );

/**
 * The two kinds store their amounts differently: a request has a plain quantity, shown as it is
 * stored, while a declaration has thousandths, so 2500 with "sac" reads "2,5 saci".
 */
export function queuedMaterialWorkLine({ actionType, payload }: QueuedMaterialAction) {
  const name = trimmedOrNull(payload.materialName) ?? copy('Material');
  const unit = typeof payload.unit === 'string' ? payload.unit : '';
  if (actionType === 'material_consumption') {
    // Null when the payload has no usable number. The amount is then left empty, so that a unit
    // does not stand there alone.
    const milli = finiteOrNull(payload.quantityMilli);
    return { title: copy('Am folosit material'), name, amount: milli === null ? '' : amountWords(milli / 1000, unit) };
  }
  return {
    title: copy('Cerere de materiale'),
    name,
    amount: `${toText(payload.quantity ?? '')} ${unit || 'buc'}`.trim(),
  };
}

export function localQueuePresentation({ failureDisposition }: QueuedAction): QueuePresentation {
  // Looks at the disposition alone, not at the state: an entry that was given up without one gets
  // the same words as one that is still to be sent.
  const { label, caption } = REQUEST_STATES[failureDisposition ?? 'none'];
  return { label: copy(label), caption: copy(caption), color: colorOf(failureDisposition === 'permanent') };
}

/** A request has words of its own; a use declaration takes those of every other step. */
export function queuedMaterialWorkState(action: QueuedMaterialAction) {
  const { label, caption, tone, canRetry } = outboxWords(action);
  if (action.actionType === 'material_consumption') {
    // For a declaration the colour follows the tone of the shared words, for a request the
    // disposition.
    return { label, caption, tone, color: colorOf(tone === 'refused'), canRetry };
  }
  const request = localQueuePresentation(action);
  // Unless the refusal is final, a request has the tone "wait" whatever the shared words say;
  // whether it can be retried is still theirs to decide.
  if (action.failureDisposition !== 'permanent') return { ...request, tone: 'wait' as const, canRetry };
  // Whoever is to correct it has to know what was wrong.
  return { ...request, caption: [request.caption, refusalWords(action)].filter(Boolean).join(' '), tone, canRetry };
}

/** For the card in which all entries are shown that the office lacks. */
export const describeQueuedWork = (action: QueuedMaterialAction) => ({
  ...action,
  ...queuedMaterialWorkLine(action),
  words: queuedMaterialWorkState(action),
});
