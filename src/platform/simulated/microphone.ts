/*
 * Simulates a recording by measuring how far the monotonic clock moves between record and stop,
 * then writes sound for that span to a WAV file in the cache folder. The order is prepare, record,
 * stop: record does nothing unprepared, and stop returns null if nothing was started.
 */
import type { AudioRecorder } from '../audio/audio.types';
import type { Clock } from '../clock/clock.types';
import type { FilesPort } from '../files/files.types';
import type { PermissionsPort } from '../permissions/permissions.types';
import { humFor } from './voice';

/** Hours can be skipped while it records; the file stays small all the same. */
const LONGEST_MS = 130_000;

/** Records for as long as the phone's time passes. */
export function simulatedRecorder(
  clock: Clock,
  files: Pick<FilesPort, 'cacheDirectory' | 'makeDirectory' | 'writeBytes'>,
  permissions: PermissionsPort,
): AudioRecorder {
  let isPrepared = false;
  let startedAt: number | null = null;
  const durationMs = () => (startedAt === null ? 0 : clock.monotonic() - startedAt);
  return {
    async prepare() {
      if ((await permissions.get('microphone')).status !== 'granted') throw new Error('Missing microphone permission');
      isPrepared = true;
    },
    record() {
      if (isPrepared) startedAt = clock.monotonic();
    },
    durationMs,
    async stop() {
      if (startedAt === null) return null;
      // After a skip of one hour durationMs gives 3,600,000, but the sound is made for 130,000.
      const recorded = humFor(Math.min(durationMs(), LONGEST_MS));
      // Reset before the writing, so even a failed write leaves the recorder ready for a new
      // prepare.
      [isPrepared, startedAt] = [false, null];
      const folder = `${files.cacheDirectory()}Audio/`;
      const uri = `${folder}recording-${clock.now()}.wav`;
      await files.makeDirectory(folder);
      await files.writeBytes(uri, recorded);
      return uri;
    },
    release() {
      [isPrepared, startedAt] = [false, null];
    },
  };
}
