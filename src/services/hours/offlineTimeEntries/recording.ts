/*
 * Records a worker's arrival and departure by one of two roads, chosen anew at each call. Where
 * the native attendance core has authority, the visit is submitted to it and its answer decides;
 * elsewhere the entry goes into the phone's own offline store. Both roads log first, with the
 * place redacted, so a refused attempt leaves a line in the log too.
 */
import {
  isMobileNativeAttendanceAuthorityActive,
  submitNativeAuthorityCheckIn,
  submitNativeAuthorityCheckOut,
} from '@/services/attendanceCore/authoritySubmit';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { phoneTime } from '@/utils/time';

/** For the log, which others may read. */
export function redactLocationForLog(location: unknown): string {
  // The log still tells whether a place was given: undefined, null and the empty string read
  // '(none)', and whatever else comes reads the same marker.
  return location === undefined || location === null || location === '' ? '(none)' : '[coords-redacted]';
}

/** Answers the id of what was saved. Rejects with the native core's reason, or with why the phone could not save it. */
export async function recordCheckIn(
  workerId: string,
  projectId: string,
  location?: string | null,
  notes?: string | null,
): Promise<string> {
  const place = redactLocationForLog(location);
  console.log('[useOfflineTimeEntries] Check-in offline-first:', { workerId, projectId, location: place });
  if (!isMobileNativeAttendanceAuthorityActive()) {
    return offlineSyncService.createLocalTimeEntry(workerId, projectId, location, notes);
  }
  const { companyId, sessionGeneration } = resolveCriticalTelemetryContext();
  const answer = await submitNativeAuthorityCheckIn({
    workerId,
    companyId,
    sessionGeneration,
    projectId,
    location: location ?? null,
    reasonCode: 'use_offline_time_entries_checkin',
    reasonMessage: 'Legacy offline hook check-in delegated to native attendance authority',
  });
  // Anything but a literal true is a refusal, so an answer without the field throws as well. The
  // core's reason becomes the message, and the fixed code stands in when it gives none.
  if (answer.accepted !== true) throw new Error(answer.reason || 'native_authority_checkin_rejected');
  // The outbox id goes before the operation id. With neither a string, the caller still gets an
  // id, made from the phone's time.
  return [answer.outboxId, answer.operationId].find((id) => typeof id === 'string') ?? `native-${phoneTime.now()}`;
}

/** Where the native core decides attendance, it ends the worker's own open visit, whichever entry is named. */
export async function recordCheckOut(entryId: string, location?: string | null, notes?: string | null): Promise<void> {
  const place = redactLocationForLog(location);
  console.log('[useOfflineTimeEntries] Check-out offline-first:', { entryId, location: place });
  if (!isMobileNativeAttendanceAuthorityActive()) {
    // The departure is the moment of this call, not one that the caller hands in.
    await offlineSyncService.updateLocalTimeEntry(entryId, phoneTime.now(), location, notes);
    return;
  }
  const answer = await submitNativeAuthorityCheckOut({
    ...resolveCriticalTelemetryContext(),
    location: location ?? null,
    reasonCode: 'use_offline_time_entries_checkout',
    reasonMessage: 'Legacy offline hook check-out delegated to native attendance authority',
  });
  if (answer.accepted !== true) throw new Error(answer.reason || 'native_authority_checkout_rejected');
}
