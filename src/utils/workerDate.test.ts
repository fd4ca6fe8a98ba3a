/*
 * Checks the texts that workers see for dates, times and days, in Romanian and in English. The
 * language is shared state, so it is put back to Romanian after each test.
 */
import { changeLanguage } from '@/i18n';
import { romaniaWallTimeToInstant } from './romaniaDay';
import { formatWorkerDate, formatWorkerDayLabel, formatWorkerTime, type Moment } from './workerDate';

afterEach(() => changeLanguage('ro'));

test.each<[string, Moment]>([
  ['nothing', undefined],
  ['null', null],
  ['an empty text', ''],
  ['a text that is no date', 'mâine'],
  ['an invalid date', new Date(Number.NaN)],
])('%s shows a dash', (_what, moment) => {
  expect([formatWorkerDate(moment), formatWorkerTime(moment), formatWorkerDayLabel(moment)]).toEqual(['—', '—', '—']);
});

test('dates follow the language of the moment, unless the caller says otherwise', async () => {
  const options = { day: '2-digit', month: '2-digit', year: 'numeric', timeZone: 'Europe/Bucharest' } as const;
  expect(formatWorkerDate('2026-03-05', options)).toBe('05.03.2026');
  await changeLanguage('en');
  expect(formatWorkerDate('2026-03-05', options)).toBe('05/03/2026');
  expect(formatWorkerDate('2026-03-05', options, 'ro-RO')).toBe('05.03.2026');
  expect(formatWorkerDate('2026-03-05')).toBe('5 Mar 2026');
});

// Zero is falsy, so a plain truth check on the moment would show the dash here.
test('the first moment of 1970 is a moment', () => {
  expect(formatWorkerTime(0, { hour: '2-digit', minute: '2-digit', timeZone: 'UTC' })).toBe('00:00');
});

test('today and yesterday have names, also in the night when the clocks change', async () => {
  // The 29th has 23 hours in Romania. Half past midnight on the 30th less 24 hours is 23:30 on the
  // 28th, so yesterday has to be found by stepping the day key, not by subtracting milliseconds.
  const now = new Date(romaniaWallTimeToInstant('2026-03-30', 0, 30));
  const label = (day: number, hour: number) =>
    formatWorkerDayLabel(romaniaWallTimeToInstant(`2026-03-${day}`, hour), now);
  expect([label(30, 23), label(29, 0), label(29, 23)]).toEqual(['Astăzi', 'Ieri', 'Ieri']);
  expect([label(28, 12), label(31, 12)]).toEqual(['sâmbătă, 28 martie', 'marți, 31 martie']);
  await changeLanguage('en');
  expect([label(30, 23), label(29, 0), label(28, 12)]).toEqual(['Today', 'Yesterday', 'Saturday 28 March']);
});
