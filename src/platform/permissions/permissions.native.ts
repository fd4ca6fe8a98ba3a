import * as Location from 'expo-location';
import { getPermissionsAsync, requestPermissionsAsync } from 'expo-notifications';
// biome-ignore lint/correctness/useReactNativePlatformComponents: the one place that asks Android for its own permissions
import { type Permission, PermissionsAndroid, Platform, type TurboModule, TurboModuleRegistry } from 'react-native';
import type { PermissionAnswer, PermissionName, PermissionsPort } from './permissions.types';

export type * from './permissions.types';

interface Kind {
  get(): Promise<PermissionAnswer>;
  request(): Promise<PermissionAnswer>;
}

const FIRST_ANDROID_WITH_ACTIVITY_PERMISSION = 29;

const withoutAccuracy = ({ status, canAskAgain }: PermissionAnswer): PermissionAnswer => ({ status, canAskAgain });
const withAccuracy = (answer: Location.LocationPermissionResponse): PermissionAnswer => ({
  ...withoutAccuracy(answer),
  accuracy: answer.android?.accuracy ?? null,
});

const GRANTED: PermissionAnswer = { status: 'granted', canAskAgain: true };

interface AndroidsOwn extends TurboModule {
  /** After a first refusal alone. */
  shouldShowRequestPermissionRationale(permission: Permission): Promise<boolean>;
}
const wasRefusedOnce = (permission: Permission) =>
  TurboModuleRegistry.getEnforcing<AndroidsOwn>('PermissionsAndroid')
    .shouldShowRequestPermissionRationale(permission)
    // Without a screen it does not answer.
    .catch(() => false);

/** Until it is asked, Android does not tell who was never asked from who has refused for good. */
const ofAndroid = (permission: Permission): Kind => ({
  async get() {
    if (await PermissionsAndroid.check(permission)) return GRANTED;
    return { status: (await wasRefusedOnce(permission)) ? 'denied' : 'undetermined', canAskAgain: true };
  },
  async request() {
    const answer = await PermissionsAndroid.request(permission);
    return {
      status: answer === PermissionsAndroid.RESULTS.GRANTED ? 'granted' : 'denied',
      canAskAgain: answer !== PermissionsAndroid.RESULTS.NEVER_ASK_AGAIN,
    };
  },
});

/** An older Android does not know the permission: there nothing has to be allowed, and every question is refused. */
const needless: Kind = { get: async () => GRANTED, request: async () => GRANTED };

const { ACTIVITY_RECOGNITION, CAMERA, POST_NOTIFICATIONS, RECORD_AUDIO } = PermissionsAndroid.PERMISSIONS;
const hasActivityPermission = Number(Platform.Version) >= FIRST_ANDROID_WITH_ACTIVITY_PERMISSION;

const kinds: Record<PermissionName, Kind> = {
  locationForeground: {
    get: async () => withAccuracy(await Location.getForegroundPermissionsAsync()),
    request: async () => withAccuracy(await Location.requestForegroundPermissionsAsync()),
  },
  locationBackground: {
    get: async () => withAccuracy(await Location.getBackgroundPermissionsAsync()),
    request: async () => withAccuracy(await Location.requestBackgroundPermissionsAsync()),
  },
  notifications: {
    async get() {
      const answer = withoutAccuracy(await getPermissionsAsync());
      // The library says so of a worker whom nobody has asked yet, too.
      return answer.status === 'denied' && answer.canAskAgain ? ofAndroid(POST_NOTIFICATIONS).get() : answer;
    },
    request: async () => withoutAccuracy(await requestPermissionsAsync()),
  },
  activityRecognition: hasActivityPermission ? ofAndroid(ACTIVITY_RECOGNITION) : needless,
  camera: ofAndroid(CAMERA),
  microphone: ofAndroid(RECORD_AUDIO),
};

export const permissions: PermissionsPort = {
  get: (name) => kinds[name].get(),
  request: (name) => kinds[name].request(),
  locationServicesEnabled: () => Location.hasServicesEnabledAsync(),
};
