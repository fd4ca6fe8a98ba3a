/*
 * Takes location samples in bulk and keeps each as evidence under its mobileRecordId. The whole
 * batch first passes requireSampler, which also yields the worker; then the samples are stored one
 * by one, and those already known are reported back instead of failing the batch.
 */
import { v } from 'convex/values';
import { mutation } from '../define';
import {
  keepEvidence,
  optionalFlag,
  optionalNumber,
  optionalText,
  requireSampler,
  sampleFields,
} from '../rules/evidence';

const sample = v.object({
  ...sampleFields,
  mobileRecordId: v.string(),
  source: v.string(),
  speed: optionalNumber,
  heading: optionalNumber,
  activityIntensity: optionalText,
  stepsSinceLast: optionalNumber,
  pressureHpa: optionalNumber,
  isMocked: optionalFlag,
});

/** From phones without the ledger, which have no archive. */
export const bulkInsert = mutation({
  args: { sessionToken: v.string(), samples: v.array(sample) },
  run: (context, { sessionToken, samples }) => {
    const { db } = context;
    const worker = requireSampler(context, sessionToken, samples);
    const skippedDuplicates: string[] = [];
    for (const body of samples) {
      const key = body.mobileRecordId;
      if (!keepEvidence(db, worker, { kind: 'locationSample', key, body }).isNew) skippedDuplicates.push(key);
    }
    // Of 5 samples with 2 already known, inserted is 3 and total is 5, so the two groups add up to
    // what was sent.
    return { inserted: samples.length - skippedDuplicates.length, skippedDuplicates, total: samples.length };
  },
});
