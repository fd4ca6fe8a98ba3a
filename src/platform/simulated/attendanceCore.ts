/*
 * Builds a module from what the phone last told of its core: a few operations are answered here
 * without waiting, and the others go to the phone's service. The local clocks and the setter share
 * `core.anchor`, so they agree within this process.
 */
import type { AttendanceCoreNativeModule, AttendanceCorePort } from '../attendanceCore/attendanceCore.types';
import { anchorAt, readClocks } from './clockReading';
import type { PhoneLink } from './phoneLink';

/** The native core in the phone's process. What it must answer at once is reckoned here, from what it last told. */
export const remoteAttendanceCore = (link: () => PhoneLink): AttendanceCorePort => ({
  module() {
    const { state, services } = link();
    const core = state.attendanceCore;
    if (!core) return null;
    const elapsed = () => Math.floor(link().elapsedRealtime());
    const clocks = () => readClocks(core.anchor, elapsed(), state.time.bootCount);
    const answeredAtOnce: Partial<AttendanceCoreNativeModule> = {
      getPrivacyClockNow: () => clocks().trustedNow ?? 0,
      getRawRetentionClock: () => clocks().retentionClock,
      getElapsedRealtimeMs: elapsed,
      // The new anchor counts for the next clock reading, before the phone has heard of it. Where
      // `anchorAt` gives none, the former one stays.
      setServerTimeAnchor(serverWallMs, elapsedMs) {
        core.anchor = anchorAt(serverWallMs, elapsedMs, elapsed(), state.time.bootCount) ?? core.anchor;
        services.attendanceCore.setServerTimeAnchor?.(serverWallMs, elapsedMs).catch(() => undefined);
      },
      addListener: (_eventName, listener) => ({ remove: link().on('attendancePrivacyChanged', listener) }),
    };
    // Only names that the core lists become members: a local answer outside `core.operations` is
    // left out.
    const members = core.operations.map((name) => [
      name,
      answeredAtOnce[name as keyof AttendanceCoreNativeModule] ??
        ((...args: unknown[]) => services.attendanceCore[name]!(...args)),
    ]);
    return { ...core.constants, ...Object.fromEntries(members) } as AttendanceCoreNativeModule;
  },
});
