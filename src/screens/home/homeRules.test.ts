/*
 * Pins down the wording and the rounding rules of the home screen's pure functions. Most cases go
 * through one helper that starts from a free day with a fully read record and overrides only what
 * the case is about. Times of shifts are built as Romania wall time, while the greeting uses the
 * device's own zone, so the expectations hold in whichever zone the tests run.
 */
import { deriveAttendanceDisplayTruth } from '@/services/timeTracking/attendanceDisplayTruth';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { deriveHeroState, type HeroInput } from './heroState';
import { countOpenTasks, greetingFor } from './homeRules';
import { barHeight, describeMonth } from './rhythmWording';

/**
 * Hours may be negative to reach the day before: at(-2) is 22:00 and at(-21) is 03:00 on 9 June.
 */
const at = (hours: number, minutes = 0) => romaniaWallTimeToInstant('2026-06-10', hours, minutes);
/**
 * Built in local time because greetingFor reads the local hour. Months count from 0, so 5 is June.
 */
const onPhone = (hours: number, minutes = 0) => new Date(2026, 5, 10, hours, minutes).getTime();

/**
 * The span 07:00–13:15 is present by default even with 0 hours, so the cases also prove that a
 * free day does not show it. Later spreads win, so a case can replace any default.
 */
function hero(
  truth: Partial<HeroInput['truth']>,
  history: Partial<HeroInput['history']> = {},
  visits: HeroInput['visits'] = [],
) {
  const span = { workedFrom: at(7), workedUntil: at(13, 15) };
  const free = {
    isCheckedIn: false,
    isForgotten: false,
    hasEarlierVisits: false,
    dayKey: '2026-06-10',
    todayHours: 0,
    unknownDepartureToday: false,
    isInReview: false,
    ...span,
  };
  return deriveHeroState({
    today: '2026-06-10',
    truth: { ...free, hoursCompleteness: 'complete', ...truth },
    history: { available: true, state: 'ready', ...history },
    visits,
    projectName: 'Școala 3',
  });
}

/**
 * The const assertion keeps the literal type that the truth's hoursCompleteness expects.
 */
const partial = { hoursCompleteness: 'partial' } as const;
const onShift = { isCheckedIn: true };
const onSecondVisit = { isCheckedIn: true, hasEarlierVisits: true, todayHours: 5 };
/**
 * A shift that began the evening before: its dayKey lies one day behind the helper's today.
 */
const night = { dayKey: '2026-06-09', todayHours: 8, workedFrom: at(-2), workedUntil: at(6) };

// Each row pairs a derived card with its title, value, caption, programme and overtime. The
// loading and error rows use partial hours, and the third shows that an unavailable history is not
// waited for, even while it is loading. The forgotten check-in loses its shift title and, with it,
// the name of the site.
test.each([
  [hero(partial, { state: 'loading' }), ['VERIFICĂM PONTAJUL', '—', 'citim datele salvate pe telefon', null, null]],
  [hero(partial, { state: 'error' }), ['PONTAJ INDISPONIBIL', '—', 'apasă pentru a reîncerca', null, null]],
  [hero({}, { available: false, state: 'loading' }), ['LIBER', '0 min', 'azi · nicio tură încă', null, null]],
  [hero({ todayHours: 6.25 }), ['ZI ÎNCHEIATĂ', '6h 15m', 'azi · 07:00–13:15', '6h 15m / 8h', null]],
  [hero({ ...onShift, todayHours: 8 }), ['ÎN TURĂ · ȘCOALA 3', '8h 0m', 'din 07:00', '8h de program', null]],
  [hero(onSecondVisit), ['ÎN TURĂ · ȘCOALA 3', '5h 0m', 'în total azi · de la 07:00', '5h 0m / 8h', null]],
  [
    hero({ ...onSecondVisit, dayKey: '2026-06-09', workedFrom: at(-21) }),
    ['ÎN TURĂ · ȘCOALA 3', '5h 0m', 'în total · de ieri, 03:00', '5h 0m / 8h', null],
  ],
  [hero(night), ['ZI ÎNCHEIATĂ', '8h 0m', 'ieri · 22:00–06:00', '8h de program', null]],
  [hero({ todayHours: 9.5 }), ['ZI ÎNCHEIATĂ', '9h 30m', 'azi · 07:00–13:15', '8h de program', '+1h 30m suplimentar']],
  [
    hero({ ...onShift, ...partial, todayHours: 2 }),
    ['ÎN TURĂ · ȘCOALA 3', '2h 0m', 'ore cunoscute · total incomplet', null, null],
  ],
  [
    hero({ ...partial, todayHours: 2, unknownDepartureToday: true }),
    ['PLECARE NECLARIFICATĂ', '2h 0m', 'ore cunoscute · total incomplet', null, null],
  ],
  [
    hero({ ...onShift, isForgotten: true, unknownDepartureToday: true }),
    ['PLECARE NECLARIFICATĂ', '0 min', 'azi · nicio tură încă', null, null],
  ],
])('the card of today, case %#', ({ title, value, caption, programme, overtime }, expected) => {
  expect([title, value, caption, programme, overtime]).toEqual(expected);
});

// Both cards have no hours and the same phase; the refused visit alone makes the captions differ.
test('whose hours the office has refused reads that, and not that he has not come', () => {
  const refused = { date: '2026-06-10', payrollStatus: 'rejected' };
  expect([hero({}, {}, [refused]), hero({})].map(({ caption }) => caption)).toEqual([
    'ore respinse de firmă',
    'azi · nicio tură încă',
  ]);
});

// Checks the whole spoken label, and thereby also the order of its parts: title, hours, review.
test('hours that the office has yet to decide on are said to be', () => {
  expect(hero({ todayHours: 6, isInReview: true }).label).toBe(
    'ZI ÎNCHEIATĂ. Ore azi: 6h 0m. Responsabilul verifică orele',
  );
});

// The spoken label must name the day just as the caption does, since it is heard without it.
test('hours of a night are never called those of today', () => {
  expect(hero(night).label).toBe('ZI ÎNCHEIATĂ. Ore în tura începută ieri: 8h 0m');
});

// Runs the real derivation of the truth in place of a handmade one, because seconds could enter
// through either step.
test('a second on shift changes nothing that the card is drawn from', () => {
  const localActiveSession = { workerId: 'ion', projectId: 'site', projectName: '', checkInTime: at(7), date: '' };
  const cardAt = (now: number) =>
    hero(deriveAttendanceDisplayTruth({ now, currentWorkerId: 'ion', localActiveSession }));
  // One and two seconds past 09:00 lie in the same minute, so all fields must be equal and not
  // just the visible text.
  expect(cardAt(at(9) + 1_000)).toEqual(cardAt(at(9) + 2_000));
});

// The cases sit on the borders: 11:59 is still morning, 12:00 is day and 18:00 is evening. They
// also cover a full name cut to its first word and a missing name.
test.each([
  ['Ion Popescu', onPhone(11, 59), 'Bună dimineața, Ion'],
  ['Ion', onPhone(12), 'Bună ziua, Ion'],
  [undefined, onPhone(18), 'Bună seara, Coleg'],
])('the greeting of %s, case %#', (name, now, text) => {
  expect(greetingFor(name, now)).toBe(text);
});

test('at most five open tasks are counted', () => {
  // Two finished tasks are mixed in each time, so 3 open ones give 3, not 5, while 7 are capped at
  // 5.
  const tasks = (count: number, status: string) => Array.from({ length: count }, () => ({ _id: status, status }));
  expect([3, 7].map((count) => countOpenTasks([...tasks(2, 'done'), ...tasks(count, 'pending')]))).toEqual([3, 5]);
});

test('a short day is still seen, and an incomplete month claims no more than it knows', () => {
  // On a scale of 8 hours, 1 hour would be 7 high and is raised to 20, 4 hours give 28, and 14
  // would give 98 but stop at 56.
  expect([0, 0.1, 1, 4, 14].map((hours) => barHeight(hours, 8))).toEqual([8, 20, 20, 28, 56]);
  expect([describeMonth(1, true), describeMonth(9, false), describeMonth(0, false)]).toEqual([
    '1 zi lucrată',
    'Cel puțin 9 zile lucrate',
    'Datele lunii sunt incomplete',
  ]);
});
