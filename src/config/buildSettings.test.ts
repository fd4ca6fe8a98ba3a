/*
 * Checks what the settings readers answer for given build extras and environment values. Every
 * case loads the modules afresh with a replaced device module, because the extras, the server's
 * gate and the database check are kept in module variables and would otherwise carry over from one
 * case to the next. The readers are then called on the loaded copy, so a test that needs two
 * configurations loads twice.
 */
import type * as ConvexRuntime from './convexRuntime';
import type * as FeatureFlags from './featureFlags';

type Extras = Record<string, unknown>;

/**
 * Null makes the reading of the extras throw. Names in the environment are given without their
 * public prefix, which is added here.
 */
function configured(extras: Extras | null, environment: Record<string, string> = {}) {
  let loaded!: typeof FeatureFlags & typeof ConvexRuntime;
  jest.isolateModules(() => {
    jest.doMock('#platform/device', () => ({
      device: {
        configurationExtras() {
          if (!extras) throw new Error('no configuration');
          return [extras];
        },
        environment: () =>
          Object.fromEntries(Object.entries(environment).map(([name, value]) => [`EXPO_PUBLIC_${name}`, value])),
      },
    }));
    // Both modules are loaded in the same isolated registry and so share one copy of the build
    // settings and its extras.
    loaded = { ...require('./featureFlags'), ...require('./convexRuntime') };
  });
  return loaded;
}

/**
 * The names of exports that can be called without arguments. A helper that requires a setting's
 * name is left out, so the table below cannot name it.
 */
type Reader = {
  [Name in keyof typeof FeatureFlags]: (typeof FeatureFlags)[Name] extends () => unknown ? Name : never;
}[keyof typeof FeatureFlags];

/**
 * Each record maps a raw setting to the expected answer. '5000' is raised to the minimum 10000,
 * '1e2' gives 1 because parsing stops at the letter, and 'constructor' must not be found as an
 * inherited property.
 */
const CASES: [Reader, setting: string, values: Record<string, unknown>][] = [
  [
    'getAutoCheckinCheckInDwellMs',
    'AUTO_CHECKIN_DWELL_MS',
    { '5000': 10000, '999999': 180000, abc: 30000, '45000ms': 45000, '': 30000 },
  ],
  ['getActivityIdleSampleIntervalSeconds', 'ACTIVITY_IDLE_SAMPLE_INTERVAL_SECONDS', { '0': 0, '1e2': 1, '-5': 0 }],
  ['getActivityWalkingSpeedThresholdMps', 'ACTIVITY_WALKING_SPEED_THRESHOLD_CMPS', { '5': 0.1, x: 0.35 }],
  ['isOfflineV2Enabled', 'OFFLINE_V2_ENABLED', { Off: false, ' NO ': false, maybe: true, '1': true }],
  [
    'getAttendanceEvidenceUploadMode',
    'ATTENDANCE_EVIDENCE_UPLOAD_MODE',
    { Forensic_Raw: 'forensic_raw', other: 'production_summary' },
  ],
  ['shouldDisableShellAnimatedTransitions', 'NEW_ARCH_ENABLED', { yes: true, constructor: false }],
];

test.each(CASES)('%s reads %s', (reader, setting, values) => {
  const answers = Object.keys(values).map((value) => [value, configured({}, { [setting]: value })[reader]()]);
  expect(Object.fromEntries(answers)).toEqual(values);
});

// A blank extra yields the default 30000 and not the environment's 60000, while a null extra lets
// the environment answer.
test('build extras come before the environment, even when empty, but not for the sample store', () => {
  const environment = { AUTO_CHECKIN_DWELL_MS: '60000', SAMPLE_SHADOW_ENABLED: 'yes' };
  const flags = configured({ autoCheckinDwellMs: ' ', sampleShadowEnabled: false }, environment);
  expect(flags.getAutoCheckinCheckInDwellMs()).toBe(30000);
  expect(flags.isSampleShadowEnabled()).toBe(true);
  expect(configured({ autoCheckinDwellMs: null }, environment).getAutoCheckinCheckInDwellMs()).toBe(60000);
});

test('the build decides about the mock-location gate before the server does', () => {
  const open = configured(null);
  expect(open.getAutoMockLocationGateOverride()).toBeNull();
  open.setServerAutoMockLocationGate(false);
  expect(open.getAutoMockLocationGateOverride()).toBe(false);

  const decided = configured({ attendanceMockGate: 'yes' });
  decided.setServerAutoMockLocationGate(false);
  expect(decided.getAutoMockLocationGateOverride()).toBe(true);
});

// The second reader asks for the same database, and the remembered failure keeps it from warning
// again.
test('without the embedded database the application warns once and goes on with the older storage', () => {
  const warn = jest.spyOn(console, 'warn').mockImplementation();
  jest.doMock('#platform/sqlite', () => {
    throw new Error('no native module');
  });
  const flags = configured({});
  expect([flags.isOfflineV2Enabled(), flags.isSampleSqliteRootEnabled()]).toEqual([false, false]);
  expect(warn.mock.calls).toEqual([
    [
      expect.stringMatching(/^\[FeatureFlags\] OfflineV2 disabled: .* Falling back to legacy offline storage\.$/),
      'no native module',
    ],
  ]);
  // The throwing factory would otherwise stay registered for tests that follow.
  jest.dontMock('#platform/sqlite');
  warn.mockRestore();
});

// Here the environment wins over the extra, and only the first '.cloud' is replaced, even where it
// stands in the path.
test.each([
  [{ CONVEX_URL: ' https://a.cloud ' }, { convexUrl: 'https://b.cloud' }, 'https://a.cloud', 'https://a.site'],
  [
    { CONVEX_URL: '  ' },
    { convexUrl: ' http://127.0.0.1:1/x.cloud.cloud' },
    'http://127.0.0.1:1/x.cloud.cloud',
    'http://127.0.0.1:1/x.site.cloud',
  ],
])('the backend address of %j and %j', (environment, extras, url, httpUrl) => {
  const runtime = configured(extras, environment);
  expect([runtime.resolveConvexUrl().convexUrl, runtime.resolveConvexHttpUrl().convexUrl]).toEqual([url, httpUrl]);
});

// A number is no address, so it counts as missing.
test('a missing backend address is named', () => {
  expect(() => configured({ convexUrl: 5 }).resolveConvexHttpUrl()).toThrow(/^\[ConvexRuntime\] Missing Convex URL\./);
});
