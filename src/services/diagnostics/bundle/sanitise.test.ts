/*
 * Holds the sanitizers to their promise that worker ids, positions and secrets come out masked or
 * coarsened wherever they stand, while look-alikes pass unchanged. A table runs pairs of input and
 * expected output through sanitizeDiagnostics. Two further tests cover what the data alone cannot
 * tell: the session token held in the auth store, and a worker known only from captured auth
 * telemetry. The last goes through sanitizeBundle, which masks storage keys before the general
 * cleaning.
 */
import { authTransitionTelemetryService } from '@/services/workerSession/authTransitionTelemetryService';
import { useAuthStore } from '@/store/authStore';
import { sanitizeBundle, sanitizeDiagnostics } from './sanitise';

const ANA = 'worker_ana_popescu';
// The store is shared by the tests: a token left in it would be cut out of the texts of the next
// one.
afterEach(() => useAuthStore.setState({ sessionToken: null, workerId: null }));

// Ids of up to four characters, such as w-12, become *** whole; longer ones keep their first and
// last two characters. Halves round upwards, so -26.125 becomes -26.12 and not -26.13.
test.each([
  [
    'a member',
    { workerId: ANA, currentWorkerId: 'w-12', worker_id: 'w1' },
    { workerId: 'w***cu', currentWorkerId: '***', worker_id: '***' },
  ],
  ['a list of ids', { workerIds: [ANA], note: ANA }, { workerIds: ['w***cu'], note: 'w***cu' }],
  ['an id within a text', { workerId: ANA, key: `op:${ANA}:3` }, { workerId: 'w***cu', key: 'op:w***cu:3' }],
  [
    'an id that only a text names',
    {
      error: 'ArgumentValidationError: {workerId: "worker_bogdan"}',
      key: 'op:worker_bogdan',
      also: 'workerId=undefined',
    },
    { error: 'ArgumentValidationError: {workerId: "w***an"}', key: 'op:w***an', also: 'workerId=undefined' },
  ],
  [
    'JSON within JSON',
    { data: JSON.stringify({ worker_id: ANA, more: JSON.stringify({ latitude: 44.43251 }) }), note: `of ${ANA}` },
    { data: JSON.stringify({ worker_id: 'w***cu', more: JSON.stringify({ latitude: 44.43 }) }), note: 'of w***cu' },
  ],
  [
    'positions of every shape',
    {
      ...{ lastKnownLatitude: 44.43251, Lat: 45.12345, lng: 25.5, lon: -26.125, siteLng: 26.10254 },
      location: '44.43251,26.10254',
      version: 'v1:ana:worksite:44.43251:26.10254:150|native',
      coordinates: [26.10254, 44.43251],
      latitude: '44.43251',
    },
    {
      ...{ lastKnownLatitude: 44.43, Lat: 45.12, lng: 25.5, lon: -26.12, siteLng: 26.1 },
      location: '44.43,26.1',
      version: 'v1:ana:worksite:44.43:26.1:150|native',
      coordinates: [26.1, 44.43],
      latitude: '44.43',
    },
  ],
  [
    'what only looks like a position',
    { at: '2026-12-26T22:54:45.123Z', build: 'android:1.2.345:7', distance: 12.3456, count: [1700000000000] },
    { at: '2026-12-26T22:54:45.123Z', build: 'android:1.2.345:7', distance: 12.3456, count: [1700000000000] },
  ],
  [
    'secrets',
    {
      ...{ claimToken: 'abc', otp: '123456', apiKey: 'k', sessionToken: true },
      url: 'kestrane://magic-link/abc123?x=1',
      data: '{"password":"p"}',
    },
    {
      claimToken: '[REDACTED]',
      otp: '[REDACTED]',
      apiKey: '[REDACTED]',
      sessionToken: true,
      url: 'kestrane://magic-link/[REDACTED]?x=1',
      data: '{"password":"[REDACTED]"}',
    },
  ],
])('%s leaves the phone in a form that tells nothing', (_name, data, expected) => {
  const before = JSON.stringify(data);
  expect(sanitizeDiagnostics(data)).toEqual(expected);
  // Cleaning twice changes nothing more: w***cu has six characters and masks to itself.
  expect(sanitizeDiagnostics(expected)).toEqual(expected);
  // The caller's object must stay as it was, since the live data may still be in use.
  expect(JSON.stringify(data)).toBe(before);
});

test('the held session token is found in any text', () => {
  useAuthStore.setState({ sessionToken: 'tok_5f8a' });
  // No field name marks the token here, so only the comparison with the store can find it.
  expect(sanitizeDiagnostics({ error: 'refused: tok_5f8a (401)' })).toEqual({ error: 'refused: [REDACTED] (401)' });
});

test('whoever had the phone before is known by his id in any text', async () => {
  // The note has no "workerId" before the name, so the id must already be captured when the text
  // is cleaned.
  await authTransitionTelemetryService.captureEvent({ eventCode: 'login', workerId: 'worker_bogdan' });
  expect(sanitizeDiagnostics({ note: '2 rows kept for worker_bogdan' })).toEqual({ note: '2 rows kept for w***an' });
});

test('storage keys lose their owners, also those who are gone', () => {
  const keys = [
    '@time_tracking_active_session',
    '@push_token',
    '@pontaj_config:firm-1:worker_bogdan:3',
    '@ssm_checkin_alerts_ttl_worker_bogdan',
    '@sync_phase',
  ];
  // The key is split at its colons: firm-1 and worker_bogdan are masked as scopes, the plain
  // number 3 stays. A name with "token" or "session" in it is redacted whole.
  const { storageSnapshot } = sanitizeBundle({ storageSnapshot: { keys, keyCount: 5 } });
  expect(storageSnapshot).toEqual({
    keys: [
      '[REDACTED]',
      '[REDACTED]',
      '@pontaj_config:f***-1:w***an:3',
      '@ssm_checkin_alerts_ttl_w***an',
      '@sync_phase',
    ],
    keyCount: 5,
  });
});
