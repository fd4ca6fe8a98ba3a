import type { LocationActivitySampleRow } from '@/database/offlineV2';
import { canUploadRawEvidence, readStoredRawLocation } from '@/database/offlineV2/rawEvidenceRetention';
import { getAttendanceCaptureEligibility } from '@/services/attendanceCore/sensingPrivacy';
import { copyRawRetention, type RawRetentionEnvelope } from '@/utils/rawRetention';
import { finite, parseRecord, unlessNegative } from '../values';
import { type GpsArchiveSample, isOnEarth, normalizeGpsArchiveBarometer } from './protocol';

/** A stored sample as the archive sees it: with the time and the values of its GPS fix. */
export interface ArchivePoint extends LocationActivitySampleRow {
  latitude: number;
  longitude: number;
  /** Of the activity sample that the fix was taken from, whose retention may end first. */
  sourceRetention?: Partial<RawRetentionEnvelope>;
}

/** Null for a sample that may not be archived, or that no chunk would take. */
export function asGpsArchiveSample(row: LocationActivitySampleRow | null | undefined): ArchivePoint | null {
  if (!row || !canUploadRawEvidence(row) || !isOnEarth(row.latitude, row.longitude)) return null;
  const point = row as ArchivePoint;
  if (row.rawRetentionVersion == null) return point;
  if (row.origin !== 'activity_recognition_native') return row.timestamp === row.rawCapturedAtUtc ? point : null;
  const fix = readStoredRawLocation(row);
  if (!fix) return null;
  return {
    ...point,
    ...copyRawRetention(fix),
    sourceRetention: copyRawRetention(row),
    timestamp: fix.timestamp,
    accuracy: fix.accuracy ?? null,
    altitude: fix.altitude ?? null,
    speed: fix.speed ?? null,
    heading: fix.heading ?? null,
    provider: fix.provider ?? null,
    motionMetrics: null,
  };
}

/** To be asked after every wait: retention may end at any moment. */
export function canArchiveSample(point: ArchivePoint): boolean {
  return canUploadRawEvidence(point) && (!point.sourceRetention || canUploadRawEvidence(point.sourceRetention));
}

export function captureOf({ companyId, workerId, projectId, timestamp }: ArchivePoint) {
  return { companyId, workerId, projectId, at: timestamp };
}

/** The authorised hours in which the point was taken, or null when there were none. */
export function captureIntervalOf(point: ArchivePoint) {
  const { allowed, interval } = getAttendanceCaptureEligibility(captureOf(point));
  return allowed ? interval : null;
}

export function sampleHeightEvidence({ altitude, motionMetrics }: ArchivePoint) {
  return { altitude: finite(altitude), barometer: normalizeGpsArchiveBarometer(parseRecord(motionMetrics)?.barometer) };
}

/** A value that the format refuses is left out: the point is reserved, and would stop every later one. */
export function toChunkSample(point: ArchivePoint): GpsArchiveSample {
  if (point.archiveOrdinal === null) throw new Error('gps_archive_reserved_sample_invalid');
  return {
    archiveOrdinal: point.archiveOrdinal,
    localId: point.sampleId,
    timestamp: point.timestamp,
    latitude: point.latitude,
    longitude: point.longitude,
    ...sampleHeightEvidence(point),
    accuracy: unlessNegative(point.accuracy),
    speedMps: unlessNegative(point.speed),
    provider: point.provider ?? undefined,
    isMocked: point.isMocked === 1 || undefined,
    projectId: point.projectId ?? undefined,
  };
}
