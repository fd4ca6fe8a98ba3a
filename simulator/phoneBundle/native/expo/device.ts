/*
 * Builds the table of native modules that tell about the phone and do small things with it. Facts
 * about device, build and update are put in as values when the table is made, while battery,
 * camera, secure store, sharing and updates are asked anew at each call. Most of the code between
 * translates: words into the numbers of the native interface, nothing chosen into a cancelled
 * answer, and one order of arguments into another.
 */
import type { HapticNotice, Impact } from '@/platform/haptics/haptics.types';
import { simulatedBattery } from '@/platform/simulated/battery';
import { empty, type Modules, type Process } from '../parts';
import { INSETS } from '../renderer';
import type { ExpoObjects } from './objects';

type Emitter = { emit(event: string, data: unknown): void };

/** What the application's own activity answers, by app.config.js. */
const LOCK_RESULTS = { opened: -1, refused: 0, none: 1 };
const BATTERY_STATES = { unknown: 0, unplugged: 1, charging: 2, full: 3 };

/** What the phone is, how it is set, and what it does for a moment. */
export function deviceModules({ link, launch, outside }: Process, { SharedObject }: ExpoObjects): Modules {
  // Taken out once, when the modules are made. If one of these is replaced in the state later,
  // this table goes on with the old one.
  const { build, hardware, isPhysical, languages, os, update, environment } = link.state.device;
  const { camera, phoneSettings, records, secureStore, share, updates } = link.services;
  const battery = simulatedBattery(() => link);
  const configuration = JSON.parse(outside.configuration);
  // Where both have a name, the configuration wins over the device's environment, because it is
  // spread last. The result goes into the manifest further down.
  const publicEnvironment = { ...environment, ...configuration.extra.publicEnvironment };
  // Null for an empty choice lets the caller put the cancelled answer in its place with `??`.
  const picked = (uris: string[]) =>
    uris.length > 0 ? { canceled: false, assets: uris.map((uri) => ({ uri })) } : null;
  // The application says `keychainService` where the phone's store says `service`. Reading,
  // writing and deleting must all go through this, or they would look in different places for the
  // same key.
  const serviceOf = ({ keychainService }: { keychainService?: string }) => ({ service: keychainService });

  return {
    ExpoApplication: {
      applicationName: build.applicationName,
      applicationId: build.applicationId,
      nativeApplicationVersion: build.version,
      nativeBuildVersion: build.nativeBuildVersion,
    },
    ExpoAsset: { downloadAsync: async (uri: string) => uri },
    ExpoBattery: {
      isSupported: true,
      // A level that is not known is null in the simulation and -1 here. The event below makes the
      // same change, so that both ways agree.
      getBatteryLevelAsync: async () => (await battery.level()) ?? -1,
      getBatteryStateAsync: async () => BATTERY_STATES[await battery.state()],
      isLowPowerModeEnabledAsync: () => battery.isLowPowerMode(),
      // A method and not an arrow function, since it needs `this` to be the object that emits. It
      // must therefore be called on that object.
      created(this: Emitter) {
        battery.onLevel((level) => this.emit('Expo.batteryLevelDidChange', { batteryLevel: level ?? -1 }));
        battery.onLowPowerMode((lowPowerMode) => this.emit('Expo.powerModeDidChange', { lowPowerMode }));
      },
    },
    ExpoDevice: {
      isDevice: isPhysical,
      brand: hardware.brand,
      manufacturer: hardware.manufacturer,
      modelName: hardware.modelName,
      deviceName: hardware.deviceName,
      totalMemory: hardware.totalMemoryBytes,
      osName: 'Android',
      osVersion: os.version,
      platformApiLevel: os.apiLevel,
      deviceType: 1,
      ...empty(`modelId designName productName deviceYearClass supportedCpuArchitectures osBuildId osInternalBuildId
        osBuildFingerprint`),
    },
    ExpoFontLoader: { loadAsync: async () => undefined, getLoadedFonts: () => [] },
    ExpoFontUtils: {},
    ExpoHaptics: {
      // Nothing vibrates; the three functions only hand a record of what was asked to the phone.
      impactAsync: (style: Impact) => records.haptic({ kind: 'impact', style }),
      selectionAsync: () => records.haptic({ kind: 'selection' }),
      notificationAsync: (notice: HapticNotice) => records.haptic({ kind: 'notification', notice }),
    },
    ExponentImagePicker: {
      async launchCameraAsync({
        quality = 1,
        cameraType,
        exif,
      }: {
        quality?: number;
        cameraType?: 'front' | 'back';
        exif?: boolean;
      }) {
        // No photo means that the camera was left without one, which is answered as cancelled and
        // not as an error.
        const photo = await camera.takePhoto({ quality, side: cameraType, exif });
        return photo ? { canceled: false, assets: [photo] } : { canceled: true, assets: null };
      },
      // A limit of 0, which is also the default, stands for no limit and is passed on as infinity.
      // A limit of 3 stays 3.
      launchImageLibraryAsync: async ({ quality = 1, selectionLimit = 0 }) =>
        picked(await camera.pickPhotos({ quality, limit: selectionLimit || Number.POSITIVE_INFINITY })) ?? {
          canceled: true,
          assets: null,
        },
    },
    ExpoIntentLauncher: {
      async startActivity(
        action: string,
        { data, packageName, className }: { data?: string; packageName?: string; className?: string },
      ) {
        // The application's own lock screen is known by its class name alone, whatever the action,
        // and has to come first: with a package name it would otherwise be taken for a maker's
        // page. Its result is -1 for opened, 0 for refused and 1 for a phone without a lock.
        if (className === `${build.applicationId}.PhoneLockActivity`) {
          return { resultCode: LOCK_RESULTS[await phoneSettings.askForLock()] };
        }
        // Viewing goes to the saved files and needs `data`; the exclamation mark does not check
        // that. Next come pages named by package and class together, and whatever is left is
        // opened by its action. All three answer 0, which here says nothing about what the worker
        // did.
        if (action === 'android.intent.action.VIEW') outside.savedFiles.view(data!);
        else if (packageName && className) await phoneSettings.openMakersPage(packageName, className);
        else await phoneSettings.openActivity(action, data);
        return { resultCode: 0 };
      },
    },
    ExpoLinking: { getLinkingURL: () => launch.url },
    ExpoLocalization: {
      // The region is Romania for every language, so `ro` becomes `ro-RO` and `en` becomes
      // `en-RO`. The order of the phone's languages is kept.
      getLocales: () =>
        languages.map((languageCode) => ({ languageCode, languageTag: `${languageCode}-RO`, regionCode: 'RO' })),
      getCalendars: () => [{ calendar: 'gregory', timeZone: 'Europe/Bucharest' }],
    },
    ExponentConstants: {
      executionEnvironment: 'bare',
      statusBarHeight: INSETS.top,
      manifest: JSON.stringify({ ...configuration, extra: { ...configuration.extra, publicEnvironment } }),
      linkingUri: `${configuration.scheme}://`,
      ...empty('name appOwnership expoVersion'),
    },
    ExpoSecureStore: {
      ...empty(`AFTER_FIRST_UNLOCK AFTER_FIRST_UNLOCK_THIS_DEVICE_ONLY ALWAYS ALWAYS_THIS_DEVICE_ONLY
        WHEN_PASSCODE_SET_THIS_DEVICE_ONLY WHEN_UNLOCKED WHEN_UNLOCKED_THIS_DEVICE_ONLY`),
      getValueWithKeyAsync: (key: string, options: object) => secureStore.getItem(key, serviceOf(options)),
      // The value comes first here and the key first in the store. Both are strings, so the type
      // checker would not notice if they were swapped.
      setValueWithKeyAsync: (value: string, key: string, options: object) =>
        secureStore.setItem(key, value, serviceOf(options)),
      deleteValueWithKeyAsync: (key: string, options: object) => secureStore.deleteItem(key, serviceOf(options)),
    },
    ExpoSharing: {
      // A title or type that is not given becomes an empty string, so the share service gets text
      // in either case.
      shareAsync: (uri: string, { dialogTitle = '', mimeType = '' }) =>
        share.shareFile({ title: dialogTitle, uri, mimeType }),
    },
    ExpoSplashScreen: {
      // There is no splash screen to hold or hide, so these answer at once and change nothing.
      hide: () => undefined,
      hideAsync: async () => true,
      preventAutoHideAsync: async () => true,
      internalMaybeHideAsync: async () => true,
      internalPreventAutoHideAsync: async () => true,
    },
    ExpoRouter: {},
    ExpoUI: empty(
      'ViewPrototypes isDynamicColorAvailable SwitchDefaultIconSize ToggleButtonIconSpacing ToggleButtonIconSize',
    ),
    ExpoSystemUI: { setBackgroundColorAsync: async () => undefined },
    ExpoUpdates: {
      isEnabled: update.isEnabled,
      isEmbeddedLaunch: update.updateId === null,
      updateId: update.updateId,
      runtimeVersion: update.runtimeVersion,
      channel: update.channel ?? '',
      initialContext: {},
      localAssets: {},
      ...empty(`manifest manifestString isUsingEmbeddedAssets checkAutomatically isEmergencyLaunch emergencyLaunchReason
        launchDuration commitTime createdAt shouldDeferToNativeForAPIMethodAvailabilityInDevelopment`),
      // Only the call is passed on; arguments that the application gives are dropped.
      checkForUpdateAsync: () => updates.check(),
      fetchUpdateAsync: () => updates.fetch(),
      reload: () => updates.reload(),
    },
    ExpoFetchModule: { NativeRequest: SharedObject, NativeResponse: SharedObject },
  };
}
