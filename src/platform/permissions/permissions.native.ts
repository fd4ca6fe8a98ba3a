import * as Location from 'expo-location';
import { getPermissionsAsync, requestPermissionsAsync } from 'expo-notifications';
// biome-ignore lint/correctness/useReactNativePlatformComponents: the one place that asks Android for its own permissions
import { type Permission, PermissionsAndroid, Platform, type TurboModule, TurboModuleRegistry } from 'react-native';
import type { PermissionAnswer, PermissionName, PermissionsPort } from './permissions.types';

export type * from './permissions.types';

interface Kind {
  get(): Promise<PermissionAnswer>;
  request(rationale?: Parameters<PermissionsPort['request']>[1]): Promise<PermissionAnswer>;
}

const FIRST_ANDROID_WITH_ACTIVITY_PERMISSION = 29;

const withoutAccuracy = ({ status, canAskAgain }: PermissionAnswer): PermissionAnswer => ({ status, canAskAgain });
const withAccuracy = (answer: Location.LocationPermissionResponse): PermissionAnswer => ({
  ...withoutAccuracy(answer),
  accuracy: answer.android?.accuracy ?? null,
});

/** Android tells of these only whether they are granted, until it is asked. */
const ofAndroid = (permission: Permission): Kind => ({
  async get() {
    const isGranted = await PermissionsAndroid.check(permission);
    return { status: isGranted ? 'granted' : 'undetermined', canAskAgain: true };
  },
  async request(rationale) {
    const answer = await PermissionsAndroid.request(
      permission,
      rationale && {
        title: rationale.title,
        message: rationale.message,
        buttonPositive: rationale.button,
        buttonNegative: rationale.refusal,
      },
    );
    return {
      status: answer === PermissionsAndroid.RESULTS.GRANTED ? 'granted' : 'denied',
      canAskAgain: answer !== PermissionsAndroid.RESULTS.NEVER_ASK_AGAIN,
    };
  },
});

interface AndroidsOwn extends TurboModule {
  /** After a first refusal alone. */
  shouldShowRequestPermissionRationale(permission: Permission): Promise<boolean>;
}
const wasRefusedOnce = (permission: Permission) =>
  TurboModuleRegistry.getEnforcing<AndroidsOwn>('PermissionsAndroid')
    .shouldShowRequestPermissionRationale(permission)
    // Without a screen it does not answer.
    .catch(() => false);

/** An older Android does not know the permission: there nothing has to be allowed, and every question is refused. */
const GRANTED: PermissionAnswer = { status: 'granted', canAskAgain: true };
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
      if (answer.status !== 'denied' || !answer.canAskAgain) return answer;
      // The library says so of a worker whom nobody has asked yet, too.
      return (await wasRefusedOnce(POST_NOTIFICATIONS)) ? answer : { ...answer, status: 'undetermined' };
    },
    request: async () => withoutAccuracy(await requestPermissionsAsync()),
  },
  activityRecognition: hasActivityPermission ? ofAndroid(ACTIVITY_RECOGNITION) : needless,
  camera: ofAndroid(CAMERA),
  microphone: ofAndroid(RECORD_AUDIO),
};

export const permissions: PermissionsPort = {
  get: (name) => kinds[name].get(),
  request: (name, explanation) => kinds[name].request(explanation),
  locationServicesEnabled: () => Location.hasServicesEnabledAsync(),
};
