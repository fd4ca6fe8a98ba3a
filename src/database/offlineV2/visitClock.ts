import { byOffice, serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';

interface RecordedVisit {
  checkInTs: number;
  checkOutTs: number | null;
  clockOffsetMs?: number | null;
}

/**
 * The visit that began last by that time of the office's. Of a clock of which nobody knows how wrong it was, it is taken to
 * have been as wrong as now.
 */
export function latestByOffice<Visit extends RecordedVisit>(
  visits: readonly Visit[],
  officeNow: number,
): Visit | undefined {
  const [latest] = visits
    .map((visit) => {
      const offsetMs = visit.clockOffsetMs ?? serverTimeOffsetService.likelyOffsetMs();
      const checkInTs = byOffice(visit.checkInTs, offsetMs);
      return { ...visit, checkInTs, checkOutTs: visit.checkOutTs && byOffice(visit.checkOutTs, offsetMs) };
    })
    .filter(({ checkInTs }) => checkInTs <= officeNow)
    .sort((one, other) => other.checkInTs - one.checkInTs);
  return latest;
}
