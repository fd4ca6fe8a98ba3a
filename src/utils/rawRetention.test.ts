/*
 * Follows raw records through their retention: a clock is read, a capture is stamped with it, the
 * stamp is judged against a later clock, and at the end the record is retired. The clocks are
 * plain values built from fixed numbers, so no test depends on the real time.
 */
import {
  captureRawRetention,
  copyRawRetention,
  normalizeRawRetentionClock,
  RAW_RETENTION_MS,
  type RawRetentionClock,
  rawRetentionState,
  retireRawEnvelope,
} from './rawRetention';

const NOW = 1_780_000_000_000;
const trusted: RawRetentionClock = {
  trustedNowUtc: NOW,
  bootCount: 4,
  elapsedRealtimeMs: 1_000_000,
  timeTrust: 'trusted_server_anchor',
};
/**
 * Without trusted time, only the boot count and the elapsed time can give an age.
 */
const unanchored: RawRetentionClock = { ...trusted, trustedNowUtc: null, timeTrust: 'device_wall_unanchored' };
/**
 * Moves both times forward within the same boot. An unknown trusted time stays null instead of
 * becoming a number.
 */
const later = (clock: RawRetentionClock, ms: number): RawRetentionClock => ({
  ...clock,
  trustedNowUtc: clock.trustedNowUtc && clock.trustedNowUtc + ms,
  elapsedRealtimeMs: clock.elapsedRealtimeMs! + ms,
});

// A malformed field becomes null by itself and does not spoil the rest; only an unknown trust also
// takes the trusted time with it.
it.each([
  ['no record', 'clock', { timeTrust: 'device_wall_unanchored', trustedNowUtc: null, bootCount: null }],
  ['a time of 0', { ...trusted, trustedNowUtc: 0 }, { timeTrust: 'trusted_server_anchor', trustedNowUtc: null }],
  ['a fraction', { ...trusted, trustedNowUtc: 1.5, bootCount: 1.5 }, { trustedNowUtc: null, bootCount: null }],
  ['unknown trust', { ...trusted, timeTrust: 'ntp' }, { timeTrust: 'device_wall_unanchored', trustedNowUtc: null }],
])('reads a clock with %s as far as it can be relied on', (_name, raw, expected) => {
  expect(normalizeRawRetentionClock(raw)).toMatchObject(expected);
});

// The hints are the capture time and then the elapsed time. One time is worked out from the other:
// 5_000 ms before now gives an elapsed time of 1_000_000 - 5_000 = 995_000, and an elapsed time of
// 990_000 gives NOW - 10_000.
it.each([
  ['now', trusted, [], { rawCapturedAtUtc: NOW, rawCaptureElapsedMs: 1_000_000 }],
  ['at a given time', trusted, [NOW - 5_000], { rawCapturedAtUtc: NOW - 5_000, rawCaptureElapsedMs: 995_000 }],
  ['at a time yet to come', trusted, [NOW + 1], { rawCapturedAtUtc: NOW }],
  [
    'at a given elapsed time',
    trusted,
    [null, 990_000],
    { rawCapturedAtUtc: NOW - 10_000, rawCaptureElapsedMs: 990_000 },
  ],
  [
    'at an elapsed time yet to come',
    trusted,
    [NOW - 7, 1_000_001],
    { rawCapturedAtUtc: NOW - 7, rawCaptureElapsedMs: 1_000_001 },
  ],
  [
    'on an unanchored clock',
    unanchored,
    [NOW],
    {
      rawCapturedAtUtc: null,
      rawExpiresAtUtc: null,
      rawCaptureElapsedMs: 1_000_000,
      rawCaptureTimeTrust: 'device_wall_unanchored',
    },
  ],
])('stamps what was captured %s', (_name, clock, hints, expected) => {
  expect(captureRawRetention(clock, ...(hints as [number?, number?]))).toMatchObject(expected);
});

// The limit belongs to "expired": one millisecond less is still valid. In the row with elapsed
// time only, the trusted clock has moved by 1 ms, yet the elapsed age of 30 days is enough. After
// a reboot an unanchored record has no age left to measure.
it.each([
  ['a day old', trusted, later(trusted, 86_400_000), 'valid'],
  ['a millisecond before 30 days', trusted, later(trusted, RAW_RETENTION_MS - 1), 'valid'],
  ['30 days old', trusted, later(trusted, RAW_RETENTION_MS), 'expired'],
  [
    '30 days old by elapsed time only',
    trusted,
    { ...later(trusted, RAW_RETENTION_MS), trustedNowUtc: NOW + 1 },
    'expired',
  ],
  ['unanchored, in the same boot', unanchored, later(unanchored, RAW_RETENTION_MS - 1), 'valid'],
  ['unanchored, after a reboot', unanchored, { ...unanchored, bootCount: 5 }, 'clock_uncertain'],
])('judges a record that is %s', (_name, captureClock, clock, state) => {
  expect(rawRetentionState(captureRawRetention(captureClock), clock)).toBe(state);
});

// A missing version means "legacy", an unknown version or retirement reason means uncertain, and
// retirement by age counts even without a version.
it.each([
  [{ rawCapturedAtUtc: NOW }, 'legacy'],
  [{ ...captureRawRetention(trusted), rawRetentionVersion: 2 }, 'clock_uncertain'],
  [{ ...captureRawRetention(trusted), rawRetiredReason: 'owner_request' }, 'clock_uncertain'],
  [{ rawRetiredReason: 'raw_retention_expired' }, 'expired'],
])('judges the envelope %j', (envelope, state) => {
  expect(rawRetentionState(envelope, trusted)).toBe(state);
});

// The id is no envelope field and the null time is not carried, so only the version is left.
// Retiring again 5 ms later keeps the first time.
it('retires a record once, carrying only what belongs to its envelope', () => {
  const record = { id: 'sample', rawRetentionVersion: 1, rawCapturedAtUtc: null };
  expect(copyRawRetention(record)).toEqual({ rawRetentionVersion: 1 });
  const retired = retireRawEnvelope(record, trusted);
  expect(retired).toEqual({ rawRetentionVersion: 1, rawRetiredAtUtc: NOW, rawRetiredReason: 'raw_retention_expired' });
  expect(retireRawEnvelope(retired, later(trusted, 5)).rawRetiredAtUtc).toBe(NOW);
});
