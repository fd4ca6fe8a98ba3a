/*
 * Checks that the office's time holds when the phone's clock is moved, that the types keep the two
 * apart, and how much of a stored wait is left. The phone's clock is mocked for the whole run and
 * stands at `NOON` unless a test moves it.
 */
import { clock } from '#platform/clock';
import { leftUntil, type OfficeMoment, type OfficePayload, type OfficeTime, officeTime, phoneTime } from '.';
import { serverTimeOffsetService } from './serverTimeOffsetService';

const HOUR = 3_600_000;
const NOON = Date.UTC(2026, 5, 15, 12);
const wall = jest.spyOn(clock, 'now').mockReturnValue(NOON);
afterEach(() => serverTimeOffsetService.reset());

test('the office’s time stays right when the worker sets the clock, and the phone’s goes along', () => {
  expect(officeTime.now()).toBe(NOON);
  serverTimeOffsetService.setServerTime(NOON - HOUR);
  wall.mockReturnValue(NOON + 24 * HOUR);
  expect(phoneTime.now()).toBe(NOON + 24 * HOUR);
  expect(Math.abs(officeTime.now() - (NOON - HOUR))).toBeLessThan(60_000);
  // The phone is now 25 hours ahead, so its `NOON + 23 * HOUR` was two hours before noon at the
  // office.
  expect(Math.abs(officeTime.at(NOON + 23 * HOUR) - (NOON - 2 * HOUR))).toBeLessThan(60_000);
  // `afterEach` resets only the measured offset, so the clock must be put back here for the tests
  // below.
  wall.mockReturnValue(NOON);
});

// Type checking fails if a marked line stops being an error; the expectations only show that the
// values pass through unchanged.
test('the compiler alone keeps the phone’s clock from the office: nothing is changed while the code runs', () => {
  const reading = phoneTime.now();
  // @ts-expect-error: the phone's clock in a time of a paper
  const occurredAt: OfficeTime = reading;
  // @ts-expect-error: the phone's clock under any name in a payload
  const payload: OfficePayload = { note: 'x', usedAt: reading };
  // @ts-expect-error: nor deep in it
  const deep: OfficePayload = { steps: [{ doneAt: reading }] };
  // @ts-expect-error: the phone's clock held against an expiry
  const compared: OfficeMoment = reading;
  const sent: OfficePayload = { occurredAt: officeTime.now(), hours: 7.5, place: { accuracyM: 5 } };
  expect([occurredAt, payload.usedAt, compared, sent.occurredAt]).toEqual([NOON, NOON, NOON, NOON]);
  expect(deep).toEqual({ steps: [{ doneAt: NOON }] });
});

test.each([
  ['while it lasts', NOON + HOUR, HOUR],
  ['after its end', NOON - 1, 0],
  ['at the longest', NOON + 2 * HOUR, 2 * HOUR],
  ['that was begun before the clock was set back', NOON + 2 * HOUR + 1, 0],
])('a wait of which the end was stored, %s', (_name, end, left) => {
  expect(leftUntil(end, 2 * HOUR)).toBe(left);
});
