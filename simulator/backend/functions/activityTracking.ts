/*
 * Takes two kinds of batches from phones, activity samples and events about critical operations,
 * and keeps each item as evidence under a key. Events bring their own record id, while a sample's
 * key is computed from its content. Neither answer tells new items from known ones: both report
 * the whole batch as synced, with no errors, and a failed check throws instead.
 */
import { v } from 'convex/values';
import { mutation } from '../define';
import {
  keepEvidence,
  optionalRecord,
  optionalText,
  requireAtMost,
  requireSampler,
  sampleFields,
} from '../rules/evidence';
import { fingerprintOf } from '../rules/fingerprint';
import { requireSession } from '../rules/sessions';

const sample = v.object({
  ...sampleFields,
  workerId: v.string(),
  steps: v.number(),
  distanceMeters: v.number(),
  speedMps: v.number(),
  isStationary: v.boolean(),
  recognitionSnapshot: optionalRecord,
});

/** A sample has no id: it is known again by its time, its project and its activity. Its worker is the session's. */
export const batchSyncActivitySamples = mutation({
  args: { sessionToken: v.string(), samples: v.array(sample) },
  run: (context, { sessionToken, samples }) => {
    const { db } = context;
    // This one call stands in for the separate session and batch checks that the other mutation
    // makes, and gives back the worker to store under.
    const worker = requireSampler(context, sessionToken, samples);
    for (const { workerId: _, ...body } of samples) {
      // Steps, distance and speed are not in the key. Two samples with the same time, project and
      // activity count as one, even if one says 10 steps and the other 12.
      const key = fingerprintOf([body.timestamp, body.projectId, body.activityType]);
      keepEvidence(db, worker, { kind: 'activitySample', key, body });
    }
    // The count includes samples that were already held, so a repeated upload gets the same answer
    // as the first.
    return { synced: samples.length, total: samples.length, errors: [] };
  },
});

const event = v.object({
  mobileRecordId: v.string(),
  timestamp: v.number(),
  operationId: v.string(),
  operationType: v.string(),
  mutation: v.string(),
  stage: v.string(),
  outcome: v.string(),
  errorCode: optionalText,
  fallbackStep: optionalText,
  projectId: optionalText,
  metadataJson: optionalText,
});

export const bulkIngestCriticalOperationEvents = mutation({
  args: { sessionToken: v.string(), events: v.array(event) },
  run: (context, { sessionToken, events }) => {
    const { worker } = requireSession(context, sessionToken);
    requireAtMost(100, events, 'events');
    for (const body of events)
      keepEvidence(context.db, worker, { kind: 'criticalEvent', key: body.mobileRecordId, body });
    return { atomicBatchVersion: 1, synced: events.length, total: events.length, errors: [] };
  },
});
