import { type AttendanceCoreNativeModule, attendanceCore } from '#platform/attendanceCore';
import { attempt } from '../attempt';
import { finiteOrNull } from '../plainData';

let core: AttendanceCoreNativeModule | null = null;

function askCore(read: (module: AttendanceCoreNativeModule) => number | undefined): number | null {
  core ??= attempt(() => attendanceCore.module()) ?? null;
  return finiteOrNull(attempt(() => core && read(core)));
}

/** Milliseconds since the phone was switched on, its sleep included: nobody can set them. Null where it tells none. */
export const readUptime = () => askCore((module) => module.getElapsedRealtimeMs?.());

/** What the core has kept of the server's time since the phone was switched on. Null while it trusts none. */
export function readKeptServerTime(): number | null {
  const now = askCore((module) => module.getPrivacyClockNow?.());
  return now !== null && now > 0 ? now : null;
}
