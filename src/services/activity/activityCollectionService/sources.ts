/*
 * Tells the collection whether a context's visit is still open and what position the native core
 * last evaluated. The visit is looked up in the offline V2 store or among the time entries,
 * depending on a feature flag. The position is turned from an age into a capture time.
 */
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { offlineDb } from '@/database/asyncStorageDb';
import { findOfflineV2Store } from '@/database/findLedger';
import { getRawRetentionClock } from '@/database/offlineV2/rawEvidenceRetention';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { getAttendancePrivacyNow } from '@/services/attendanceCore/sensingPrivacy';
import { finiteOrNull } from '@/utils/plainData';
import { captureRawRetention } from '@/utils/rawRetention';
import type { CollectionContext, CollectionFix } from './types';

const OLDEST_FIX_MS = 120_000;

export async function hasOpenVisit({
  companyId,
  workerId,
  projectId,
  timeEntryId,
}: CollectionContext): Promise<boolean> {
  // With V2 on, time entries are not consulted: a missing store or session fails the comparison
  // and gives false.
  if (isOfflineV2Enabled()) {
    const visit = await findOfflineV2Store()?.getOpenCanonicalSessionForWorker(companyId, workerId);
    if (visit?.companyId !== companyId || visit.workerId !== workerId || visit.projectId !== projectId) return false;
    // Without an entry id, matching owners are enough; otherwise the id may be the local or the
    // server one.
    return !timeEntryId || timeEntryId === visit.entryId || timeEntryId === visit.serverEntryId;
  }
  // On this path a context without an entry id has no open visit.
  const entry = timeEntryId ? await offlineDb.getTimeEntryById(timeEntryId) : null;
  if (entry?.company_id !== companyId || entry.worker_id !== workerId || entry.project_id !== projectId) return false;
  return isAttendanceOperationallyActive(entry.check_out, entry.operational_state);
}

/** The last fix that the native core looked at, unless it is old. The collection never asks for a position itself. */
export async function readNativeFix(): Promise<CollectionFix | null> {
  const { latitude, longitude, ageMs, accuracyM, speedMps } =
    (await attendanceCoreModule.getUiProjection())?.lastEvaluatedFix ?? {};
  // Accepts ages from 0 to 120,000 ms; a missing or negative age cannot give a capture time.
  const age = finiteOrNull(ageMs);
  if (typeof latitude !== 'number' || typeof longitude !== 'number') return null;
  if (age === null || age < 0 || age > OLDEST_FIX_MS) return null;
  const clock = getRawRetentionClock();
  // Counts back to the capture: 500,000 ms elapsed and an age of 2,000.7 give 498,000. An age
  // beyond the elapsed time gives null, not a negative value.
  const { elapsedRealtimeMs: elapsed } = clock;
  const envelope = captureRawRetention(
    clock,
    null,
    elapsed !== null && elapsed >= age ? elapsed - Math.trunc(age) : null,
  );
  // Altitude and heading are not filled in, so samples from this fix go without them.
  return {
    ...envelope,
    timestamp: envelope.rawCapturedAtUtc ?? getAttendancePrivacyNow() - age,
    coords: { latitude, longitude, accuracy: finiteOrNull(accuracyM), speed: finiteOrNull(speedMps) },
  };
}
