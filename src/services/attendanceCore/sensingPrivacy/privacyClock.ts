import { clock } from '#platform/clock';
import { attempt } from '../../../utils/attempt';
import { attendanceCoreModule } from '../module';

/** Knows the server's time once it has heard from the server. */
export interface ServerTime {
  hasAnchor(): boolean;
  correctedNow(): number;
}

let serverTime: ServerTime | null = null;

/** For the service that learns the server's time; to be called when it is created. */
export function followServerTime(source: ServerTime | null): void {
  serverTime = source;
}

/**
 * The time by which privacy is decided and captured data is stamped, in epoch milliseconds.
 * NaN while the native core has no time that it trusts: nothing may be sensed or kept then.
 */
export function getAttendancePrivacyNow(): number {
  const coreNow = attendanceCoreModule.getPrivacyClockNow();
  if (coreNow === 0) return Number.NaN;
  const serverNow = () => (serverTime?.hasAnchor() ? serverTime.correctedNow() : undefined);
  return coreNow ?? attempt(serverNow) ?? clock.now();
}
