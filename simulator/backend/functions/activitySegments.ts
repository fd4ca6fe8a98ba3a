/*
 * Stores stretches of recognised activity that a phone uploads in batches, and answers item by
 * item. The session, the batch size and the times are checked for the whole batch before anything
 * is kept. After that, a segment that names a wrong project is rejected alone, and the others go
 * through `keepEvidence`, which tells new ones from ones already held.
 */
import { v } from 'convex/values';
import { mutation } from '../define';
import {
  keepEvidence,
  optionalNumber,
  optionalRecord,
  requireAtMost,
  requireAuthorised,
  visitLinks,
} from '../rules/evidence';
import { requireSession } from '../rules/sessions';

const place = { lat: v.number(), lng: v.number() };

const segment = v.object({
  ...visitLinks,
  mobileRecordId: v.string(),
  activityType: v.string(),
  startTime: v.number(),
  endTime: v.number(),
  avgConfidence: v.number(),
  totalSteps: optionalNumber,
  totalDistance: optionalNumber,
  avgAccelMagnitude: optionalNumber,
  avgRotationRate: optionalNumber,
  avgPressure: optionalNumber,
  floorsClimbed: optionalNumber,
  startLocation: v.optional(v.object(place)),
  endLocation: v.optional(v.object(place)),
  gpsPath: v.optional(v.array(v.object({ ...place, ts: v.number() }))),
  sampleCount: optionalNumber,
  recognitionMetadata: optionalRecord,
});

export const bulkInsertWithSession = mutation({
  args: { sessionToken: v.string(), receiptMode: v.literal('per_item_v1'), segments: v.array(segment) },
  run: (context, { sessionToken, segments }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    requireAtMost(100, segments, 'segments');
    // The end is treated as exclusive, so the last moment tested is one millisecond earlier: 1000
    // to 2000 tests 1000 and 1999. The maximum keeps an empty segment, 1000 to 1000, from testing
    // 999, before its start.
    const moments = segments.flatMap(({ startTime, endTime }) => [startTime, Math.max(startTime, endTime - 1)]);
    requireAuthorised(db, worker, moments);
    const items = segments.map((body, index) => {
      const { mobileRecordId, projectId } = body;
      // An unknown project and another firm's project give the same error. The segment is
      // reported, not thrown, because a throw would undo the rest of the batch.
      if (projectId && db.get('projects', projectId)?.companyId !== worker.companyId) {
        return { index, mobileRecordId, status: 'rejected_permanent', errorCode: 'project_not_found' };
      }
      const { id, isNew } = keepEvidence(db, worker, { kind: 'activitySegment', key: mobileRecordId, body });
      // A duplicate also carries the server's id, so a phone that lost the first answer can still
      // link its record.
      return { index, mobileRecordId, status: isNew ? 'accepted' : 'duplicate', serverSegmentId: id };
    });
    return { contractVersion: 1, items };
  },
});
