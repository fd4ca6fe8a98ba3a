import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { captureRawRetention, type RawRetentionClock } from '@/utils/rawRetention';

export const UNANCHORED: RawRetentionClock = {
  trustedNowUtc: null,
  bootCount: null,
  elapsedRealtimeMs: null,
  timeTrust: 'device_wall_unanchored',
};

/** Tells the ledger what the native core would say of the time. */
export function setRetentionClock(clock: Partial<RawRetentionClock>): RawRetentionClock {
  const now: RawRetentionClock = {
    ...UNANCHORED,
    ...(clock.trustedNowUtc ? { timeTrust: 'trusted_server_anchor' } : {}),
    ...clock,
  };
  jest.spyOn(attendanceCoreModule, 'getRawRetentionClock').mockReturnValue(now);
  return now;
}

/** The envelope of something captured at a trusted time. */
export function capturedAt(time: number) {
  return captureRawRetention({ ...UNANCHORED, trustedNowUtc: time, timeTrust: 'trusted_server_anchor' });
}
