/*
 * Gives the application a player and a recorder that work without sound. Playing is one timer on
 * the process's clock, and when it fires the player reports that it has finished. Recording is
 * handed to a simulated recorder, which gets the cache folder, the file functions and the
 * permissions of the phone.
 */
import { simulatedRecorder } from '@/platform/simulated/microphone';
import { lengthOfHum } from '@/platform/simulated/voice';
import type { Modules, Process } from '../parts';
import type { ExpoObjects } from './objects';
import { permissionAnswer } from './position';

const SILENT_MS = 200;

/** Nobody hears anything, but it takes as long. */
export function audioModules({ link, clock }: Process, { SharedObject }: ExpoObjects): Modules {
  const { files, permissions } = link.services;
  const recorderFiles = {
    cacheDirectory: () => link.state.folders.cache,
    makeDirectory: files.makeDirectory,
    writeBytes: files.writeBytes,
  };

  class AudioPlayer extends SharedObject {
    volume = 1;
    private end: object | null = null;

    constructor(private source: { uri?: string } | null) {
      super();
    }

    replace(source: { uri?: string } | null) {
      this.pause();
      this.source = source;
    }

    async play() {
      const { uri } = this.source ?? {};
      // The length is worked out from the file's size only for a recording in the cache folder.
      // Another source, or none, is over after 200 ms.
      const lengthMs = uri?.startsWith(link.state.folders.cache) ? lengthOfHum(await files.size(uri)) : SILENT_MS;
      // Stopped after the wait for the size, not before it: of two overlapping calls, each would
      // otherwise set a timer, and the first could no longer be cleared.
      this.pause();
      this.end = clock.setTimeout(() => this.emit('playbackStatusUpdate', { didJustFinish: true }), lengthMs);
    }

    pause() {
      clock.clearTimeout(this.end);
    }

    async seekTo() {}
    setPlaybackRate() {}

    remove() {
      this.pause();
    }

    override release() {
      // A timer left running would still emit on a player that has been released.
      this.pause();
    }
  }

  class AudioRecorder extends SharedObject {
    uri: string | null = null;
    private readonly recorder = simulatedRecorder(clock, recorderFiles, permissions);

    prepareToRecordAsync() {
      return this.recorder.prepare();
    }

    record() {
      this.recorder.record();
    }

    getStatus() {
      return { durationMillis: this.recorder.durationMs() };
    }

    async stop() {
      this.uri = await this.recorder.stop();
      // `url` is left out altogether when stopping gave no file, as spreading null adds nothing.
      return { ...this.getStatus(), ...(this.uri && { url: this.uri }) };
    }

    override release() {
      this.recorder.release();
    }
  }

  return {
    ExpoAudio: {
      AudioPlayer,
      AudioRecorder,
      AudioPlaylist: class extends AudioPlayer {},
      AudioStream: SharedObject,
      setAudioModeAsync: async () => undefined,
      getRecordingPermissionsAsync: async () => permissionAnswer(await permissions.get('microphone')),
    },
  };
}
