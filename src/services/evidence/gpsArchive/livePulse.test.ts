/*
 * Checks decideGpsLivePulse row by row: the expected reason and verdict, the clock, then what
 * differs in the candidate and in the previous pulse. Several rows sit right at a limit, such as
 * 59,999 against 60,000 ms.
 */
import { decideGpsLivePulse } from './livePulse';

/**
 * A degree of latitude is about 111,195 m, so north(15.1) lies some 15.1 m from HERE.
 */
const METRE = 1 / 111_195;
const HERE = { latitude: 44, longitude: 26, isMocked: false };
const north = (metres: number) => ({ latitude: 44 + metres * METRE });

test.each<[string, boolean, number, object, object | null]>([
  ['first_recent_position', true, 600_001, { recordedAt: 1 }, null],
  ['stale_candidate', false, 600_002, { recordedAt: 1 }, null],
  ['stale_recording', false, 60_000, { recordedAt: 0, isMocked: true }, {}],
  ['minimum_interval', false, 59_999, north(500), {}],
  ['signal_change', true, 60_000, { isMocked: true }, {}],
  ['signal_change', true, 60_000, { accuracy: 15 }, { accuracy: 5 }],
  ['meaningful_movement', true, 60_000, north(15.1), {}],
  ['stationary_throttle', false, 299_999, north(14.9), {}],
  ['stationary_throttle', false, 60_000, { ...north(39), accuracy: 40 }, { accuracy: 35 }],
  ['meaningful_movement', true, 60_000, { ...north(101), accuracy: 250 }, { accuracy: 250 }],
  ['stationary_refresh', true, 300_000, {}, {}],
  ['stationary_refresh', true, 60_000, {}, { lastSentAt: 3_600_000 }],
])('%s', (reason, send, now, candidate, previous) => {
  // The candidate is as old as zero unless its row says otherwise; a null previous stays null and
  // means that nothing was sent yet.
  const decision = decideGpsLivePulse({
    now,
    candidate: { ...HERE, recordedAt: now, ...candidate },
    previous: previous && { ...HERE, recordedAt: 0, lastSentAt: 0, ...previous },
  });
  expect(decision).toEqual({ send, reason });
});
