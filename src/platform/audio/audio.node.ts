import { clock, type TimerHandle } from '../clock/clock.node';
import { files } from '../files/files.node';
import { permissions } from '../permissions/permissions.node';
import { simulatedRecorder } from '../simulated/microphone';
import { lengthOfHum } from '../simulated/voice';
import type { AudioPort } from './audio.types';

export type * from './audio.types';

export const audio: AudioPort = {
  setMode: async () => undefined,
  createRecorder: () => simulatedRecorder(clock, files, permissions),
  createPlayer(onFinished) {
    let end: TimerHandle | null = null;
    const pause = () => clock.clearTimeout(end);
    return {
      async play(uri) {
        const lengthMs = lengthOfHum(await files.size(uri));
        pause();
        end = clock.setTimeout(onFinished, lengthMs);
      },
      pause,
      release: pause,
    };
  },
};
