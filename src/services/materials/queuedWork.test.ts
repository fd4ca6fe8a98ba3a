/*
 * Checks how material work still waiting on the phone is listed and worded: amounts with their
 * units, the choice of outbox entries, and the label, colour and retry of each state. It also
 * covers the shared outbox sentences that explain why the server refused something, since a
 * refused request adds them to its own caption.
 */
import { outboxWords } from '@/services/fieldWork/outboxWords';
import { TONES } from '@/theme/ink';
import { amountWords } from './amountWords';
import {
  type QueuedMaterialAction,
  queuedMaterialWork,
  queuedMaterialWorkLine,
  queuedMaterialWorkState,
} from './queuedWork';

/**
 * By default a request that was given up with no disposition recorded and an empty payload, the
 * case in which the code has least to go on.
 */
const row = (fields: Partial<QueuedMaterialAction>): QueuedMaterialAction => ({
  operationId: 'op',
  actionType: 'material_request',
  payload: {},
  state: 'dead_letter',
  failureDisposition: null,
  lastErrorCode: null,
  ...fields,
});

// The amount is rounded before singular or plural is chosen, so 1.0004 is "1 sac", even when the
// unit came in as a plural. Romanian puts "de" before the noun when the last two digits are 00 or
// 20 to 99: 119 goes without it, 120 and 1200 take it. "kg" does not change, and without a unit
// the number stands alone.
test.each([
  [1.0004, 'saci', '1 sac'],
  [0, 'sac', '0 saci'],
  [22.5, 'sac', '22,5 saci'],
  [119, 'bidon', '119 bidoane'],
  [120, 'bidon', '120 de bidoane'],
  [1200, 'rolă', '1.200 de role'],
  [20, 'kg', '20 kg'],
  [3, '', '3'],
])('%s %s reads "%s"', (amount, unit, words) => {
  expect(amountWords(amount, unit)).toBe(words);
});

test('material work that waits is listed, also where its payload lacks something', () => {
  // Two of the five entries must go: the finished one and the one that is no material work.
  const listed = queuedMaterialWork([
    row({ state: 'done' }),
    row({ actionType: 'issue_report' }),
    row({}),
    row({
      actionType: 'material_consumption',
      payload: { materialName: ' Ciment ', quantityMilli: 2500, unit: 'sac' },
    }),
    row({ actionType: 'material_consumption', payload: { unit: 'sac' } }),
  ]);
  // A request without a quantity still shows the default unit "buc". A declaration without one
  // shows nothing, although its unit is known.
  expect(listed.map(queuedMaterialWorkLine)).toEqual([
    { title: 'Cerere de materiale', name: 'Material', amount: 'buc' },
    { title: 'Am folosit material', name: 'Ciment', amount: '2,5 saci' },
    { title: 'Am folosit material', name: 'Material', amount: '' },
  ]);
});

// The last row is where the two kinds part: with no disposition, a given-up declaration reads as
// not sent, while a request still reads as waiting on the phone.
test.each<[Partial<QueuedMaterialAction>, string, string, 'amber' | 'red', boolean]>([
  [{ state: 'retry_waiting' }, 'Pe telefon', 'Pe telefon', 'amber', false],
  [{ failureDisposition: 'transient_exhausted' }, 'Reîncercare necesară', 'Reîncercare necesară', 'amber', true],
  [{ failureDisposition: 'permanent' }, 'Nu s-a trimis', 'Nu s-a trimis', 'red', false],
  [{ failureDisposition: 'review_required' }, 'Necesită verificare', 'Necesită verificare', 'amber', false],
  [{}, 'Nu s-a trimis', 'Pe telefon', 'amber', false],
])('%j reads "%s" as a step and "%s" as a request', (fields, ofStep, label, tone, canRetry) => {
  // The same fields are worded twice, first as a use declaration and then, through the default of
  // row, as a request.
  expect(queuedMaterialWorkState(row({ ...fields, actionType: 'material_consumption' }))).toMatchObject({
    label: ofStep,
    canRetry,
  });
  expect(queuedMaterialWorkState(row(fields))).toMatchObject({ label, color: TONES[tone].base, canRetry });
});

// The fragments take in the punctuation around the reason. An unknown code gives no reason, so the
// sentence goes straight on to "Spune".
test.each([
  ['OLD_SNAPSHOT', 'Serverul a refuzat-o: Între timp s-a schimbat ceva pe server. Spune'],
  ['invalid_scope', ': Nu mai ai dreptul la acest pas'],
  ['task_not_found', ': Nu mai există pe server.'],
  ['other', 'Serverul a refuzat-o. Spune'],
])('the refusal %s is explained', (lastErrorCode, words) => {
  expect(outboxWords(row({ failureDisposition: 'permanent', lastErrorCode }), 'request').caption).toContain(words);
});

test('whoever is to correct a refused request is told what was wrong with it', () => {
  const refused = row({ failureDisposition: 'permanent', lastErrorCode: 'material_request_invalid' });
  // The pattern is tied to the end: the reason follows the request's own caption after a single
  // space, and nothing comes after it.
  expect(queuedMaterialWorkState(refused)).toMatchObject({
    tone: 'refused',
    caption: expect.stringMatching(/a refuzat-o\. Datele nu au fost primite așa cum erau scrise\.$/),
  });
});
