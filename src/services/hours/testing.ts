/*
 * Builds the same visit twice for tests, once as the server's entry and once as the phone's row.
 * Both come from a day, a starting hour and a length, and for the same day and hour they share the
 * arrival and the check-in operation id but not their own ids. Changes are laid over last and win.
 */
import type { AttendanceHistoryRow } from '@/database/offlineV2';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { getRomaniaDayStart, romaniaWallTimeToInstant } from '@/utils/romaniaDay';

const HOUR = 3_600_000;
const PLACE = { companyId: 'firma-1', workerId: 'bogdan', projectId: 'bloc', projectName: 'Bloc A' };

/**
 * Day '2026-06-15', from 9, hours 8 gives 06:00 UTC to 14:00 UTC, as Romania is three hours ahead
 * in summer. Null hours leave the end null. The end has a name of its own because the two shapes
 * treat an open visit differently.
 */
function visitOn(day: string, from: number, hours: number | null) {
  const checkIn = romaniaWallTimeToInstant(day, from);
  return { checkIn, checkInOperationId: `in-${day}-${from}`, end: hours === null ? null : checkIn + hours * HOUR };
}

/** A visit as the server holds it, from a full hour in Romania; open without hours. */
export function serverEntry(day: string, from: number, hours: number | null, changes: object = {}): ServerTimeEntry {
  const { end, ...visit } = visitOn(day, from, hours);
  // An open entry has no checkOut or hoursWorked at all, whereas the phone's row holds null for
  // both.
  const closed = end === null ? {} : { checkOut: end, hoursWorked: hours!, operationalState: 'closed' };
  return {
    _id: `server-${day}-${from}`,
    ...PLACE,
    ...visit,
    date: getRomaniaDayStart(day),
    operationalState: 'active',
    ...closed,
    ...changes,
  };
}

/** The same visit in the phone's ledger, confirmed unless the changes say otherwise. */
export function phoneRow(
  day: string,
  from: number,
  hours: number | null,
  changes: Partial<AttendanceHistoryRow> = {},
): AttendanceHistoryRow {
  const { end, ...visit } = visitOn(day, from, hours);
  const localEntryId = `local-${day}-${from}`;
  // Read out of the changes beforehand, so that _isLocal follows from it: a test that asks for
  // 'pending' gets a local row without saying so twice.
  const syncState = changes.syncState ?? 'synced';
  return {
    ...PLACE,
    ...visit,
    _id: localEntryId,
    localEntryId,
    sessionId: `session-${localEntryId}`,
    serverEntryId: null,
    date: day,
    checkOut: end,
    hoursWorked: hours,
    operationalState: end === null ? 'active' : 'closed',
    interruptedAt: null,
    interruptionReason: null,
    interruptionOperationId: null,
    localRevision: 1,
    syncState,
    needsReview: false,
    isWithdrawn: false,
    _isLocal: syncState !== 'synced',
    _isCanonicalLocal: true,
    ...changes,
  };
}
