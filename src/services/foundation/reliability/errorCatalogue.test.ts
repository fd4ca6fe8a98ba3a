/*
 * Checks which catalogue code a message leads to, and that odd thrown values and unknown codes end
 * in the unknown error.
 */
import { getErrorDescriptor, inferReliabilityErrorCode } from './errorCatalogue';

// Several rows depend on rule order or word limits. 'Geofence overlap timeout' meets the overlap
// rule before the timeout rule, and 'network_offline' stays unknown because an underscore is a
// word character, so 'offline' does not start a word there.
test.each([
  ['GPS timeout while waiting for fix', 'GPS_TIMEOUT'],
  ['gps-timeout', 'GPS_TIMEOUT'],
  ['Location permission denied', 'GPS_PERMISSION_REVOKED'],
  ['Permission denied', 'UNKNOWN_ERROR'],
  ['Geofence overlap timeout', 'GEOFENCE_OVERLAP'],
  ['Request failed: HTTP 401', 'SYNC_SESSION_EXPIRED'],
  ['http_401', 'SYNC_SESSION_EXPIRED'],
  ['async conflict', 'SYNC_CONFLICT'],
  ['Device is offline', 'NETWORK_OFFLINE'],
  ['(offline)', 'NETWORK_OFFLINE'],
  ['network_offline', 'UNKNOWN_ERROR'],
  ['Request timeout', 'MUTATION_TIMEOUT'],
  ['SQLITE_FULL: database or disk is full', 'STORAGE_READONLY_MODE'],
  ['NETWORK_OFFLINE', 'NETWORK_OFFLINE'],
  ['SYNC_CONFLICT: missing convex id for direct checkout', 'SYNC_CONFLICT'],
  ['SYNC_SESSION_EXPIRED', 'SYNC_SESSION_EXPIRED'],
  ['', 'UNKNOWN_ERROR'],
])('the message %p means %s, thrown as an error or as a text', (message, code) => {
  expect([new Error(message), message].map(inferReliabilityErrorCode)).toEqual([code, code]);
});

// An object without a prototype has no toString, so a plain string conversion of it would throw.
test.each([null, undefined, 0, false, {}, Object.create(null)])('%p is an unknown error', (thrown) => {
  expect(inferReliabilityErrorCode(thrown)).toBe('UNKNOWN_ERROR');
});

// 'toString' exists on every ordinary object, so it shows that inherited names are not taken for
// codes.
test.each([
  ['SYNC_SESSION_EXPIRED', 'SYNC_SESSION_EXPIRED', false],
  ['toString', 'UNKNOWN_ERROR', true],
  [undefined, 'UNKNOWN_ERROR', true],
])('the descriptor of %p is that of %s', (code, expected, retryable) => {
  expect(getErrorDescriptor(code)).toMatchObject({ code: expected, retryable });
});
