/*
 * Checks the journal's rules with the clock held at one moment: word forms, grouping by day, the
 * summary, spoken cards, the viewed location and the layout thresholds. Entries come from one
 * small builder that counts days back from that moment, so each expected date can be worked out by
 * hand. The last cases check the words for a draft whose site is gone.
 */
import { clock } from '#platform/clock';
import type { WorkerDailyLog } from '@/services/fieldWork/workerDailyLogs';
import { addDaysToKey, getRomaniaDayStart, romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import {
  dayHeaderLabel,
  entriesWord,
  groupByDay,
  isStacked,
  journalToday,
  spokenCard,
  summaryOf,
  viewedLocation,
  weatherChipsPerRow,
} from './journalRules';
import { goneSiteHint } from './journalWords';

/**
 * 15 June 2026, a Monday, at 09:30 Romanian time. The day labels and the spoken time below depend
 * on it.
 */
const NOW = romaniaWallTimeToInstant('2026-06-15', 9, 30);
beforeAll(() => jest.spyOn(clock, 'now').mockReturnValue(NOW));

/**
 * The date is the start of a day, while createdAt goes back only one millisecond per day, just
 * enough to put the entries in order. Changes are spread last and can blank either field.
 */
const log = (daysAgo: number, changes: Partial<WorkerDailyLog> = {}): WorkerDailyLog => ({
  _id: String(daysAgo),
  date: getRomaniaDayStart(addDaysToKey('2026-06-15', -daysAgo)),
  createdAt: NOW - daysAgo,
  ...changes,
});

test('a count takes its Romanian word', () => {
  // The last two digits decide: 19 and 119 go without "de", 20 and 120 take it, and so does 100.
  // Zero does not, though it also ends in nothing.
  const withDe = [0, 1, 2, 19, 20, 100, 101, 119, 120].filter((count) => entriesWord(count).startsWith('de '));
  expect(withDe).toEqual([20, 100, 120]);
  expect([0, 1, 101].map(entriesWord)).toEqual(['înregistrări', 'înregistrare', 'înregistrări']);
});

test('an entry stands under the day that it is for, and a week has seven days', () => {
  const logs = [
    log(0),
    log(1, { issues: 'Ploaie' }),
    log(6),
    log(7),
    log(8, { date: Number.NaN, createdAt: undefined }),
  ];
  // The week runs from 9 to 15 June, so the entries 0, 1 and 6 days back count and the one 7 days
  // back does not. The entry with a NaN date counts in neither figure.
  expect(summaryOf(logs)).toEqual({ today: 1, week: 3, withIssues: 1, newest: logs[0] });
  // Reversed, so that newest first has to come from the grouping and not from the input. Five
  // entries give four days, because the one without a readable date gets no group.
  const days = groupByDay([...logs].reverse());
  expect(days.map(({ dayKey }) => dayKey)).toEqual(['2026-06-15', '2026-06-14', '2026-06-09', '2026-06-08']);
  expect(days.slice(0, 3).map(({ dayKey }) => dayHeaderLabel(dayKey))).toEqual([
    'AZI · LUNI, 15 IUN.',
    'IERI · DUMINICĂ, 14 IUN.',
    'MARȚI, 9 IUN.',
  ]);
  expect(dayHeaderLabel('never')).toBe('—');
});

test('today is the office’s day on a phone whose clock is a day ahead', () => {
  // Puts the server 86,400,000 ms, one day, behind the held clock. The offset is shared state, so
  // it is reset before the assertion, which could otherwise fail and leave it to later tests.
  serverTimeOffsetService.setServerTime(NOW - 86_400_000);
  const today = journalToday();
  serverTimeOffsetService.reset();
  expect(today).toBe(getRomaniaDayStart('2026-06-14'));
});

test('a card is read out whole, also at zero degrees', () => {
  // Zero is falsy, so a plain truth test on the temperature would drop it from the sentence.
  const spoken = spokenCard(log(0, { workDescription: 'Zid', weather: 'rainy', temperature: 0, issues: 'x' }), 'Bloc');
  expect(spoken).toBe('Bloc. 09:30. Zid. Vremea: Ploios, 0 °C. Problemă notată.');
});

test('the chosen location is viewed while it is listed, then that of the shift', () => {
  const locations = [
    { id: 'a', name: '' },
    { id: 'b', name: '' },
  ];
  // In turn: a chosen location no longer listed gives way to that of the shift, no choice and no
  // shift give the first one listed, and an empty list gives null.
  expect([
    viewedLocation(locations, 'gone', 'b'),
    viewedLocation(locations, null, null),
    viewedLocation([], 'a'),
  ]).toEqual(['b', 'a', null]);
});

test.each([
  [328, 1, 4],
  [328, 2, 2],
  [150, 2, 1],
])('weather in %d points at %d times the letters takes %d in a row', (width, scale, count) => {
  expect(weatherChipsPerRow(width, scale)).toBe(count);
});

test('the figures stand side by side on a narrow phone, and below one another where its letters are larger', () => {
  // At this width a letter scale of 1.05 is already enough to stack the figures.
  const ofNarrowPhone = 282;
  expect([1, 1.05, 1.3].map((scale) => isStacked(ofNarrowPhone, scale))).toEqual([false, true, true]);
});

test.each([
  ['was made ready', { isFrozen: true }, { isOnline: true, ownSites: [] }, /^La reîncercare păstrăm/],
  ['waits for the network', { isFrozen: false }, { isOnline: false, ownSites: [] }, /^Locația aleasă rămâne/],
  ['has no other site', { isFrozen: false }, { isOnline: true, ownSites: [] }, /Cere responsabilului o locație/],
  ['has other sites', { isFrozen: false }, { isOnline: true, ownSites: [{}] }, /Alege o locație din listă/],
])('a draft whose site its worker has left, and which %s, says what becomes of it', (_, form, screen, text) => {
  // The first case is online and has no other sites, yet expects the frozen text, so being frozen
  // has to outrank the lack of sites.
  expect(goneSiteHint(form, screen)).toMatch(text);
});
