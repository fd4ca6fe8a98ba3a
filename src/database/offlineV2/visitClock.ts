import { finiteOrNull } from '@/utils/plainData';
import {
  asOtherClock,
  CAPTURE_OFFSET_PAYLOAD_KEY,
  serverTimeOffsetService,
} from '@/utils/time/serverTimeOffsetService';

/**
 * Both ends of a visit are in one time: that of its check-in, whose payload this takes. One that the server reported has
 * no check-in here, and is in the phone's of now: it follows that before the core's word is held against it.
 */
export function clockOffsetOfVisit(checkInPayloadJson: string | null | undefined): number | null {
  if (!checkInPayloadJson) return serverTimeOffsetService.likelyOffsetMs();
  return finiteOrNull(JSON.parse(checkInPayloadJson)[CAPTURE_OFFSET_PAYLOAD_KEY]);
}

/**
 * When a recorded moment was by the phone's clock as it stands now, in which every visit is that has no check-in here. Takes
 * how wrong the clock was that recorded it. Only to hold visits against one another: a clock that is off by more than half a
 * day is used for none of them. For how long one has lasted, that difference counts, too (`asClockStandsNow`).
 */
export function byClockOfNow(recordedMoment: number, clockOffsetMs: number | null = null): number {
  return asOtherClock(recordedMoment, clockOffsetMs, clockOffsetOfVisit(null));
}

interface RecordedVisit {
  checkInTs: number;
  checkOutTs: number | null;
  clockOffsetMs?: number | null;
}

/** The visit that began last, as it was by the phone's clock as it stands now: set back since, the order may be another. */
export function latestByClockOfNow<Visit extends RecordedVisit>(
  visits: readonly Visit[],
  now: number,
): Visit | undefined {
  const [latest] = visits
    .map((visit) => ({
      ...visit,
      checkInTs: byClockOfNow(visit.checkInTs, visit.clockOffsetMs),
      checkOutTs: visit.checkOutTs && byClockOfNow(visit.checkOutTs, visit.clockOffsetMs),
    }))
    .filter(({ checkInTs }) => checkInTs <= now)
    .sort((one, other) => other.checkInTs - one.checkInTs);
  return latest;
}
