/*
 * Brings activity segments from two sources, the application's own store and the native queue,
 * into one upload shape, and decides whether a segment may leave the phone. Both converters take
 * project and time entry from the resolved outbound identity, not straight from the segment. The
 * check in `maySendSegment` is synchronous, so `ensureSegmentHistory` has to be awaited for the
 * same spans first.
 */
import { canUploadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import {
  ensureAttendanceCaptureHistory,
  getAttendanceCaptureRangeEligibility,
} from '@/services/attendanceCore/sensingPrivacy';
import { resolveOutboundTelemetryIdentity } from '@/services/foundation/outboundIdentity';
import type { CompleteSession } from '@/store/signedIn';
import type { RawRetentionEnvelope } from '@/utils/rawRetention';
import { asText, cleanText, pick } from '../values';
import { sanitizeOutboundRecognitionMetadata } from './recognition';
import type { NativeActivityPendingRow, StoredActivitySegment } from './types';

export interface ActivitySegmentUpload {
  mobileRecordId: string;
  [member: string]: unknown;
}

interface Span {
  projectId?: unknown;
  startTime?: unknown;
  endTime?: unknown;
}

const FIGURES = [
  'activityType',
  'startTime',
  'endTime',
  'avgConfidence',
  'totalSteps',
  'totalDistance',
  'avgAccelMagnitude',
  'avgRotationRate',
  'avgPressure',
  'floorsClimbed',
  'startLocation',
  'endLocation',
  'gpsPath',
  'sampleCount',
];

/**
 * Null becomes undefined, while 0 passes unchanged, so a segment without steps keeps its zero.
 */
const figuresOf = (segment: object) => pick(segment, FIGURES, (value) => value ?? undefined);

export function toSegmentUpload(segment: StoredActivitySegment): ActivitySegmentUpload {
  const identity = resolveOutboundTelemetryIdentity({ projectId: segment.projectId, timeEntryId: segment.timeEntryId });
  return {
    ...figuresOf(segment),
    mobileRecordId: segment.id,
    ...pick(identity, ['projectId', 'timeEntryId'], cleanText),
    localTimeEntryId: cleanText(segment.localTimeEntryId) ?? cleanText(identity.localTimeEntryId),
    ...pick(segment, ['operationId', 'mobileSessionId', 'mobileSegmentId'], cleanText),
  };
}

/**
 * The record id falls back from the payload to the row's segment id and then to the outbox id; the
 * receipt is matched against it. Without recognition metadata the payload itself is sanitized,
 * with `sampleCount` filling in for a missing `snapshotCount`.
 */
export function toNativeSegmentUpload({
  payload,
  segmentId,
  outboxId,
}: NativeActivityPendingRow): ActivitySegmentUpload {
  const { projectId, timeEntryId } = payload;
  // The snake_case spelling is read only if the other is null or undefined.
  const siteId = payload.siteId ?? payload.site_id;
  const identity = resolveOutboundTelemetryIdentity({ projectId, siteId, timeEntryId, payload });
  return {
    ...figuresOf(payload),
    mobileRecordId: asText(payload.segmentId) || segmentId || outboxId,
    ...pick(identity, ['projectId', 'timeEntryId'], cleanText),
    localTimeEntryId:
      cleanText(payload.localTimeEntryId ?? payload.local_time_entry_id) ?? cleanText(identity.localTimeEntryId),
    operationId: cleanText(payload.operationId ?? payload.operation_id),
    mobileSessionId: cleanText(payload.mobileSessionId ?? payload.mobile_session_id),
    mobileSegmentId: cleanText(payload.mobileSegmentId ?? payload.mobile_segment_id),
    recognitionMetadata: sanitizeOutboundRecognitionMetadata(
      payload.recognitionMetadata ?? { ...payload, snapshotCount: payload.snapshotCount ?? payload.sampleCount },
    ),
  };
}

function rangeOf({ companyId, workerId }: CompleteSession, { projectId, startTime, endTime }: Span) {
  // `Number` turns a missing time into NaN, but null into 0.
  return { companyId, workerId, projectId: cleanText(projectId), from: Number(startTime), to: Number(endTime) };
}

/**
 * Asks for the history at the first and last instant of a span. The end is exclusive, so 1000 to
 * 2000 asks for 1000 and 1999.
 */
export function ensureSegmentHistory(owner: CompleteSession, spans: readonly Span[]): Promise<void> {
  const ranges = spans.map((span) => rangeOf(owner, span));
  return ensureAttendanceCaptureHistory(
    ranges.flatMap(({ from, to, ...scope }) => [from, to - 1].map((at) => ({ ...scope, at }))),
  );
}

export function maySendSegment(owner: CompleteSession, retention: Partial<RawRetentionEnvelope>, span: Span): boolean {
  // Marks the end as exclusive, in line with the `to - 1` used when the history is fetched.
  const range = { ...rangeOf(owner, span), exclusiveEnd: true };
  return canUploadRawEvidence(retention) && getAttendanceCaptureRangeEligibility(range).allowed;
}
