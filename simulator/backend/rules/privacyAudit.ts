/*
 * Counts what is held of one worker and how much of it lies within his work sites. Positions come
 * from the location samples among the evidence and from the points in verified archive objects,
 * and take one shape before each is measured against the sites of his projects. The report is made
 * of those counts and of his time entries, and nothing is written.
 */
import { haversineDistance } from '@/utils/geoUtils';
import type { Storage } from '../storage';
import type { Document, Reader } from '../store';
import { projectsOf } from './access';
import { openArchiveObject } from './archiveObject';

const RETENTION_DAYS = 90;

interface Position {
  at: number;
  latitude: number;
  longitude: number;
}

/**
 * Gives one position or none, so that flatMap drops a record whose time, latitude or longitude is
 * not a number.
 */
function positionIn(record: Record<string, unknown>, at: unknown): Position[] {
  const { latitude, longitude } = record;
  const isKnown = [at, latitude, longitude].every((value) => typeof value === 'number');
  return isKnown ? [{ at, latitude, longitude } as Position] : [];
}

/** What is held of one worker, counted from what his phones have sent and held against his sites. */
export function auditPrivacyOf(db: Reader, storage: Storage, worker: Document<'workers'>, now: number) {
  const workerId = worker._id;
  const entries = db.all('timeEntries', (entry) => entry.workerId === workerId);
  const samples = db.all('evidenceRecords', (record) => record.workerId === workerId);
  const ofKind = (wanted: string) => samples.filter(({ kind }) => kind === wanted);
  const archived = db
    .all('archiveChunks', (chunk) => chunk.workerId === workerId && chunk.status === 'verified')
    .flatMap(({ _id }) => openArchiveObject(storage.read(_id)!.bytes).points);
  const positions = [
    ...ofKind('locationSample').flatMap(({ body }) => positionIn(body, body.timestamp)),
    ...archived.flatMap((point) => positionIn(point, point.recordedAt)),
  ];

  const sites = projectsOf(db, worker);
  // One site within reach is enough, so a position where two sites overlap counts once. Of 10
  // positions with 8 inside, 2 are outside and privacyCompliant is false; without positions 0
  // equals 0, and it is true.
  const isAtWork = ({ latitude, longitude }: Position) =>
    sites.some(({ location: { lat, lng, radius } }) => haversineDistance(latitude, longitude, lat, lng) <= radius);
  const inside = positions.filter(isAtWork).length;
  // Check-ins count here too, so oldestData can be set while totalDataPoints is 0.
  const moments = [...positions.map(({ at }) => at), ...entries.map(({ checkIn }) => checkIn)];
  return {
    workerId,
    generatedAt: now,
    summary: {
      totalDataPoints: positions.length,
      dataPointsInsideBoundary: inside,
      dataPointsOutsideBoundary: positions.length - inside,
      oldestData: moments.length > 0 ? moments.reduce((one, other) => Math.min(one, other)) : null,
      newestData: moments.length > 0 ? moments.reduce((one, other) => Math.max(one, other)) : null,
      privacyCompliant: inside === positions.length,
    },
    dataInventory: {
      workSessions: entries.length,
      locationHistory: positions.length,
      activitySamples: ofKind('activitySample').length,
    },
    workSites: sites.map(({ _id, name, location }) => ({ id: _id, name, radius: location.radius })),
    privacySettings: {
      geofenceRadius: sites[0]?.location.radius ?? 0,
      trackingEnabled: worker.attendanceMode !== 'manual',
      dataRetentionDays: RETENTION_DAYS,
    },
  };
}
