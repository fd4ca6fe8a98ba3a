/*
 * Turns the fix behind a committed decision into a location sample in the phone's offline
 * database, from where the sample sync uploads it. The position and the motion metrics come from
 * the item's geometry, the time and the retention from the core's row. Nothing is written unless
 * the decision is committed, the position is valid, a time is known, and both retention and
 * capture eligibility allow it.
 */
import { canReadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import { getAttendanceCaptureEligibility } from '@/services/attendanceCore/sensingPrivacy';
import { offlineSyncPartner } from '@/services/offlineSync/partners';
import type { CompleteSession } from '@/store/signedIn';
import type { PlainRecord } from '@/utils/plainData';
import { copyRawRetention } from '@/utils/rawRetention';
import { phoneTime } from '@/utils/time';
import { sanitizeOutboundGpsPoint } from '../samples/outbound';
import { asBoolean, asNumber, asRecord, cleanText, finite, unlessNegative } from '../values';
import type { DecisionEvidenceItem } from './item';
import { firstOf, membersOf, type NativeDecisionEvidenceRow, textOf } from './row';

function extractDecisionEvidenceLocation(geometry: PlainRecord | undefined) {
  // A missing geometry becomes an empty location, which then has to pass the same check of its
  // coordinates.
  const location = asRecord(geometry?.location) ?? {};
  const point = sanitizeOutboundGpsPoint(location);
  if (!point.hasValidGps) return null;
  return {
    ...point,
    accuracy: unlessNegative(location.accuracy),
    provider: cleanText(location.provider),
    isMocked: asBoolean(location.isMock) ?? asBoolean(location.isMocked),
  };
}

/**
 * Without a confidence class there are no metrics at all, even if jump values exist. Unset jump
 * values vanish in the JSON: a class "weak" alone gives
 * {"decisionConfidence":{"class":"weak","factors":[]}}.
 */
function motionMetricsOf(geometry: PlainRecord | undefined): string | null {
  const { class: given, factors, jumpSpeedMps, jumpDistanceMeters } = asRecord(geometry?.fixConfidence) ?? {};
  const decisionConfidence = {
    class: cleanText(given),
    factors: Array.isArray(factors) ? factors.filter(cleanText) : [],
    jumpSpeedMps: finite(jumpSpeedMps),
    jumpDistanceMeters: finite(jumpDistanceMeters),
  };
  return decisionConfidence.class ? JSON.stringify({ decisionConfidence }) : null;
}

/** The fix on which a check-in or check-out was decided joins the worker's GPS points. A second copy merges. */
export async function mirrorNativeDecisionGpsLocationSample(
  row: NativeDecisionEvidenceRow,
  item: DecisionEvidenceItem,
  { companyId, workerId }: CompleteSession,
): Promise<void> {
  const location = extractDecisionEvidenceLocation(item.geometryResult);
  // The time of the commit goes before that of the decision, and the row's creation is the last
  // resort.
  const at = firstOf(membersOf(row, 'committed_at', 'decided_at', 'created_at'), asNumber);
  // A backend entry found for the operation also proves the commit, even when the row has no
  // commit time.
  const isCommitted = item.committedAt !== undefined || item.timeEntryId !== undefined;
  if (!isCommitted || !location || at === undefined || !canReadRawEvidence(row)) return;
  const projectId = item.selectedSiteId ?? textOf(row, 'project_id') ?? null;
  // Eligibility is asked for the site and the moment of the fix, not for now, because the row may
  // be sent much later.
  if (!getAttendanceCaptureEligibility({ companyId, workerId, projectId, at }).allowed) return;

  // The key is made from the evidence id alone, so repeated passes hit the same sample. The
  // location is marked as still to be sent and the activity as done. The retention members are
  // spread first, so the members named here win over them.
  await offlineSyncPartner('offlineDb').insertLocationSample({
    ...copyRawRetention(row),
    sample_key: `attendance_decision_native:${item.evidenceId}`,
    company_id: companyId,
    worker_id: workerId,
    project_id: projectId,
    time_entry_id: item.timeEntryId ?? null,
    operation_id: item.operationId ?? null,
    session_id: textOf(row, 'mobile_session_id') ?? null,
    timestamp: at,
    latitude: location.latitude,
    longitude: location.longitude,
    accuracy: location.accuracy ?? unlessNegative(row.accuracy) ?? null,
    provider: location.provider ?? cleanText(row.provider) ?? 'native_core',
    classification_source: 'native_decision_evidence',
    is_mocked: location.isMocked ? 1 : 0,
    motion_metrics: motionMetricsOf(item.geometryResult),
    origin: 'attendance_decision_native',
    synced: 0,
    synced_location: 0,
    synced_activity: 1,
    pending_sqlite_backfill: 0,
    created_at: at,
    updated_at: phoneTime.now(),
  });
}
