/*
 * Checks the rules of the form on one shared line and one waiting entry. Amounts are in
 * thousandths: 40_000 executed and 5000 waiting make 45_000 done out of 50_000. The typed helper
 * lays a few changes over an empty form on that line and assesses the result.
 */
import { emptyForm, type QuantityForm } from '@/services/worksiteQuantities/quantityDraft';
import type { DevizLine } from '@/services/worksiteQuantities/quantityRules';
import type { QuantityEntry, SiteLinesResult } from '@/services/worksiteQuantities/quantityRuntime';
import { assess, daysToChoose, formOfRefused, linesToChoose, sitesOf } from './quantityForm';

const wall: DevizLine = {
  ...{ lineCode: '03.04', description: 'Zidărie', chapterName: 'Parter', unit: 'mc', unitMultiplier: 1 },
  ...{ executedMilli: 40_000, contractedMilli: 50_000 },
};
const waiting = {
  ...{ lineCode: '03.04', state: 'pending', updatedAt: 1, quantityDeltaMilli: 5000, unitMultiplier: 1, note: null },
  ...{ dayKey: '2026-06-01', photoUris: ['one', 'gone'], photoStorageIds: [null, ''] },
} as QuantityEntry;
/**
 * Fetched at 9, after the entry was updated at 1; being still pending, the entry counts as waiting
 * all the same.
 */
const fetched: SiteLinesResult = { source: 'phone', fetchedAt: 9, answer: { kind: 'ready', lines: [wall] } };
const choosable = linesToChoose(fetched, [waiting], []);
const typed = (changes: Partial<QuantityForm>) =>
  assess({ ...emptyForm('2026-06-15'), line: wall, ...changes }, choosable);

// The cases sit on the edges. 45_000 + 5001 is one over the estimate, which is reported but may be
// saved. Taking back 45_000 leaves exactly zero and is allowed; 45_001 would leave -1 and is not.
// A missing reason has its own flag, so problem stays null there.
test.each<[string, Partial<QuantityForm>, object]>([
  ['within the estimate', { text: '5' }, { done: 45_000, waiting: 5000, isOverEstimate: false, canSave: true }],
  ['over the estimate', { text: '5,001' }, { isOverEstimate: true, canSave: true }],
  [
    'a correction of all that was done',
    { text: '45', isCorrection: true, note: 'Măsurat din nou' },
    { delta: -45_000, isBelowZero: false, canSave: true },
  ],
  [
    'a correction of more than that',
    { text: '45,001', isCorrection: true, note: 'Măsurat din nou' },
    { isBelowZero: true, canSave: false },
  ],
  [
    'a correction without a reason',
    { text: '1', isCorrection: true },
    { isReasonTooShort: true, problem: null, canSave: false },
  ],
  ['while its photo is on its way', { text: '5', isPicking: true }, { delta: 5000, canSave: false }],
  ['nothing typed', { text: '' }, { problem: null, canSave: false }],
])('%s', (_, changes, outcome) => {
  expect(typed(changes)).toMatchObject(outcome);
});

test('a refused quantity opens as it was, without the photo that was gone, also on a day that is no longer offered', () => {
  // No lines are given, so the line is null. The minus sign moves into isCorrection, and the text
  // holds the bare amount.
  const form = formOfRefused({ ...waiting, quantityDeltaMilli: -1_250_500 }, []);
  expect(form).toMatchObject({ line: null, text: '1250,5', isCorrection: true, photoUris: ['one'] });
  // The refused day is added because it is not later than the first offered one. When it is
  // already offered, as below, it is listed once.
  expect(daysToChoose(['2026-06-15'], form)).toEqual(['2026-06-15', '2026-06-01']);
  expect(daysToChoose(['2026-06-01'], form)).toEqual(['2026-06-01']);
});

test('sites under way come first', () => {
  // The third has no name and is dropped, although it is under way.
  const projects = [
    { _id: 'a', name: 'Planificat', status: 'planificat' },
    { _id: 'b', name: 'În execuție', status: 'in_executie' },
    { _id: 'c', status: 'in_executie' },
  ];
  expect(sitesOf(projects as never).map(({ id }) => id)).toEqual(['b', 'a']);
});
