import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { deriveHeroState, type HeroInput } from './heroState';
import { countOpenTasks, greetingFor } from './homeRules';
import { barHeight, describeMonth } from './rhythmWording';

const at = (hours: number, minutes = 0) => romaniaWallTimeToInstant('2026-06-10', hours, minutes);
const onPhone = (hours: number, minutes = 0) => new Date(2026, 5, 10, hours, minutes).getTime();

function hero(truth: Partial<HeroInput['truth']>, history: Partial<HeroInput['history']> = {}) {
  const free = { isCheckedIn: false, todayHours: 0, unknownDepartureToday: false, activeSession: null };
  return deriveHeroState({
    today: '2026-06-10',
    truth: { ...free, hoursCompleteness: 'complete', ...truth },
    history: { available: true, loaded: true, error: null, latestEntry: null, ...history },
    projectName: 'Școala 3',
    todayEntry: { checkIn: at(7), checkOut: at(13, 15) },
  });
}

const partial = { hoursCompleteness: 'partial' } as const;
const onShift = { isCheckedIn: true, activeSession: { checkInTime: at(7) } };
const night = { latestEntry: { checkIn: at(-2), checkOut: at(6), hoursWorked: 8 } };
const lastNight = { latestEntry: { checkIn: at(-26), checkOut: at(-18), hoursWorked: 8 } };

test.each([
  [hero(partial, { loaded: false }), ['VERIFICĂM PONTAJUL', '—', 'citim datele salvate pe telefon', null, null]],
  [hero(partial, { error: 'locked' }), ['PONTAJ INDISPONIBIL', '—', 'apasă pentru a reîncerca', null, null]],
  [hero({}, { available: false, loaded: false }), ['LIBER', '0 min', 'azi · nicio tură încă', null, null]],
  [hero({ todayHours: 6.25 }), ['ZI ÎNCHEIATĂ', '6h 15m', 'azi · 07:00–13:15', '6h 15m / 8h', null]],
  [hero({ ...onShift, todayHours: 8 }), ['ÎN TURĂ · ȘCOALA 3', '8h 0m', 'din 07:00', '8h de program', null]],
  [hero({}, night), ['ZI ÎNCHEIATĂ', '8h 0m', 'azi · 22:00–06:00', '8h de program', null]],
  [hero({}, lastNight), ['LIBER', '0 min', 'azi · nicio tură încă', null, null]],
  [hero({ ...onShift, todayHours: 0.5 }, night), ['ÎN TURĂ · ȘCOALA 3', '30 min', 'din 07:00', '30 min / 8h', null]],
  [hero({ todayHours: 9.5 }), ['ZI ÎNCHEIATĂ', '9h 30m', 'azi · 07:00–13:15', '8h de program', '+1h 30m suplimentar']],
  [
    hero({ ...onShift, ...partial, todayHours: 2 }),
    ['ÎN TURĂ · ȘCOALA 3', '2h 0m', 'ore cunoscute · total incomplet', null, null],
  ],
  [
    hero({ ...partial, todayHours: 2, unknownDepartureToday: true }),
    ['PLECARE NECLARIFICATĂ', '2h 0m', 'ore cunoscute · total incomplet', null, null],
  ],
])('the card of today, case %#', ({ title, value, caption, programme, overtime }, expected) => {
  expect([title, value, caption, programme, overtime]).toEqual(expected);
});

test('a second on shift changes nothing that the card is drawn from', () => {
  expect(hero({ ...onShift, todayHours: 2 + 1 / 3600 })).toEqual(hero({ ...onShift, todayHours: 2 + 2 / 3600 }));
});

test.each([
  ['Ion Popescu', onPhone(11, 59), 'Bună dimineața, Ion'],
  ['Ion', onPhone(12), 'Bună ziua, Ion'],
  [undefined, onPhone(18), 'Bună seara, Coleg'],
])('the greeting of %s, case %#', (name, now, text) => {
  expect(greetingFor(name, now)).toBe(text);
});

test('at most five open tasks are counted', () => {
  const tasks = (count: number, status: string) => Array.from({ length: count }, () => ({ _id: status, status }));
  expect([3, 7].map((count) => countOpenTasks([...tasks(2, 'done'), ...tasks(count, 'pending')]))).toEqual([3, 5]);
});

test('a short day is still seen, and an incomplete month claims no more than it knows', () => {
  expect([barHeight(0, 8), barHeight(1, 8), barHeight(14, 12)]).toEqual([8, 20, 56]);
  expect([describeMonth(1, true), describeMonth(9, false), describeMonth(0, false)]).toEqual([
    '1 zi lucrată',
    'Cel puțin 9 zile lucrate',
    'Datele lunii sunt incomplete',
  ]);
});
