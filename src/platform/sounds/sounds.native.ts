import { createAudioPlayer, setAudioModeAsync } from 'expo-audio';
import type { SoundName, SoundsPort } from './sounds.types';

export type * from './sounds.types';

const files: Record<SoundName, number> = {
  success: require('../../../assets/sounds/success.wav'),
  send: require('../../../assets/sounds/send.wav'),
  celebrate: require('../../../assets/sounds/celebrate.wav'),
  error: require('../../../assets/sounds/error.wav'),
};

export const sounds: SoundsPort = {
  // Unless they mix, each of these sounds stops the music that the worker listens to.
  respectSilence: () =>
    setAudioModeAsync({ playsInSilentMode: false, shouldPlayInBackground: false, interruptionMode: 'mixWithOthers' }),
  createPlayer(name, volume) {
    const player = createAudioPlayer(files[name]);
    player.volume = volume;
    return { seekToStart: () => player.seekTo(0), play: () => player.play() };
  },
};
