export interface AudioRecorder {
  /** Before each recording. Fails without the permission for the microphone. */
  prepare(): Promise<void>;
  record(): void;
  durationMs(): number;
  /** Answers the recording's "file://" address in the cache, or null where nothing was written. */
  stop(): Promise<string | null>;
  release(): void;
}

export interface AudioPlayer {
  /** A file of the phone, in place of what it played before. */
  play(uri: string): Promise<void>;
  pause(): void;
  release(): void;
}

/** Speech: one channel at 64 kbit/s. In both modes it is heard on a silenced phone too. */
export interface AudioPort {
  setMode(mode: 'recording' | 'playback'): Promise<void>;
  createRecorder(): AudioRecorder;
  createPlayer(onFinished: () => void): AudioPlayer;
}
