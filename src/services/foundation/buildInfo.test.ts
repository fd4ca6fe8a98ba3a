/*
 * Checks how the build description, the labels and the device details are put together from a
 * simulated phone. Each test changes single fields of a common starting state and reads the
 * result.
 */
import { phone } from '@simulator/testing/phone';
import {
  getAppBuildFingerprint,
  getAppBuildInfo,
  getInstalledReleaseLabel,
  getReleaseTrackLabel,
  getWorkerSessionDeviceInfo,
} from './buildInfo';

const { device } = phone;
const initial = structuredClone(device.state());

/**
 * These helpers spread the state of the moment, so that the fields not named keep their values.
 */
const build = (fields: object) => ({ build: { ...device.state().build, ...fields } });
const update = (fields: object) => ({ update: { ...device.state().update, ...fields } });

beforeEach(() => {
  // Has to come first, as `build` and `update` below read the current state.
  device.set(initial);
  device.set({
    ...build({ version: '1.4.2', nativeBuildVersion: '57' }),
    ...update({ runtimeVersion: '1.4.0', requestHeaders: { 'expo-channel-name': 'production' } }),
    configurationExtras: [{}, { minimumSupportedAndroidVersionCode: '57.9' }],
  });
});

test('the fingerprint names the update that runs', () => {
  expect(getAppBuildFingerprint()).toBe('android:1.4.2:57:1.4.0:production:embedded');
  // The update id is trimmed and cut to twelve characters, and the update's own channel wins over
  // the one in the request headers.
  device.set(update({ updateId: ' 0123456789abcdef ', channel: 'pilot', runtimeVersion: null }));
  expect(getAppBuildFingerprint()).toBe('android:1.4.2:57:unknown:pilot:0123456789ab');
});

// The configured minimum `57.9` counts as 57: build 57 is compatible and 56 is not.
test.each([
  [{ nativeBuildVersion: '57' }, 'android', 'compatible'],
  [{ nativeBuildVersion: '56' }, 'android', 'incompatible'],
  [{ nativeBuildVersion: null }, 'android', 'unknown'],
  [{ nativeBuildVersion: '57' }, 'ios', 'unknown'],
] as const)('a build %j on %s is %s', (fields, name, runtimeCompatibility) => {
  device.set({ ...build(fields), os: { ...device.state().os, name } });
  expect(getAppBuildInfo().runtimeCompatibility).toBe(runtimeCompatibility);
  if (name === 'ios') expect(getAppBuildInfo().currentAndroidVersionCode).toBeNull();
});

test('labels fall back from one source to the next', () => {
  expect(getInstalledReleaseLabel()).toBe('v57 • runtime 1.4.0');
  device.set({ ...build({ nativeBuildVersion: null }), ...update({ runtimeVersion: null, updateId: '0123456789' }) });
  expect(getInstalledReleaseLabel()).toBe('v1.4.2 • upd 01234567');
  device.set({ ...build({ nativeBuildVersion: null, version: ' ' }), ...update({ updateId: null }) });
  expect(getInstalledReleaseLabel(undefined, 'en')).toBe('unknown version • channel production');
  device.set(update({ requestHeaders: {} }));
  // A language without labels of its own gets the Romanian ones.
  expect(getInstalledReleaseLabel(undefined, 'de')).toBe('versiune necunoscută • release necunoscuta');
  // The version tag wins over the label although it stands in the later of the two extras.
  device.set({ configurationExtras: [{ otaLabel: 'toamna' }, { otaVersionTag: ' 2026.10 ' }] });
  expect(getReleaseTrackLabel()).toBe('2026.10');
});

test('what the phone does not tell is left out of its description', () => {
  // The padded model name is trimmed; the empty device name has to vanish as a key, not stay as
  // null.
  device.set({ hardware: { ...device.state().hardware, modelName: ' Pixel ', deviceName: '' } });
  const described = getWorkerSessionDeviceInfo();
  expect(described).toMatchObject({ platform: 'mobile', version: 'v57 • runtime 1.4.0', deviceModel: 'Pixel' });
  expect(described).not.toHaveProperty('deviceName');
});
