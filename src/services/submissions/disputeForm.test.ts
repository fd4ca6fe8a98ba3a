/*
 * Checks how the typed fields of a dispute become the claim that is sent, or the name of the field
 * that stops it. The first tests cover the single readings: durations, times, days, and the
 * recorded hours and site. Later ones pass a completely filled form through buildDispute and vary
 * one part at a time. The moments lie near midnight, at clock changes or in night shifts, where
 * the Romanian day and the UTC day, or the start and the end of a shift, fall apart.
 */
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import {
  areHoursLeftOut,
  buildDispute,
  type DisputeFields,
  dayChoices,
  emptyDisputeFields,
  readTypedDay,
  recordedHoursOf,
  recordedSiteOf,
  timeToTimestamp,
} from './disputeForm';
import { parseWorkerDuration } from './workerDuration';

/** Half past midnight on 15 July in Romania, and still the 14th in UTC. */
const NIGHT = Date.parse('2026-07-14T21:30:00Z');

// Undefined means that nothing was typed, null that it can't be accepted. Minutes become
// fractions, so 7 h 45 min is 7.75; 16 hours is the most, and a total of zero is refused.
test.each([
  ['', ' ', undefined],
  ['16', '0', 16],
  ['', '30', 0.5],
  [' 7 ', '45', 7.75],
  ['0', '0', null],
  ['16', '1', null],
  ['7', '60', null],
  ['123', '', null],
  ['1a', '', null],
])('"%s" hours and "%s" minutes are %s', (hours, minutes, duration) => {
  expect(parseWorkerDuration(hours, minutes)).toBe(duration);
});

// The offset has to be that of the resulting time, not of midnight. On 29 March midnight is still
// UTC+2, but 07:00 is already UTC+3 and so 04:00 UTC; on 25 October it is the other way round,
// giving 05:00 UTC. A blank hour beside typed minutes counts as 0.
test.each([
  ['7', '', '2026-01-15T12:00Z', '2026-01-15T05:00Z'],
  ['07', '00', '2026-07-14T21:30Z', '2026-07-15T04:00Z'],
  ['07', '00', '2026-03-29T12:00Z', '2026-03-29T04:00Z'],
  ['07', '00', '2026-10-25T12:00Z', '2026-10-25T05:00Z'],
  ['', '30', '2026-01-15T12:00Z', '2026-01-14T22:30Z'],
  ['24', '00', '2026-01-15T12:00Z', undefined],
  ['', '', '2026-01-15T12:00Z', undefined],
])('%s:%s on the Romanian day of %s is %s', (hours, minutes, day, instant) => {
  expect(timeToTimestamp(hours, minutes, Date.parse(day))).toBe(instant && Date.parse(instant));
});

test('days are those of Romania', () => {
  const keys = (openedFor: number) => dayChoices(toRomaniaDateKey(NIGHT), openedFor).map(toRomaniaDateKey);
  // Seven days end with 9 July, so a form opened for that day adds nothing, while 8 July is
  // appended as an eighth choice.
  expect(keys(Date.parse('2026-07-09T12:00Z'))).toEqual(
    ['15', '14', '13', '12', '11', '10', '09'].map((day) => `2026-07-${day}`),
  );
  expect(keys(Date.parse('2026-07-08T12:00Z')).slice(6)).toEqual(['2026-07-09', '2026-07-08']);
});

// Refused are a day still to come, one that no calendar has, and texts that are not finished.
test.each([
  ['2026-07-15', '2026-07-15'],
  ['12.06.2026', '2026-06-12'],
  ['12/6/2026', '2026-06-12'],
  [' 1-12-2025', '2025-12-01'],
  ['16.07.2026', null],
  ['30.02.2024', null],
  ['12.06.202', null],
  ['2026-07', null],
])('"%s", typed on 15 July, is %s, and sent as such', (typedDay, dayKey) => {
  const day = readTypedDay(typedDay, NIGHT);
  // Noon UTC is early afternoon in Romania in winter and summer alike, so the instant has the same
  // date in both.
  expect(day).toBe(dayKey && Date.parse(`${dayKey}T12:00Z`));
  // For a refused text the form still holds a valid day, so the problem must come from what was
  // typed and not be covered by the older choice.
  const dispute = buildDispute({ ...FILLED, typedDay, day: day ?? NIGHT }, {});
  expect(dispute).toEqual(day === null ? 'day' : expect.objectContaining({ date: day }));
});

test("the recorded hours are those of the day's entries that name it as a text", () => {
  // The first entry has the right moment but as a number, and the second names the UTC day, so
  // neither belongs to 15 July in Romania.
  const others = [
    { date: NIGHT, hoursWorked: 5 },
    { date: '2026-07-14', hoursWorked: 8 },
  ];
  expect(recordedHoursOf(others, NIGHT)).toBeUndefined();
  // One entry without hours makes the whole day unknown, even beside another with 4, since a
  // partial sum would look like a total.
  const running = { date: '2026-07-15', hoursWorked: null };
  expect(recordedHoursOf([...others, { ...running, hoursWorked: 4 }, running], NIGHT)).toBeUndefined();
  expect(
    recordedHoursOf([...others, ...[2, 1.5].map((hoursWorked) => ({ date: '2026-07-15', hoursWorked }))], NIGHT),
  ).toBe(3.5);
});

test('a dispute of another day names the one site of that day', () => {
  const on = (date: string, projectId: string) => ({ date, projectId, projectName: projectId });
  const entries = [
    on('2026-07-13', 'bloc'),
    on('2026-07-14', 'bloc'),
    on('2026-07-15', 'bloc'),
    on('2026-07-15', 'casa'),
  ];
  expect(recordedSiteOf(entries, Date.parse('2026-07-14T10:00Z'))).toEqual({ projectId: 'bloc', projectName: 'bloc' });
  // Two different sites on 15 July leave no single answer, and neither does an empty list.
  expect([recordedSiteOf(entries, NIGHT), recordedSiteOf([], NIGHT)]).toEqual([null, null]);
});

/**
 * Has a value for every claim, so a test can see which ones a type leaves out. The departure at
 * 24:00 is not a readable time and therefore yields no claimedCheckOut. Tests above may use this
 * constant because their callbacks run after the whole module has been evaluated.
 */
const FILLED: DisputeFields = {
  ...emptyDisputeFields(NIGHT, ' Am lucrat toată ziua. '),
  type: 'missing_entry',
  duration: { hours: '8', minutes: '30' },
  claimedProjectId: 'titan',
  arrival: { hours: '7', minutes: '' },
  departure: { hours: '24', minutes: '00' },
};
/**
 * 07:00 on 15 July at UTC+3.
 */
const claimedCheckIn = Date.parse('2026-07-15T04:00Z');

test.each([
  ['missing_hours', { claimedHours: 8.5 }],
  ['wrong_hours', { claimedHours: 8.5 }],
  ['wrong_project', { claimedProjectId: 'titan' }],
  ['overtime_dispute', { claimedCheckIn }],
  ['missing_entry', { claimedHours: 8.5, claimedProjectId: 'titan', claimedCheckIn }],
] as const)('%s claims only what it asked', (type, claims) => {
  const always = { type, date: NIGHT, recordedHours: 0, message: 'Am lucrat toată ziua.' };
  // toStrictEqual also fails on keys that are present but undefined, so claims that weren't asked
  // for must be absent. The recorded 0 must stay, although it is falsy.
  expect(buildDispute({ ...FILLED, type }, { recordedHours: 0 })).toStrictEqual({ ...always, ...claims });
});

// A departure earlier than the arrival belongs to the next day. In the night of the clock change,
// 22:00 is 20:00 UTC and 06:00 is 03:00 UTC, so the shift lasts seven hours; adding a flat 24
// hours to 06:00 of the first day would come out an hour late.
test.each([
  ['a night shift', '2026-07-14T21:30Z', '22', '6', '2026-07-15T19:00Z', '2026-07-16T03:00Z'],
  [
    'the night on which the clocks go forward',
    '2026-03-28T12:00Z',
    '22',
    '6',
    '2026-03-28T20:00Z',
    '2026-03-29T03:00Z',
  ],
  ['a day', '2026-07-14T21:30Z', '7', '16', '2026-07-15T04:00Z', '2026-07-15T13:00Z'],
])('who worked %s left after he came', (_, day, came, left, claimedCheckIn, claimedCheckOut) => {
  const times = { arrival: { hours: came, minutes: '' }, departure: { hours: left, minutes: '00' } };
  expect(buildDispute({ ...FILLED, ...times, day: Date.parse(day) }, {})).toMatchObject({
    claimedCheckIn: Date.parse(claimedCheckIn),
    claimedCheckOut: Date.parse(claimedCheckOut),
  });
});

const HOUR = 3_600_000;
/**
 * 22:00 on 15 July and 06:00 on the 16th in Romania.
 */
const [EVENING, MORNING] = [Date.parse('2026-07-15T19:00Z'), Date.parse('2026-07-16T03:00Z')];

// The dispute is dated 15 July, but "06" to "08" after this shift lies on the 16th, so the
// recorded visit decides the day. NaN stands for an arrival that was not given.
test.each<[string, string, string, from: number, until: number]>([
  ['after the night', '06', '08', MORNING, MORNING + 2 * HOUR],
  ['of which he says only when he left', '', '08', Number.NaN, MORNING + 2 * HOUR],
  ['before the night', '20', '22', EVENING - 2 * HOUR, EVENING],
  ['around midnight', '23', '01', EVENING + HOUR, EVENING + 3 * HOUR],
])('overtime %s is that of its shift', (_, came, left, from, until) => {
  const night = { date: '2026-07-15', checkIn: EVENING, checkOut: MORNING, hoursWorked: 8 };
  const times = { arrival: { hours: came, minutes: '' }, departure: { hours: left, minutes: '' } };
  const dispute = buildDispute({ ...FILLED, ...times, type: 'overtime_dispute' }, {}, [night]);
  // NaN is falsy and spreads to nothing, so that row checks only the departure.
  expect(dispute).toMatchObject({ ...(from && { claimedCheckIn: from }), claimedCheckOut: until });
});

test('overtime before the first of two shifts of a day is of that morning', () => {
  // 21:00 UTC on the 14th is midnight of 15 July in Romania, so at(5) is 05:00 there.
  const at = (hour: number) => Date.parse('2026-07-14T21:00Z') + hour * HOUR;
  const visit = (from: number, until: number) => ({ date: '2026-07-15', checkIn: at(from), checkOut: at(until) });
  const times = { arrival: { hours: '05', minutes: '' }, departure: { hours: '06', minutes: '' } };
  // The later visit comes first in the list. Hours before 06:00 must still go to the early visit
  // and not move to the morning after the late one.
  const dispute = buildDispute({ ...FILLED, ...times, type: 'overtime_dispute' }, {}, [visit(16, 20), visit(6, 10)]);
  expect(dispute).toMatchObject({ claimedCheckIn: at(5), claimedCheckOut: at(6) });
});

// The form is otherwise complete, so the named field is the only one that can stop it. The message
// has nine characters once trimmed, which is too few; the blanks around it don't count.
test.each<[Partial<DisputeFields>, string]>([
  [{ duration: { hours: '17', minutes: '' } }, 'duration'],
  [{ typedDay: '2026-07-1' }, 'day'],
  [{ claimedProjectId: null }, 'project'],
  [{ message: '   nouă lite   ' }, 'message'],
])('%j is not sent for its %s', (change, problem) => {
  expect(buildDispute({ ...FILLED, ...change }, {})).toBe(problem);
});

const MONDAY = '2026-07-13';
/**
 * Checked in at 08:00 Romanian time, with no departure recorded.
 */
const forgotten = { date: MONDAY, checkIn: Date.parse('2026-07-13T05:00Z') };
const times = { claimedCheckIn: forgotten.checkIn, claimedCheckOut: forgotten.checkIn + 8 * HOUR };

// Hours are left out only when a past day has a visit without a departure and the claim brings
// neither a total nor both times. On the same day the visit may still be running, so today is
// exempt.
test.each<[string, boolean, object, object?, string?]>([
  ['of a day without a departure', true, {}],
  ['with the arrival alone', true, { ...times, claimedCheckOut: undefined }],
  ['with both times', false, times],
  ['with a total', false, { claimedHours: 9 }],
  ['of a wrong site', false, { type: 'wrong_project' }],
  ['of a day with a departure', false, {}, { checkOut: times.claimedCheckOut }],
  ['of a day without a visit', false, {}, { date: '2026-07-12' }],
  ['of today', false, {}, {}, MONDAY],
])(
  'a dispute %s leaves out hours that only its worker knows: %s',
  (_, isLeftOut, claims, visit = {}, today = '2026-07-15') => {
    const dispute = { type: 'missing_hours', date: Date.parse('2026-07-13T09:00Z'), message: '', ...claims } as const;
    // The row's visit is spread over the forgotten one, so it can add a departure or move the
    // visit to another day.
    expect(areHoursLeftOut(dispute, [{ ...forgotten, ...visit }], today)).toBe(isLeftOut);
  },
);
