import { byOffice, serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';

// Both ends of a visit stay in the clock that wrote down its arrival, however often somebody sets the phone's, and whoever
// began it. `mirrorServerCheckIn`, `endByVisitClock` and `endVisitAsOfficial` bring into that clock what others tell, and
// visits are held against each other by the office's time alone.

interface RecordedVisit {
  checkInTs: number;
  clockOffsetMs?: number | null;
}

/** A clock of which nobody knows how wrong it was is taken to have been as wrong as now. */
const offsetOf = ({ clockOffsetMs }: RecordedVisit) => clockOffsetMs ?? serverTimeOffsetService.likelyOffsetMs();

export const cameByOffice = (visit: RecordedVisit) => byOffice(visit.checkInTs, offsetOf(visit));

/** The visit that began last, in the office's time as the given moment is. */
export function latestByOffice<Visit extends RecordedVisit & { checkOutTs: number | null }>(
  visits: readonly Visit[],
  officeNow: number,
): Visit | undefined {
  const [latest] = visits
    .map((visit) => ({
      ...visit,
      checkInTs: cameByOffice(visit),
      checkOutTs: visit.checkOutTs && byOffice(visit.checkOutTs, offsetOf(visit)),
    }))
    .filter(({ checkInTs }) => checkInTs <= officeNow)
    .sort((one, other) => other.checkInTs - one.checkInTs);
  return latest;
}
