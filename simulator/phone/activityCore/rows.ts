/*
 * Shapes the recognition data into rows for the outbox, without storing anything itself. A
 * snapshot row joins one observation with the latest location and the progress since the last
 * snapshot. The same three also extend a stretch, which segmentRow later sums up as one activity
 * with its times, average confidence, totals and path. Each row carries the owner, and its raw
 * retention fields are copied from the data it is made of.
 */
import { randomUUID } from 'node:crypto';
import type {
  ActivityLocationContext,
  RecognitionSession,
  ShadowActivityObservation,
} from '@/platform/activityRecognitionCore/activityRecognitionCore.types';
import { copyRawRetention } from '@/utils/rawRetention';

/** The snapshots of one activity, added up. */
export interface Stretch {
  segmentId: string;
  /**
   * Gives the whole segment its activity, its start and its retention.
   */
  first: ShadowActivityObservation;
  /**
   * The end of the latest snapshot's window; the silence before the next observation is measured
   * from here.
   */
  endTime: number;
  snapshotCount: number;
  confidenceSum: number;
  steps: number;
  distance: number;
  /**
   * The places in order, without immediate repeats, so it may be shorter than the number of
   * snapshots, or empty.
   */
  path: { lat: number; lng: number; ts: number }[];
}

/** What the locations since the last snapshot have reported. */
export interface Progress {
  steps: number;
  distance: number;
}

const ownerOf = ({ companyId, workerId }: RecognitionSession) => ({ companyId, workerId });
const visitOf = (session: RecognitionSession) => {
  const { sessionId, projectId, timeEntryId } = session;
  return { ...ownerOf(session), sessionId, projectId, timeEntryId };
};

function locationOf(context: ActivityLocationContext | null) {
  // Compares with null and not for truth, because 0 is a valid latitude and longitude.
  if (!context || context.latitude === null || context.longitude === null) return null;
  const { latitude: lat, longitude: lng, timestamp, accuracy, altitude, speed, heading, provider } = context;
  return { ...copyRawRetention(context), timestamp, lat, lng, accuracy, altitude, speed, heading, provider };
}

export function snapshotRow(
  session: RecognitionSession,
  observation: ShadowActivityObservation,
  context: ActivityLocationContext | null,
  { steps, distance }: Progress,
) {
  // Replaces the counts of the latest location by the sums since the last snapshot. Without a
  // context this is null, and spreading it below adds nothing. Where the observation has evidence
  // of the same name, that wins.
  const moved = context && { ...context.evidenceSummary, stepsSinceLast: steps, distanceMeters: distance };
  const location = locationOf(context);
  // A row is as old as the oldest thing in it.
  const oldest = location && location.timestamp < observation.windowStart ? location : observation;
  // Retention follows the location only if it was taken before the window began: for a window from
  // 100,000, a location at 95,000 decides, and one at 101,000 leaves it to the observation.
  return {
    ...copyRawRetention(oldest),
    ...ownerOf(session),
    createdAt: Math.floor(observation.generatedAt),
    payload: {
      ...observation,
      ...visitOf(session),
      location,
      evidenceSummary: { ...moved, ...observation.evidenceSummary },
    },
  };
}

/**
 * Returns a new stretch and leaves the given one unchanged. Null starts one with a new id, a count
 * of 1 and this observation as its first.
 */
export function extend(
  stretch: Stretch | null,
  observation: ShadowActivityObservation,
  context: ActivityLocationContext | null,
  progress: Progress,
): Stretch {
  const place = locationOf(context);
  const path = stretch?.path ?? [];
  // Compares with the last point only, so standing still adds no points, while a return to an
  // earlier place does. The first known place is always added, and a missing one leaves the path
  // as it is.
  const hasMoved = place && (place.lat !== path.at(-1)?.lat || place.lng !== path.at(-1)?.lng);
  return {
    segmentId: stretch?.segmentId ?? `native_${randomUUID()}`,
    first: stretch?.first ?? observation,
    endTime: observation.windowEnd,
    snapshotCount: (stretch?.snapshotCount ?? 0) + 1,
    confidenceSum: (stretch?.confidenceSum ?? 0) + observation.confidence,
    steps: (stretch?.steps ?? 0) + progress.steps,
    distance: (stretch?.distance ?? 0) + progress.distance,
    path: hasMoved ? [...path, { lat: place.lat, lng: place.lng, ts: observation.windowEnd }] : path,
  };
}

/**
 * Expects a stretch made by extend, whose count is at least 1, so the average never divides by
 * zero. Confidences of 80, 90 and 91 add up to 261 and give 87. The start is the end of the first
 * window, so the duration runs from the first snapshot to the last.
 */
export function segmentRow(session: RecognitionSession, stretch: Stretch) {
  const { segmentId, first, endTime, snapshotCount, path } = stretch;
  // A path of one point gives the same start and end, and an empty one gives null for both.
  const [startLocation, endLocation] = [path[0], path.at(-1)].map((at) => (at ? { lat: at.lat, lng: at.lng } : null));
  return {
    ...copyRawRetention(first),
    ...ownerOf(session),
    segmentId,
    createdAt: Math.floor(endTime),
    payload: {
      ...visitOf(session),
      segmentId,
      activityType: first.fineActivity,
      startTime: first.windowEnd,
      endTime,
      avgConfidence: Math.round(stretch.confidenceSum / snapshotCount),
      totalSteps: stretch.steps,
      totalDistance: stretch.distance,
      startLocation,
      endLocation,
      gpsPath: path,
      sampleCount: snapshotCount,
      snapshotCount,
      recognitionMetadata: { ...first, snapshotCount },
    },
  };
}
