/*
 * Puts together the table of native modules that React Native finds in one process. The module
 * groups of the neighbouring files are merged with a few small modules defined here, each gets
 * listener methods, and registryOf receives the result with the names that are knowingly absent.
 * The back key is handled here as well, because its answer depends on a module call that the
 * application makes while it handles the event.
 */
import { registryOf } from '../modules';
import { empty, type Members, nothing, type Process } from '../parts';
import { networkModules } from './network';
import { packageModules } from './packages';
import { permissionModules } from './permissions';
import { storageModules } from './storage';
import { systemModules } from './system';

/** Development tools, an iPhone's modules and forerunners, which an installed application does not find either. */
const ABSENT = [
  'AccessibilityManager',
  'ActionSheetManager',
  'DevSettings',
  'EXDevLauncher',
  'ExpoGo',
  'FrameRateLogger',
  'LinkingManager',
  'ModalManager',
  'NativeModulesProxy',
  'NativePerformanceCxx',
  'NativeReactDevToolsRuntimeSettingsModule',
  'NativeUnimoduleProxy',
  'PlatformLocalStorage',
  'ReactDevToolsSettingsManager',
  'RNC_AsyncSQLiteDBStorage',
  'RNVectorIconsManager',
  'RNVectorIconsModule',
  'UIManager',
];
const FLAGS: Record<string, boolean> = {
  enableBridgelessArchitecture: true,
  enableFabricRenderer: true,
  useTurboModules: true,
};

/** React Native's native modules, and those of packages that it links. */
export function createReactNative(process: Process, absent: readonly string[], taskFinished: (id: number) => void) {
  // True when the application passed the key on to Android. It is reset before each press, and the
  // link is told the opposite: true means that the application used the key itself. The default
  // handler must therefore be called before emit returns.
  let isBackKeyLeft = false;
  process.link.answer('backKey', () => {
    isBackKeyLeft = false;
    process.emit('hardwareBackPress');
    return !isBackKeyLeft;
  });
  const modules = {
    ...permissionModules(process),
    ...networkModules(process),
    ...packageModules(process),
    ...storageModules(process),
    ...systemModules(process),
    DeviceEventManager: {
      invokeDefaultBackPressHandler() {
        isBackKeyLeft = true;
      },
    },
    // The application asks in its own dialogs.
    DialogManagerAndroid: {},
    HeadlessJsTaskSupport: { notifyTaskFinished: taskFinished, notifyTaskRetry: async () => false },
    NativeReactNativeFeatureFlagsCxx: {
      ...empty(`enableIntersectionObserverByDefault enableMutationObserverByDefault enableNativeCSSParsing
        cxxNativeAnimatedEnabled enablePreparedTextLayout defaultTextToOverflowHidden
        shouldPressibilityUseW3CPointerEventsForHover`),
      ...Object.fromEntries(Object.keys(FLAGS).map((name) => [name, () => FLAGS[name]])),
    },
  };
  // The module's own members come last, so that they replace these empty listener methods.
  const withListeners = (members: Members) => ({ addListener: nothing, removeListeners: nothing, ...members });
  return registryOf(modules, [...ABSENT, ...absent], process.outside, withListeners);
}
