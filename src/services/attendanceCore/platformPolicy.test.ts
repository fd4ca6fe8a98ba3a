/*
 * Checks on a simulated phone who may leave attendance to the native core, and which reason is
 * given when an iPhone is refused. Each test first sets up the phone through runOn and then asks
 * the policy, which reads the device anew at each call. The phone and the database flag are shared
 * by all tests, so both are put back after each one.
 */
import { phone } from '@simulator/testing/phone';
import {
  evaluateIosAutoAttendanceRollout,
  getNativeAttendanceRuntimeVersionPolicy,
  type IosAutoAttendanceRollout,
  isNativeAttendanceCutoverEligible,
  isNativeAttendanceSupportedPlatform,
} from './platformPolicy';

/**
 * Jest moves the mock above the imports and lets its factory use outer variables only if their
 * names start with mock. The flag is read when the function is called, so a test can switch it
 * later.
 */
let mockHasDatabase = true;
jest.mock('@/config/featureFlags', () => ({ isOfflineV2Enabled: () => mockHasDatabase }));

/**
 * Passes every check on the phone that runOn sets up by default; each row below spoils one thing
 * or more.
 */
const rollout: IosAutoAttendanceRollout = {
  enabled: true,
  allowlisted: true,
  exclusionReason: null,
  minimumBuild: 120,
  expectedNativeAttendanceSchemaVersion: null,
};
/**
 * Taken before any test changes the phone, as it is what afterEach restores.
 */
const initial = phone.device.state();

function runOn(
  name: 'android' | 'ios',
  { version = '17.4', build = '120', extras = {}, channel = 'ios-auto-pilot' as string | null } = {},
) {
  phone.device.set({
    os: { name, version, apiLevel: null },
    build: { ...initial.build, nativeBuildVersion: build },
    update: { ...initial.update, channel },
    configurationExtras: [extras],
  });
}

afterEach(() => {
  mockHasDatabase = true;
  phone.device.set(initial);
});

it('leaves attendance to the native core on Android, unless the phone has no attendance database', () => {
  runOn('android');
  expect([isNativeAttendanceSupportedPlatform(), isNativeAttendanceCutoverEligible(null)]).toEqual([true, true]);
  mockHasDatabase = false;
  expect([isNativeAttendanceSupportedPlatform(), isNativeAttendanceCutoverEligible(null)]).toEqual([false, false]);
});

// Where several things could be wrong, the expected reason shows which one wins: a reason from the
// server replaces the one found on the phone. Build 1.4.0 passes a minimum of 1.4 although the
// texts differ, so the two must have been compared as whole numbers.
it.each<[string, Parameters<typeof runOn>[1], Partial<IosAutoAttendanceRollout>, boolean, string | null]>([
  ['the pilot group', {}, {}, true, null],
  ['an old system', { version: '16.7' }, {}, false, 'unsupported_ios_version'],
  ['a server that gave its own reason', { version: '16.7' }, { exclusionReason: 'paused' }, false, 'paused'],
  ['a worker outside the list', {}, { allowlisted: false }, false, 'worker_not_allowlisted'],
  ['an old build', { build: '118' }, {}, false, 'minimum_build_not_met'],
  ['builds that only look like numbers', { build: '1.4.0' }, { minimumBuild: '1.4' }, true, null],
  ['another schema', {}, { expectedNativeAttendanceSchemaVersion: 2 }, false, 'native_schema_mismatch'],
  ['another installed channel', { channel: 'production' }, {}, false, 'update_channel_mismatch'],
  [
    'a configured channel before the installed one',
    { extras: { updateChannel: 'beta' } },
    {},
    false,
    'update_channel_mismatch',
  ],
])('decides the iPhone rollout for %s', (_name, device, record, enabled, exclusionReason) => {
  runOn('ios', device);
  expect(evaluateIosAutoAttendanceRollout({ ...rollout, ...record })).toMatchObject({ enabled, exclusionReason });
});

// On the wrong platform the server's own reason is overwritten, unlike with the obstacles found on
// an iPhone.
it('names the missing rollout and the wrong platform', () => {
  runOn('android');
  expect(evaluateIosAutoAttendanceRollout(null).exclusionReason).toBe('mobile_config_missing');
  expect(evaluateIosAutoAttendanceRollout({ ...rollout, exclusionReason: 'paused' })).toMatchObject({
    enabled: false,
    exclusionReason: 'unsupported_platform',
  });
});

it('reads a blank extra as unset', () => {
  runOn('android', { extras: { runtimeVersionPolicy: '  ' } });
  expect(getNativeAttendanceRuntimeVersionPolicy()).toBe('fingerprint');
});
