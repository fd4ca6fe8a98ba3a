import { v } from 'convex/values';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { refusal } from '../define';
import type { Document, Reader, Writer } from '../store';
import { capturePolicyFor } from './privacyPolicy';
import { requireSession } from './sessions';

type Worker = Document<'workers'>;

export type EvidenceKind =
  | 'locationSample'
  | 'decision'
  | 'activitySample'
  | 'activitySegment'
  | 'calibrationSample'
  | 'criticalEvent'
  | 'diagnostic'
  | 'runtimeHealth'
  | 'incident';

declare module '../schema' {
  interface Tables {
    /** What phones sent beside attendance, as it came. */
    evidenceRecords: { kind: EvidenceKind; companyId: string; workerId: string; body: Record<string, unknown> };
    /** What the office has set for one worker, under his id. */
    evidenceSettings: { isPrivacyHeld?: boolean; delaysVerification?: boolean };
  }
}

export const optionalText = v.optional(v.string());
export const optionalNumber = v.optional(v.number());
export const optionalFlag = v.optional(v.boolean());
export const optionalRecord = v.optional(v.record(v.string(), v.any()));

/** What ties a sample or a segment to a visit. */
export const visitLinks = {
  projectId: optionalText,
  timeEntryId: optionalText,
  localTimeEntryId: optionalText,
  operationId: optionalText,
  mobileSessionId: optionalText,
  mobileSegmentId: optionalText,
};

/** What a sample says as a position and as an activity alike. */
export const sampleFields = {
  ...visitLinks,
  timestamp: v.number(),
  latitude: optionalNumber,
  longitude: optionalNumber,
  hasGps: optionalFlag,
  accuracy: optionalNumber,
  altitude: optionalNumber,
  provider: v.string(),
  classificationSource: v.string(),
  sensorFreshMs: optionalNumber,
  motionMetrics: optionalRecord,
  activityType: optionalText,
  activityConfidence: optionalNumber,
  cumulativeSteps: optionalNumber,
  floorsClimbed: optionalNumber,
};

export function requireAtMost(most: number, items: readonly unknown[], what: string): void {
  if (items.length <= most) return;
  throw refusal('batch_too_large', `Maximum ${most} ${what} per batch`, { recoverable: false });
}

/** Refuses what was sensed outside the worker's authorised hours, and everything while the office holds it back. */
export function requireAuthorised(db: Reader, worker: Worker, moments: readonly number[]): void {
  const days = new Set(moments.map((moment) => toRomaniaDateKey(moment)));
  const hours = [...days].flatMap((day) => (day ? capturePolicyFor(db, worker, day).intervals : []));
  const isInHours = (at: number) => hours.some(({ startTsUtc, endTsUtc }) => startTsUtc <= at && at < endTsUtc);
  if (moments.every(isInHours) && !db.get('evidenceSettings', worker._id)?.isPrivacyHeld) return;
  throw refusal('sensor_privacy_hold', 'Sensor data of this time may not be taken', { recoverable: true });
}

/** The worker of the session, who may hand in these samples. */
export function requireSampler(
  context: { db: Reader; now: number },
  sessionToken: string,
  samples: readonly { timestamp: number }[],
) {
  const { worker } = requireSession(context, sessionToken);
  requireAtMost(100, samples, 'samples');
  const moments = samples.map(({ timestamp }) => timestamp);
  requireAuthorised(context.db, worker, moments);
  return worker;
}

/** Keeps a record once under the phone's key for it. `replaces` is for records that the phone keeps up to date. */
export function keepEvidence(
  db: Writer,
  { _id: workerId, companyId }: Worker,
  record: { kind: EvidenceKind; key: string; body: Record<string, unknown>; replaces?: true },
): { id: string; isNew: boolean } {
  const { kind, key, body, replaces } = record;
  const id = `${kind}:${workerId}:${key}`;
  const isNew = !db.get('evidenceRecords', id);
  if (isNew) db.insert('evidenceRecords', { kind, companyId, workerId, body }, id);
  else if (replaces) db.patch('evidenceRecords', id, { body });
  return { id, isNew };
}
