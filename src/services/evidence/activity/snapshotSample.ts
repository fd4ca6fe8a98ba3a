/*
 * Turns a native activity snapshot into a location sample record for the phone's database. The
 * position comes from the proven raw fix or from the payload, depending on the row's retention
 * version, and the evidence summary supplies steps, floors and pressure. The record's sync marks
 * depend on whether a full position was found.
 */
import type { NewLocationSample } from '@/database/asyncStorageDb';
import { type RawLocationCapture, readOriginalRawLocation } from '@/database/offlineV2/rawEvidenceRetention';
import type { CompleteSession } from '@/store/signedIn';
import { finiteOrNull } from '@/utils/plainData';
import { copyRawRetention } from '@/utils/rawRetention';
import { asNumber, asRecord, asText, cleanText, finite } from '../values';
import { gatherRecognitionSnapshot } from './recognition';
import type { NativeActivityPendingRow } from './types';

/**
 * Both limits are inclusive: 80 is high, 79 and 55 are medium, 54 is low.
 */
const HIGH_CONFIDENCE = 80;
const MEDIUM_CONFIDENCE = 55;

/** The snapshot's GPS fix, when it can prove the time at which it was taken. */
export function rawCaptureOf(row: NativeActivityPendingRow): RawLocationCapture | null {
  const { location, generatedAt, windowEnd } = row.payload;
  return readOriginalRawLocation(row, location, asNumber(generatedAt ?? windowEnd));
}

export function toSnapshotSample(row: NativeActivityPendingRow, owner: CompleteSession): NewLocationSample {
  const { payload } = row;
  const capture = rawCaptureOf(row);
  // A version 1 row takes its position from the proven capture alone. If there is none, the
  // coordinates stay null, even when the payload carries a location.
  const position = asRecord(row.rawRetentionVersion === 1 ? capture : payload.location) ?? {};
  const summary = asRecord(payload.evidenceSummary) ?? {};
  const [latitude, longitude] = [position.lat, position.lng].map(finiteOrNull);
  // Half a pair counts as no position. The 1 then marks `synced` and `synced_location` as settled,
  // while `synced_activity` starts at 0 either way.
  const hasNoPosition = latitude === null || longitude === null ? 1 : 0;
  const confidence = finite(payload.confidence) ?? 0;
  // Empty text and 0 become null too; a numeric id such as 42 is stored as text.
  const link = (value: unknown) => (value ? String(value) : null);
  // The timestamp falls back from `generatedAt` to `windowEnd` to the row's creation. The `speed`
  // column prefers the fix and `motion_metrics` prefers the summary: 1.2 from the fix and 1.4 from
  // the summary are stored as 1.2 and 1.4 respectively.
  return {
    ...copyRawRetention(row),
    rawLocationCapturedAtUtc: capture?.timestamp ?? null,
    company_id: owner.companyId,
    worker_id: owner.workerId,
    project_id: link(payload.projectId),
    time_entry_id: link(payload.timeEntryId),
    session_id: link(payload.sessionId),
    operation_id: link(payload.operationId),
    timestamp: asNumber(payload.generatedAt) ?? asNumber(payload.windowEnd) ?? row.createdAt,
    latitude,
    longitude,
    accuracy: finiteOrNull(position.accuracy),
    altitude: finiteOrNull(position.altitude),
    heading: finiteOrNull(position.heading),
    speed: finite(position.speed) ?? finiteOrNull(summary.speedMps),
    activity_type: asText(payload.fineActivity) || asText(payload.coarseActivity) || 'unknown',
    activity_confidence: confidence,
    activity_intensity: confidence >= HIGH_CONFIDENCE ? 'high' : confidence >= MEDIUM_CONFIDENCE ? 'medium' : 'low',
    steps_since_last: finiteOrNull(summary.stepsSinceLast),
    cumulative_steps: finiteOrNull(summary.cumulativeSteps),
    floors_climbed: finiteOrNull(summary.floorsClimbed),
    pressure_hpa: finiteOrNull(summary.pressureHpa),
    provider: cleanText(position.provider) ?? 'native_core',
    classification_source: asText(payload.classificationSource) ?? 'activity_recognition_core',
    sensor_fresh_ms: 0,
    is_mocked: 0,
    motion_metrics: JSON.stringify({
      speedMps: summary.speedMps ?? position.speed ?? null,
      distanceMeters: summary.distanceMeters ?? null,
      stepsSinceLast: summary.stepsSinceLast ?? null,
      reason: 'activity_recognition_core_snapshot',
      recognitionSnapshot: payload.recognitionSnapshot ?? gatherRecognitionSnapshot(payload),
      rawLocationCapture: capture ?? undefined,
    }),
    origin: 'activity_recognition_native',
    synced: hasNoPosition,
    synced_location: hasNoPosition,
    synced_activity: 0,
    created_at: row.createdAt,
    updated_at: row.updatedAt,
  };
}
