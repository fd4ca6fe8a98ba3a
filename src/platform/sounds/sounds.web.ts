import type { SoundName, SoundsPort } from './sounds.types';

export type * from './sounds.types';

const files: Record<SoundName, string> = {
  success: require('../../../assets/sounds/success.wav'),
  send: require('../../../assets/sounds/send.wav'),
  celebrate: require('../../../assets/sounds/celebrate.wav'),
  error: require('../../../assets/sounds/error.wav'),
};

export const sounds: SoundsPort = {
  respectSilence: async () => undefined,
  createPlayer(name, volume) {
    const audio = new Audio(files[name]);
    audio.volume = volume;
    return {
      async seekToStart() {
        audio.currentTime = 0;
      },
      play() {
        // A browser refuses every sound until the page has been touched.
        audio.play().catch(() => undefined);
      },
    };
  },
};
