/*
 * Describes the simulated device, with name, version and build number taken from app.json and
 * public settings from this process's environment.
 */
import type { PhoneState } from '@/platform/simulated/protocol';
import applicationConfig from '../../app.json';

/**
 * The $ belongs to the second choice only: any name that begins with EXPO_PUBLIC_ passes, but
 * NODE_ENV must match whole, so NODE_ENV_X stays out.
 */
const PUBLIC_SETTING = /^(EXPO_PUBLIC_|NODE_ENV$)/;

/** An ordinary Android phone with this application installed. */
export function deviceFacts(): PhoneState['device'] {
  const { name, version, android, extra } = applicationConfig.expo;
  return {
    os: { name: 'android', version: '14', apiLevel: 34 },
    hardware: {
      brand: 'google',
      manufacturer: 'Google',
      modelName: 'Simulated phone',
      deviceName: 'Simulated phone',
      totalMemoryBytes: 4 * 1024 ** 3,
    },
    isPhysical: false,
    environmentName: 'production',
    build: {
      applicationName: name,
      applicationId: android.package,
      version,
      nativeBuildVersion: String(android.versionCode),
    },
    update: { isEnabled: false, updateId: null, channel: null, runtimeVersion: version, requestHeaders: {} },
    configurationExtras: [extra],
    environment: Object.fromEntries(Object.entries(process.env).filter(([setting]) => PUBLIC_SETTING.test(setting))),
    languages: ['ro'],
  };
}
