/*
 * Finds the worker's position for a check-in, a check-out or another request, and falls back on a
 * recent stored one when the phone gives none. A new fix is stored with the worker, project,
 * session and entry it was taken for, and a stored one is used only if it agrees with those the
 * request names. Whether sensing is allowed is asked again after each wait, because hours or duty
 * may end meanwhile.
 */
import { keyValue } from '#platform/keyValue';
import { location as locationPort } from '#platform/location';
import { permissions } from '#platform/permissions';
import { type LocationSample, offlineDb } from '@/database/asyncStorageDb';
import {
  getAttendanceCaptureEligibility,
  getAttendancePrivacyNow,
  getAttendanceSensingEligibility,
} from '@/services/attendanceCore/sensingPrivacy';
import { finiteOrNull, isRecord, type PlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import type { TimeTrackingService } from './index';
import type { GeoPoint } from './types';

const LAST_LOCATION_KEY = '@time_tracking_last_location';
const MAX_FALLBACK_AGE_MS = 300_000;

/** What the position is for. A stored position counts only when it was taken for the same. */
export interface LocationRequest {
  workerId?: string | null;
  projectId?: string | null;
  sessionId?: string | null;
  entryId?: string | null;
}

/**
 * The values are unknown because they may come from parsed text. They are checked in
 * normalizeLocationCandidate before use.
 */
interface StoredPosition extends LocationRequest {
  latitude: unknown;
  longitude: unknown;
  capturedAt: unknown;
}

export function isValidLocationCoordinate(latitude: unknown, longitude: unknown): boolean {
  const [lat, lng] = [finiteOrNull(latitude), finiteOrNull(longitude)];
  return lat !== null && lng !== null && Math.abs(lat) <= 90 && Math.abs(lng) <= 180;
}

export function toLocationText(point: GeoPoint | null | undefined): string | null {
  return point ? `${point.latitude},${point.longitude}` : null;
}

function maySense({ workerId, projectId }: LocationRequest): boolean {
  return getAttendanceSensingEligibility({ workerId, projectId }).allowed;
}

/** Where the worker is, as far as his hours and consent allow to look. Never rejects. */
export async function getCurrentLocation(
  service: TimeTrackingService,
  request: LocationRequest = {},
): Promise<GeoPoint | null> {
  // Outside the allowed hours not even the permission is asked for, and no stored position is
  // offered.
  if (!maySense(request)) return null;
  try {
    const permission = await permissions.get('locationForeground');
    if (!maySense(request)) return null;
    if (permission.status !== 'granted') return await getLocationFallback(service, request);

    const fix = await locationPort.current({ accuracy: 'balanced' });
    const { latitude, longitude } = fix;
    // The fix may have taken a while. If the duty ended during it, the position is dropped before
    // it reaches storage.
    if (!maySense(request) || !isValidLocationCoordinate(latitude, longitude)) return null;
    const capturedAt = finiteOrNull(fix.timestamp) ?? phoneTime.now();
    const { workerId, projectId } = request;
    // Asked for the moment of the fix, which can lie earlier than now: a cached fix from before
    // the allowed hours must not be stored.
    if (!getAttendanceCaptureEligibility({ workerId, projectId, at: capturedAt }).allowed) return null;

    const stored: StoredPosition = { latitude, longitude, capturedAt, ...subjectOf(service, request) };
    await keyValue.setItem(LAST_LOCATION_KEY, JSON.stringify(stored));
    return maySense(request) ? { latitude, longitude } : null;
  } catch {
    // A failed write ends here too, so the answer then depends on what was stored earlier.
    return await getLocationFallback(service, request);
  }
}

/**
 * What the request names goes before the held session, and null stands for what neither knows.
 */
function subjectOf({ activeSession }: TimeTrackingService, request: LocationRequest): Required<LocationRequest> {
  return {
    workerId: request.workerId ?? activeSession?.workerId ?? null,
    projectId: request.projectId ?? activeSession?.projectId ?? null,
    sessionId: request.sessionId ?? activeSession?.offlineV2SessionId ?? null,
    entryId: request.entryId ?? activeSession?.offlineV2EntryId ?? activeSession?.localEntryId ?? null,
  };
}

/**
 * A position that the phone itself noted at most five minutes ago. After the worker has ended his duty nothing may be
 * sensed any more, but what was noted before may still be used. Never rejects.
 */
export async function getLocationFallback(
  service: TimeTrackingService,
  request: LocationRequest = {},
  skipSensingCheck = false,
): Promise<GeoPoint | null> {
  if (!skipSensingCheck && !maySense(request)) return null;
  const { workerId, entryId } = subjectOf(service, request);
  // These are functions so that a later source is read only when the earlier ones gave nothing
  // usable.
  const sources = [
    async () => [workerId ? await offlineDb.getLatestSampleForWorker(workerId) : null].map(fromSample),
    async () => {
      const samples = entryId ? await offlineDb.getLocationSamplesForTimeEntry(entryId) : [];
      // Newest first, because the first candidate that passes is taken.
      return samples.sort((one, other) => other.timestamp - one.timestamp).map(fromSample);
    },
    async () => [JSON.parse((await keyValue.getItem(LAST_LOCATION_KEY)) ?? 'null')],
  ];
  for (const read of sources) {
    // A source that fails, or stored text that cannot be parsed, counts as empty and the next one
    // is tried.
    const candidates: unknown[] = await read().catch(() => []);
    for (const candidate of candidates) {
      const position = isRecord(candidate) && normalizeLocationCandidate(candidate, request, skipSensingCheck);
      if (position) return position;
    }
  }
  return null;
}

function fromSample(sample: LocationSample | null): StoredPosition | null {
  return (
    sample && {
      latitude: sample.latitude,
      longitude: sample.longitude,
      capturedAt: sample.timestamp,
      workerId: sample.worker_id,
      projectId: sample.project_id,
      sessionId: sample.session_id,
      entryId: sample.time_entry_id,
    }
  );
}

const SUBJECT = ['workerId', 'projectId', 'sessionId', 'entryId'] as const;

export function normalizeLocationCandidate(
  candidate: PlainRecord,
  request: LocationRequest,
  skipSensingCheck = false,
): GeoPoint | null {
  // Number(null) and Number('') are both 0, which would pass as a coordinate on the equator. NaN
  // fails the checks below instead.
  const [latitude, longitude, capturedAt] = [candidate.latitude, candidate.longitude, candidate.capturedAt].map(
    (value) => (value === null || value === '' ? Number.NaN : Number(value)),
  ) as [number, number, number];
  const age = getAttendancePrivacyNow() - capturedAt;
  // Written as a negation so that an age of NaN is refused as well: each comparison with NaN is
  // false.
  if (!isValidLocationCoordinate(latitude, longitude) || !(age >= 0 && age <= MAX_FALLBACK_AGE_MS)) return null;
  // Only what the request names is compared. A request without an entry takes a position of any
  // entry, but one that names an entry refuses a position stored without one.
  if (SUBJECT.some((id) => request[id] && request[id] !== candidate[id])) return null;
  if (!skipSensingCheck && !maySense(request)) return null;
  const { workerId, projectId } = candidate as LocationRequest;
  // The candidate's own worker and project count here, at the time it was captured, even when the
  // check of the present moment is skipped.
  return getAttendanceCaptureEligibility({ workerId, projectId, at: capturedAt }).allowed
    ? { latitude, longitude }
    : null;
}
