import { type AttendanceCoreNativeModule, attendanceCore } from '#platform/attendanceCore';
import { attempt } from '../attempt';
import { finiteOrNull } from '../plainData';

let core: AttendanceCoreNativeModule | null = null;

/** Milliseconds since the phone was switched on, its sleep included: nobody can set them. Null where it tells none. */
export function readUptime(): number | null {
  core ??= attempt(() => attendanceCore.module()) ?? null;
  return finiteOrNull(attempt(() => core?.getElapsedRealtimeMs?.()));
}
