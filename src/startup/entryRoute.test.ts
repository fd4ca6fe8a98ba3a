/*
 * Checks which screen comes first, and whether the phone still refuses something that automatic
 * attendance needs. The table only feeds inputs to the resolver and needs no phone. The later
 * tests set permissions on the simulated phone, or let its native core fall silent, lag behind or
 * fail, and then read the answer.
 */
import { phone } from '@simulator/testing/phone';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { type EntryRouteInput, readNeedsPermissions, resolveEntryTargetRoute } from './entryRoute';

/**
 * Left as it is, this leads to '/(tabs)'. A row below names only the inputs that its case changes;
 * the platform is left out, so the resolver takes 'android'.
 */
const settled: EntryRouteInput = {
  isAuthenticated: true,
  isKioskOpen: false,
  permissionsChecked: true,
  consentChecked: true,
  needsPermissions: false,
  hasTrackingConsent: true,
  trackingConsentAccepted: true,
  workerNoticeState: null,
};

// Rows that change several inputs prove the order of the checks: without a choice and with a
// permission lacking, the answer is '/tracking-consent' and not '/permissions-setup'.
test.each<[string, Partial<EntryRouteInput>, string | null]>([
  ['nobody is signed in', { isAuthenticated: false, permissionsChecked: false }, '/(auth)/login'],
  ['permissions are still being read', { permissionsChecked: false }, null],
  ['the choice is still being loaded', { consentChecked: false, hasTrackingConsent: null }, null],
  ['the choice could not be loaded in time', { hasTrackingConsent: null }, '/tracking-consent'],
  ['the worker has not chosen', { hasTrackingConsent: false, needsPermissions: true }, '/tracking-consent'],
  ['the firm has a new notice', { workerNoticeState: 'needs_acknowledgment' }, '/tracking-consent'],
  ['attendance is by hand', { trackingConsentAccepted: false, needsPermissions: true }, '/(tabs)'],
  ['the phone refuses something', { needsPermissions: true }, '/permissions-setup'],
  [
    'an iPhone that will never be ready',
    { needsPermissions: true, platform: 'ios', iosAutoSensingReady: false },
    '/(tabs)',
  ],
  ['nobody knows yet who stands before the phone', { isKioskOpen: null }, null],
  ['anybody may stand before it', { isKioskOpen: true, hasTrackingConsent: false, needsPermissions: true }, '/(tabs)'],
  ['its manager has to sign in again', { isKioskOpen: true, isAuthenticated: false }, '/(tabs)'],
  ['all is ready', { workerNoticeState: 'acknowledged' }, '/(tabs)'],
])('%s', (_when, changes, route) => {
  expect(resolveEntryTargetRoute({ ...settled, ...changes })).toBe(route);
});

test('the first screen is decided without a core that has fallen silent', async () => {
  for (const question of ['getHealthSnapshot', 'getSystemPermissionStatus'] as const) {
    phone.attendanceCore.misbehave(question, { silent: true });
  }
  const decided = jest.fn();
  // Not awaited, as it would wait for simulated time that only the next line lets pass.
  void readNeedsPermissions().then(decided);
  await phone.time.advance(15_000);
  // Put right before the expectation, so that a failure there does not leave the core silent for
  // later tests.
  for (const question of ['getHealthSnapshot', 'getSystemPermissionStatus'] as const) {
    phone.attendanceCore.misbehave(question, null);
  }
  // Without a snapshot, true can only mean that the system itself does not report location as
  // granted.
  expect(decided).toHaveBeenCalledWith(true);
});

describe('the phone allows automatic attendance', () => {
  const { permissions } = phone;
  // All is granted anew before each test, so that a refusal below is the only one.
  beforeEach(() => {
    permissions.set('locationForeground', 'granted');
    permissions.set('locationBackground', 'granted');
    permissions.setExactLocation(true);
    permissions.setLocationServices(true);
    permissions.setExactAlarms(true);
    permissions.setBatteryOptimized(false);
    permissions.setPausesUnusedApp(false);
  });
  afterEach(() => jest.restoreAllMocks());

  test('with everything granted, also when the native core lags behind', async () => {
    expect(await readNeedsPermissions()).toBe(false);
    const snapshot = await attendanceCoreModule.getHealthSnapshot();
    // The snapshot alone would fail the check of location, so the system's own reading has to
    // settle it.
    jest.spyOn(attendanceCoreModule, 'getHealthSnapshot').mockResolvedValue({
      ...snapshot,
      permissions: { ...snapshot.permissions, background: false },
    });
    expect(await readNeedsPermissions()).toBe(false);
  });

  test('and its native core has not said otherwise yet', async () => {
    // The rejection becomes a null snapshot: once the system confirms location the answer is
    // false, and the remaining permissions are not looked at.
    jest.spyOn(attendanceCoreModule, 'getHealthSnapshot').mockRejectedValue(new Error('getHealthSnapshot_timeout'));
    expect(await readNeedsPermissions()).toBe(false);
  });

  test.each<[string, () => void]>([
    ['location all the time', () => permissions.set('locationBackground', 'denied')],
    ['the exact position', () => permissions.setExactLocation(false)],
    ['location services', () => permissions.setLocationServices(false)],
    ['exact alarms', () => permissions.setExactAlarms(false)],
    ['freedom from battery saving', () => permissions.setBatteryOptimized(true)],
    ['to be left alone when unused', () => permissions.setPausesUnusedApp(true)],
  ])('not without %s', async (_what, refuse) => {
    refuse();
    expect(await readNeedsPermissions()).toBe(true);
  });
});
