/*
 * Tells React Native about the phone: its model and Android version, screen size, appearance,
 * accessibility, and whether the application is in front. Changes of the application's state, the
 * screen reader and incoming links are subscribed to once, when the modules are made, and passed
 * on as events. Other modules forward to the phone's services for links, settings, sharing and
 * haptics. Animations, sounds and images have no effect here and answer just enough for the
 * calling code to go on.
 */
import { simulatedScreenReader } from '@/platform/simulated/screenReader';
import { empty, type Modules, nothing, type Process, quiet } from '../parts';
import { FRAME, INSETS } from '../renderer';

const REACT_NATIVE = { major: 0, minor: 85, patch: 3, prerelease: null };
/**
 * In density-independent units, where the pixels below are the physical ones: 360 × 3 = 1080 and
 * 640 × 3 = 1920. The two must be changed together with FRAME. 480 dpi is three times Android's
 * base of 160.
 */
const window = { width: FRAME.width, height: FRAME.height, scale: 3, fontScale: 1 };
const pixels = { width: 1080, height: 1920, scale: 3, fontScale: 1, densityDpi: 480 };
/**
 * Answers a question about a setting at once with no, within the call itself.
 */
const off = (tell: (isOn: boolean) => void) => tell(false);

/** The parts of React Native that tell what the phone is and how it is set. */
export function systemModules({ link, emit, timers, enter, outside }: Process): Modules {
  const { device } = link.state;
  const screenReader = simulatedScreenReader(() => link);
  screenReader.subscribe((isOn) => emit('touchExplorationDidChange', isOn));
  link.onState('appState', (appState) => emit('appStateDidChange', { app_state: appState }));
  link.on('link', (url) => emit('url', { url }));

  return {
    AccessibilityInfo: {
      isReduceMotionEnabled: off,
      // The answer comes from a promise, outside the application's own call, and so needs enter.
      isTouchExplorationEnabled: (tell: (isOn: boolean) => void) => void screenReader.isOn().then(enter(tell)),
      isAccessibilityServiceEnabled: off,
      isHighTextContrastEnabled: off,
      isInvertColorsEnabled: off,
      isGrayscaleEnabled: off,
      announceForAccessibility: nothing,
      setAccessibilityFocus: nothing,
    },
    Appearance: { getColorScheme: () => 'dark', setColorScheme: nothing },
    AppState: {
      // Read from the link at the time of the call, since the state changes while the process
      // lives.
      getConstants: () => ({ initialAppState: link.state.appState }),
      getCurrentAppState: (tell: (state: object) => void) => tell({ app_state: link.state.appState }),
    },
    BlobModule: {
      getConstants: () => ({ BLOB_URI_SCHEME: 'content', BLOB_URI_HOST: 'blobs' }),
      ...quiet('addNetworkingHandler createFromParts release'),
    },
    DeviceInfo: {
      getConstants: () => ({
        Dimensions: { window, screen: window, windowPhysicalPixels: pixels, screenPhysicalPixels: pixels },
        isEdgeToEdge: true,
      }),
    },
    ExceptionsManager: {
      // The raw stack travels in extraData. Without it the text "undefined" is passed on, because
      // the stack has to be a string.
      reportException: ({ message, isFatal, extraData }: { message: string; isFatal: boolean; extraData?: object }) =>
        outside.failed(message, String((extraData as { rawStack?: string })?.rawStack), isFatal),
    },
    FileReaderModule: {},
    I18nManager: { getConstants: () => ({ isRTL: false, doLeftAndRightSwapInRTL: true, localeIdentifier: 'ro_RO' }) },
    ImageLoader: {
      // No picture is loaded; a size of one by one lets code that waits for the dimensions
      // continue.
      getSize: async () => ({ width: 1, height: 1 }),
      prefetchImage: async () => true,
      queryCache: async () => ({}),
    },
    IntentAndroid: {
      getInitialURL: () => link.services.links.initialUrl(),
      canOpenURL: (url: string) => link.services.links.canOpen(url),
      openURL: (url: string) => link.services.links.open(url),
      openSettings: () => link.services.phoneSettings.openApplicationPage(),
    },
    KeyboardObserver: {},
    NativeAnimatedModule: {
      ...quiet(`startOperationBatch finishOperationBatch createAnimatedNode dropAnimatedNode connectAnimatedNodes
        disconnectAnimatedNodes connectAnimatedNodeToView disconnectAnimatedNodeFromView restoreDefaultValues getValue
        setAnimatedNodeValue setAnimatedNodeOffset flattenAnimatedNodeOffset extractAnimatedNodeOffset stopAnimation
        startListeningToAnimatedNodeValue stopListeningToAnimatedNodeValue addAnimatedEventToView
        removeAnimatedEventFromView updateAnimatedNodeConfig`),
      // No value moves, but the end has to be reported, or code that waits for the animation would
      // wait forever. It comes after 300 ms whatever the configuration says, and through the
      // process's timers, so it is held back when they are.
      startAnimatingNode: (_id: number, _node: number, _config: object, done: (end: object) => void) =>
        void timers.setTimeout(() => done({ finished: true }), 300),
      queueAndExecuteBatchedOperations: null,
    },
    NativeDOMCxx: quiet('linkRootNode setNativeProps measure'),
    NativeIdleCallbacksCxx: {
      // There is no idle time to measure: the work runs after 1 ms and is told that 50 ms remain,
      // however long it takes. The id is a timer's id, which is why timers.clear can cancel it.
      requestIdleCallback: (work: (deadline: object) => void) =>
        timers.setTimeout(() => work({ didTimeout: false, timeRemaining: () => 50 }), 1),
      cancelIdleCallback: timers.clear,
    },
    NativeMicrotasksCxx: { queueMicrotask: (work: () => void) => queueMicrotask(enter(work)) },
    PlatformConstants: {
      ...empty('forceTouchAvailable'),
      getConstants: () => ({
        Version: device.os.apiLevel,
        Release: device.os.version,
        Brand: device.hardware.brand,
        Manufacturer: device.hardware.manufacturer,
        Model: device.hardware.modelName,
        uiMode: 'normal',
        isTesting: false,
        reactNativeVersion: REACT_NATIVE,
      }),
    },
    ShareModule: {
      share: ({ title = '', message = '' }) => link.services.share.shareText({ title, message }),
    },
    SoundManager: { playTouchSound: nothing },
    SourceCode: { getConstants: () => ({ scriptURL: 'assets://index.android.bundle' }) },
    StatusBarManager: {
      getConstants: () => ({ HEIGHT: INSETS.top, DEFAULT_BACKGROUND_COLOR: 0 }),
      ...quiet('setStyle setHidden setColor setTranslucent'),
    },
    Vibration: {
      // A single duration is recorded as a pattern of one entry, so that both calls leave the same
      // kind of record.
      vibrate: (ms: number) => link.services.records.haptic({ kind: 'vibrate', pattern: [ms] }),
      vibrateByPattern: (pattern: number[]) => link.services.records.haptic({ kind: 'vibrate', pattern }),
      cancel: nothing,
    },
  };
}
