/*
 * Calls the native adapters with the libraries beneath them mocked, and checks what reaches those
 * libraries or what an adapter makes of their answers. The mocks are shared by all the tests, and
 * what a test changes in them, such as the free bytes of the disk, is not put back here.
 */
import { AudioModule, setAudioModeAsync } from 'expo-audio';
import { moveAsync } from 'expo-file-system/legacy';
import { getCurrentPositionAsync, watchPositionAsync } from 'expo-location';
import { AppRegistry } from 'react-native';
import { audio } from './audio/audio.native';
import { backgroundTasks } from './backgroundTasks/backgroundTasks.native';
import { files } from './files/files.native';
import { location } from './location/location.native';
import { sounds } from './sounds/sounds.native';

// What the libraries make of a call on a phone stands in their native code, which no test can run.

const mockHeadlessTasks = { notifyTaskFinished: jest.fn(), notifyTaskRetry: jest.fn() };
// Jest lifts these calls above the imports, and lets a factory use an outer variable only if its
// name begins with "mock"; renaming this one would break the file.
jest.mock('react-native/Libraries/ReactNative/NativeHeadlessJsTaskSupport', () => ({ default: mockHeadlessTasks }));
jest.mock('expo-audio', () => ({
  RecordingPresets: { HIGH_QUALITY: {} },
  AudioModule: { AudioRecorder: jest.fn() },
  setAudioModeAsync: jest.fn(async () => undefined),
}));
const mockDisk = { freeBytes: Number.POSITIVE_INFINITY };
jest.mock('expo-file-system', () => ({
  File: class {
    size = 0;
    write(bytes: Uint8Array) {
      // A full disk throws nothing here and merely cuts the file short: 9 bytes with room for 8
      // leave a size of 8, and only that size gives it away.
      this.size = Math.min(bytes.length, mockDisk.freeBytes);
    }
  },
}));
// The location adapter reads Accuracy.Low and its neighbours while it loads, so the empty object
// must be there; the accuracies themselves are then undefined.
jest.mock('expo-location', () => ({
  Accuracy: {},
  getCurrentPositionAsync: jest.fn(async () => ({ coords: {} })),
  watchPositionAsync: jest.fn(async () => ({ remove: () => undefined })),
}));
jest.mock('expo-notifications', () => ({}));

test('a background task that fails has ended: Android keeps the phone awake until it hears so', async () => {
  jest.spyOn(console, 'error').mockImplementation();
  backgroundTasks.register('Failing', async () => {
    throw new Error('no session');
  });
  AppRegistry.startHeadlessTask(7, 'Failing', {});
  // The failure travels through promises, and their callbacks have run by the time setImmediate
  // fires.
  await new Promise(setImmediate);
  expect(mockHeadlessTasks.notifyTaskFinished).toHaveBeenCalledWith(7);
  expect(console.error).toHaveBeenCalledWith(expect.stringContaining('Failing'), expect.any(Error));
});

test('no position that the application asks for by itself raises Google’s accuracy dialog', async () => {
  await location.current();
  await location.watch({}, () => undefined);
  // The one-time request and the watch each build their own options, so both are checked.
  const silent = expect.objectContaining({ mayShowUserSettingsDialog: false });
  expect(getCurrentPositionAsync).toHaveBeenCalledWith(silent);
  expect(watchPositionAsync).toHaveBeenCalledWith(silent, expect.any(Function));
});

test('the worker’s music plays on under the application’s own sounds', async () => {
  await sounds.respectSilence();
  expect(setAudioModeAsync).toHaveBeenCalledWith(expect.objectContaining({ interruptionMode: 'mixWithOthers' }));
});

test('a file that the disk had no room for takes no other’s place', async () => {
  await files.writeBytes('file:///photo', new Uint8Array(9));
  expect(moveAsync).toHaveBeenCalledTimes(1);
  mockDisk.freeBytes = 8;
  await expect(files.writeBytes('file:///photo', new Uint8Array(9))).rejects.toThrow('The disk is full');
  // Still the one move of the first write: the short file was left where it was.
  expect(moveAsync).toHaveBeenCalledTimes(1);
});

test('a recording that could not be finished is none', async () => {
  const stop = jest.fn().mockResolvedValueOnce({ url: 'file:///whole' }).mockResolvedValueOnce({});
  // The recorder has a uri even when its stop answers without a url, so the null expected below
  // shows that the uri is not taken as a substitute.
  jest.mocked(AudioModule.AudioRecorder).mockReturnValue({ stop, uri: 'file:///broken' } as never);
  const recorder = audio.createRecorder();
  expect([await recorder.stop(), await recorder.stop()]).toEqual(['file:///whole', null]);
});
