/*
 * Pins down the rules for quantities, from the typed text to the words on the screen, mostly in
 * tables of input and expected answer. Typed numbers become thousandths of the line's unit, which
 * are then corrected, added up per line and written out again. The rest covers days, the search
 * for lines, and how a failed send is classified and put off. One test moves the shared server
 * time offset and has to put it back.
 */
import { clock } from '#platform/clock';
import { backendIsSilent } from '@/services/foundation/silence';
import { addDaysToKey } from '@/utils/romaniaDay';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import {
  checkQuantityDraft,
  classifyQuantityFailure,
  correctionReasonLength,
  type DevizLine,
  dayWords,
  matchLines,
  measuredText,
  offeredDayKeys,
  parseTypedQuantity,
  phoneMilliByLine,
  type QuantityDraftCheck,
  type QuantityProblem,
  quantityWords,
  recentFirst,
  retryDelayMs,
  todayDayKey,
  waitingOnPhoneWords,
} from './quantityRules';

const readAs = (text: string) => {
  const typed = parseTypedQuantity(text);
  // Null, for text that is no quantity, passes through undivided.
  return typed && typed.digits / typed.scale;
};

// A comma starts the decimals, three at most. A dot before exactly three digits groups thousands,
// so "1.500" is 1500, unless a lone zero leads, as in "0.500"; before one or two digits it is a
// decimal point. Zero, signs and anything above 1e12 are refused.
test.each<[string, number | null]>([
  ['12,5', 12.5],
  ['1.500', 1500],
  ['0.500', 0.5],
  ['0.500.000', null],
  ['1,500', 1.5],
  ['1.5', 1.5],
  ['1.23', 1.23],
  ['1.234,5', 1234.5],
  ['12.345.678', 12_345_678],
  [' 1\u00a0250 ', 1250],
  ['1.000.000.000.000', 1e12],
  ['1000000000001', null],
  ...['1,234.5', '1,2345', '1.2345', '12,', ',5', '1,1,1', '-3', '+3', '0', 'doi'].map((text): [string, null] => [
    text,
    null,
  ]),
])('"%s" is read as %s', (text, value) => {
  expect(readAs(text)).toBe(value);
});

const counts = (quantityDeltaMilli: number, exact = true) => ({ ok: true, quantityDeltaMilli, exact }) as const;
const refused = (reason: QuantityProblem) => ({ ok: false, reason }) as const;

// The typed number is divided by the multiplier and rounded to thousandths: 0,05 by 100 is half a
// thousandth and becomes 1, marked as not exact, while 0,04 by 100 rounds to 0 and is too small.
// The limit of 1e12 thousandths is itself still allowed.
test.each<[string, number, QuantityDraftCheck]>([
  ['12,5', 1, counts(12_500)],
  ['12,5', 100, counts(125)],
  ['0,05', 100, counts(1, false)],
  ['0,04', 100, refused('too_small')],
  ['2,5', 3, counts(833, false)],
  ['1000000000', 1, counts(1e12)],
  ['1000000001', 1, refused('too_large')],
  ['  ', 1, refused('empty')],
  ['-3', 1, refused('not_a_number')],
])('"%s" on a line that counts by %d is %j', (text, multiplier, check) => {
  expect(checkQuantityDraft({ text, multiplier, correction: false })).toEqual(check);
});

test('a correction counts below zero, and needs a reason that says more than "correction"', () => {
  const correct = (note: string, text = '3') => checkQuantityDraft({ text, multiplier: 1, correction: true, note });
  expect(correct('Corecție')).toEqual({ ok: false, reason: 'note_required' });
  // The missing number is reported before the missing reason.
  expect(correct('Corecție', '')).toEqual({ ok: false, reason: 'empty' });
  expect(correct('Corecție: am greșit axa')).toMatchObject({ quantityDeltaMilli: -3000 });
  // Counts letters and digits after the leading word, without spaces or punctuation: "axa B2"
  // gives 5, "am greșit axa" 11. Both ways of writing ț, and none, are recognised.
  const lengths = ['corectie: ', ' CORECŢIA – axa B2', 'Corecție: am greșit axa', '….!'].map(correctionReasonLength);
  expect(lengths).toEqual([0, 5, 11, 0]);
  // The multiplier turns the stored value back into what was typed: 0,125 times 100 is 12,5.
  expect([quantityWords(-1_250_500, 'mc'), quantityWords(125, '', 100)]).toEqual(['−1.250,5 mc', '12,5']);
  // The measured text drops the sign, and must be readable by the parser again.
  expect(readAs(measuredText(-1_250_500))).toBe(1250.5);
});

test('days are those of Romania', () => {
  // Romania is two hours ahead of UTC in winter, so there it is 00:01 on 1 March, just after a
  // leap day.
  const justAfterMidnight = Date.parse('2028-02-29T22:01:00Z');
  const days = offeredDayKeys(justAfterMidnight, 3);
  expect(days).toEqual(['2028-03-01', '2028-02-29', '2028-02-28']);
  expect(days.map((day) => dayWords(day, justAfterMidnight))).toEqual(['azi', 'ieri', '28.02']);
});

const line = (lineCode: string, description: string) =>
  ({ lineCode, description, chapterName: 'Șantier' }) as DevizLine;

test('a line is found by a part of its words without diacritics, and those used last come first', () => {
  const lines = [line('01', 'Săpătură  mecanică'), line('02', 'Zidărie'), line('03', 'Şapă')];
  const codes = (found: DevizLine[]) => found.map(({ lineCode }) => lineCode);
  // Case, diacritics, outer spaces and the double space in the description do not matter, but the
  // order of the words does.
  expect(codes(matchLines(lines, ' SAPATURA mec'))).toEqual(['01']);
  expect(codes(matchLines(lines, 'mecanica sapatura'))).toEqual([]);
  // The chapter name is searched too. All three lines match, and the limit keeps the first two.
  expect(codes(matchLines(lines, 'santier', 2))).toEqual(['01', '02']);
  // The unknown 99 and the repeated 03 are passed over, and lines not used lately follow in their
  // own order.
  expect(codes(recentFirst(lines, ['03', '99', '02', '03']))).toEqual(['03', '02', '01']);
});

test('what the fetched figures lack is added to them, refused quantities never', () => {
  const entry = (state: 'pending' | 'sent' | 'rejected', updatedAt: number, quantityDeltaMilli: number) => ({
    ...{ lineCode: '01', state, updatedAt, quantityDeltaMilli },
  });
  const entries = [entry('pending', 1, 1), entry('sent', 5, 10), entry('sent', 6, 100), entry('rejected', 9, 1000)];
  // Figures fetched at 5 already hold what was sent at 5, so only the pending 1 and the 100 sent
  // at 6 are added.
  expect([...phoneMilliByLine(entries, 5)]).toEqual([['01', 101]]);
  // Without fetched figures only what is pending counts.
  expect([...phoneMilliByLine(entries, null)]).toEqual([['01', 1]]);
});

test('what was sent under a clock a day ahead is not added to the figures that hold it', () => {
  const sent = {
    lineCode: '01',
    state: 'sent',
    updatedAt: 86_400_005,
    serverRecordedAt: 5,
    quantityDeltaMilli: 1,
  } as const;
  // The backend's own time, 5, decides over the phone's updatedAt, which would put the row after
  // the fetch.
  expect([...phoneMilliByLine([sent], 6)]).toEqual([]);
  expect([...phoneMilliByLine([sent], 4)]).toEqual([['01', 1]]);
});

test('a phone whose clock is a day ahead offers the days that have come', () => {
  // Has to be read before the offset is set, which would move it as well.
  const today = todayDayKey();
  serverTimeOffsetService.setServerTime(clock.now() - 86_400_000);
  const offered = offeredDayKeys();
  // Comes before the expectation, so that a failure here does not leave the offset to later tests.
  serverTimeOffsetService.reset();
  expect(offered[0]).toBe(addDaysToKey(today, -1));
});

// A sessionCode replaces the general code, and even an unknown one still means a session failure.
// The backend's message is shown for a refused day, but a blank one gives way to a default text.
// Errors without data are retried, as a timeout or as a missing network.
test.each<[object | string, string, string, RegExp]>([
  [{ code: 'invalid_session', sessionCode: 'session_expired', message: 'x' }, 'session', 'session_expired', /^Intră/],
  [{ code: 'invalid_session', sessionCode: 'of_a_later_version' }, 'session', 'of_a_later_version', /^Intră/],
  [{ code: 'worker_inactive' }, 'session', 'worker_inactive', /^Intră/],
  [{ code: 'worksite_quantity_session_forbidden' }, 'blocked', 'worksite_quantity_session_forbidden', /șeful/],
  [{ code: 'worksite_quantity_future', message: 'Mâine.' }, 'retry', 'worksite_quantity_future', /^Mâine\.$/],
  [{ code: 'line_unknown', message: '  ' }, 'rejected', 'line_unknown', /^Cantitatea a fost refuzată/],
  ['disk full', 'retry', 'network', /^Fără semnal/],
  ['quantity_timeout', 'retry', 'timeout', /^Fără semnal/],
])('the failure %j is a "%s"', (failure, kind, code, message) => {
  // A string stands for a plain error, an object for one that carries the backend's data.
  const error = typeof failure === 'string' ? new Error(failure) : Object.assign(new Error('x'), { data: failure });
  expect(classifyQuantityFailure(error)).toEqual({ kind, code, message: expect.stringMatching(message) });
});

test('a quantity that nobody has answered for is known by that', () => {
  expect(classifyQuantityFailure(backendIsSilent())).toMatchObject({ kind: 'retry', code: 'timeout' });
});

test('a failed send waits twice as long each time, an hour at most', () => {
  // One minute doubles with each attempt: 32 after five, while the 64 after six is cut to 60. A
  // count of 40 stays at the hour, too.
  expect([0, 1, 5, 6, 40].map((attempts) => retryDelayMs(attempts) / 60_000)).toEqual([1, 2, 32, 60, 60]);
});

test('counts take the Romanian plural', () => {
  // The last two digits decide: 1 to 19 go without "de", so 101 does as well, while 20 and 100
  // take it.
  const isWithDe = [1, 19, 20, 100, 101].map((count) => waitingOnPhoneWords(count).includes(' de '));
  expect(isWithDe).toEqual([false, false, true, true, false]);
});
