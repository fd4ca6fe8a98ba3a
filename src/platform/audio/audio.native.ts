import { AudioModule, createAudioPlayer, RecordingPresets, setAudioModeAsync } from 'expo-audio';
import type { AudioPort } from './audio.types';

export type * from './audio.types';

const SPEECH = { ...RecordingPresets.HIGH_QUALITY, numberOfChannels: 1, bitRate: 64_000 };
const STATUS_EVERY_MS = 250;

export const audio: AudioPort = {
  setMode: (mode) => setAudioModeAsync({ allowsRecording: mode === 'recording', playsInSilentMode: true }),
  createRecorder() {
    // The native class takes Android's settings beside the common ones; only the library's hook flattens them.
    const recorder = new AudioModule.AudioRecorder({ ...SPEECH, ...SPEECH.android });
    return {
      prepare: () => recorder.prepareToRecordAsync(),
      record: () => recorder.record(),
      durationMs: () => recorder.getStatus().durationMillis,
      async stop() {
        // Its types hide the answer. The recorder itself also names a file that could not be finished, and cannot be played.
        const { url } = (await recorder.stop()) as unknown as { url?: string };
        return url ?? null;
      },
      release: () => recorder.release(),
    };
  },
  createPlayer(onFinished) {
    const player = createAudioPlayer(null, { updateInterval: STATUS_EVERY_MS });
    const listening = player.addListener('playbackStatusUpdate', ({ didJustFinish }) => {
      if (didJustFinish) onFinished();
    });
    return {
      async play(uri) {
        player.replace({ uri });
        player.play();
      },
      pause: () => player.pause(),
      release() {
        listening.remove();
        player.release();
      },
    };
  },
};
