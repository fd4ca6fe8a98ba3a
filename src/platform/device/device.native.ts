import * as Application from 'expo-application';
import Constants from 'expo-constants';
import * as Device from 'expo-device';
import { getLocales } from 'expo-localization';
import * as Updates from 'expo-updates';
import { Platform } from 'react-native';
import type { DevicePort } from './device.types';

export type * from './device.types';

type Extras = Record<string, unknown> | undefined;

/** What this build is made for, also where updates are off and do not tell it. */
function runtimeVersion(): string | null {
  const { runtimeVersion: configured, version } = Constants.expoConfig ?? {};
  if (Updates.runtimeVersion) return Updates.runtimeVersion;
  if (typeof configured === 'string') return configured;
  return (configured?.policy === 'appVersion' && version) || null;
}

export const device: DevicePort = {
  os: () => ({
    name: Platform.OS as 'android' | 'ios',
    version: Device.osVersion,
    apiLevel: Device.platformApiLevel,
  }),
  hardware: () => ({
    brand: Device.brand,
    manufacturer: Device.manufacturer,
    modelName: Device.modelName,
    deviceName: Device.deviceName,
    totalMemoryBytes: Device.totalMemory,
  }),
  isPhysical: () => Device.isDevice,
  environmentName: () => (process.env.NODE_ENV === 'development' ? 'development' : 'production'),
  build: () => ({
    applicationName: Application.applicationName,
    applicationId: Application.applicationId,
    // An update may be newer than the package that runs it.
    version: Constants.expoConfig?.version ?? Application.nativeApplicationVersion,
    nativeBuildVersion: Application.nativeBuildVersion,
  }),
  update: () => ({
    isEnabled: Updates.isEnabled,
    // The bundle inside the package has an id too.
    updateId: Updates.isEmbeddedLaunch ? null : Updates.updateId,
    channel: Updates.channel,
    runtimeVersion: runtimeVersion(),
    requestHeaders: Constants.expoConfig?.updates?.requestHeaders ?? {},
  }),
  configurationExtras() {
    const older = Constants.manifest as { extra?: Extras } | null;
    return [Constants.expoConfig?.extra, Constants.manifest2?.extra?.expoClient?.extra, older?.extra].filter(
      (extra) => extra !== undefined,
    );
  },
  // A bundle holds no environment, only the names that stand in its code: the configuration brings them along.
  environment: () => Constants.expoConfig?.extra?.publicEnvironment ?? {},
  languages: () => getLocales().flatMap(({ languageCode }) => languageCode ?? []),
};
