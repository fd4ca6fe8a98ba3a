import { clock } from '../clock/clock.web';
import { type FileAddress, files } from '../files/files.web';
import { permissions } from '../permissions/permissions.web';
import { simulatedRecorder } from '../simulated/microphone';
import type { AudioPort } from './audio.types';

export type * from './audio.types';

export const audio: AudioPort = {
  setMode: async () => undefined,
  createRecorder: () => simulatedRecorder(clock, files, permissions),
  createPlayer(onFinished) {
    const element = new Audio();
    element.onended = onFinished;
    let held: FileAddress | null = null;
    let turn = 0;
    const pause = () => {
      turn += 1;
      element.pause();
      held?.release();
    };
    return {
      async play(uri) {
        pause();
        const ownTurn = turn;
        const file = await files.addressOf(uri);
        if (ownTurn !== turn) return file.release();
        held = file;
        element.src = file.address;
        await element.play();
      },
      pause,
      release: pause,
    };
  },
};
