import { attempt } from '@/utils/attempt';
import { phoneTime } from '@/utils/time';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { attendanceCoreModule } from '../module';

function serverNow(): number | undefined {
  return serverTimeOffsetService.hasAnchor() ? serverTimeOffsetService.correctedNow() : undefined;
}

/**
 * The time by which privacy is decided and captured data is stamped, in epoch milliseconds.
 * NaN while the native core has no time that it trusts: nothing may be sensed or kept then.
 */
export function getAttendancePrivacyNow(): number {
  const coreNow = attendanceCoreModule.getPrivacyClockNow();
  if (coreNow === 0) return Number.NaN;
  return coreNow ?? attempt(serverNow) ?? phoneTime.now();
}
