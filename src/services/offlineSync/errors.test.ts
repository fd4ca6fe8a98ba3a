/*
 * Pins down how failures are classified and how values are prepared for the server's time entries.
 * Each failure is put to three independent questions at once: whether it ends the session, whether
 * it is a rate limit, and which telemetry code it gets. The remaining tables cover entry ids,
 * sources and places.
 */
import { isSessionError } from '@/services/foundation/callFailure';
import { inferSyncTelemetryErrorCode, isRateLimitError, MutationTimeoutError } from './errors';
import {
  isUsableConvexTimeEntryId,
  normalizeLocationString,
  normalizeServerTimeEntrySource,
} from './serverTimeEntries';

/**
 * The default message matches none of the known texts, so only the code can decide the result.
 */
const coded = (code: string, message = 'no') => Object.assign(new Error(message), { data: { code } });

// The session answer and the telemetry code may disagree: `worker_session_invalid` ends a session
// but is counted as `sync_item_failed`. Where several texts fit, the first in the list wins, so
// "Network request failed: timeout" is `network_offline` and not `mutation_timeout`.
test.each<[unknown, { session?: true; limited?: true; code: string }]>([
  [new Error('Invalid session token'), { session: true, code: 'sync_session_expired' }],
  ['Uncaught: worker_session_invalid', { session: true, code: 'sync_item_failed' }],
  [new Error('Unauthorized'), { session: true, code: 'sync_session_expired' }],
  [{ data: { code: 'rejected', sessionCode: 'a new reason' } }, { session: true, code: 'sync_item_failed' }],
  ['[CONVEX M(worker:expireSession)] Server Error', { code: 'sync_item_failed' }],
  // Only the backend's own spelling ends a session.
  ['unauthorized network', { code: 'sync_session_expired' }],
  [coded('checkin_rate_limited'), { limited: true, code: 'rate_limited' }],
  ['Prea multe încercări', { limited: true, code: 'rate_limited' }],
  ['Network request failed: timeout', { code: 'network_offline' }],
  [new MutationTimeoutError(), { code: 'mutation_timeout' }],
  ['ArgumentValidationError: x', { code: 'validation_failed' }],
  [undefined, { code: 'sync_item_failed' }],
])('%s', (error, { session = false, limited = false, code }) => {
  expect([isSessionError(error), isRateLimitError(error), inferSyncTelemetryErrorCode(error)]).toEqual([
    session,
    limited,
    code,
  ]);
});

// The id is not trimmed before its prefix is checked: "local_1" is refused, while the same text
// after a space passes.
test.each([
  ['jd7abc', true],
  ['server_5', true],
  [' local_1', true],
  ['local_1', false],
  ['v2_entry_1', false],
  ['needs_review', false],
  ['', false],
  [null, false],
])('%j as the id of a time entry on the server: %s', (id, usable) => {
  expect(isUsableConvexTimeEntryId(id)).toBe(usable);
});

// Case and outer spaces do not matter for "manual"; the other sources here, even a number, become
// "mobile".
test.each([
  [' Manual ', 'manual'],
  ['attendance_core_native_commit', 'mobile'],
  ['kiosk', 'mobile'],
  [7, 'mobile'],
])('the source %j is sent as %s', (source, sent) => {
  expect(normalizeServerTimeEntrySource(source)).toBe(sent);
});

// JSON is shortened to "latitude,longitude" when both are numbers. With a latitude in quotes and
// no longitude the text goes out unchanged, and an empty place is left out.
test.each([
  ['44.4,26.1', '44.4,26.1'],
  ['{"latitude":44.4,"longitude":26.1}', '44.4,26.1'],
  ['{"latitude":"44"}', '{"latitude":"44"}'],
  ['gate', 'gate'],
  ['', undefined],
])('the place %j is sent as %s', (location, sent) => {
  expect(normalizeLocationString(location)).toBe(sent);
});
