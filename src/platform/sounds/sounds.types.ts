/** The application's own short sounds, by the name of their file. */
export type SoundName = 'success' | 'send' | 'celebrate' | 'error';

export interface SoundPlayer {
  seekToStart(): Promise<void>;
  play(): void;
}

/** Any of it may fail: a phone without a free audio output, a browser that waits for the first tap. */
export interface SoundsPort {
  /** Silent while the phone is silenced, and while the application is in the background. */
  respectSilence(): Promise<void>;
  createPlayer(name: SoundName, volume: number): SoundPlayer;
}
