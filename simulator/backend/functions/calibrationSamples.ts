/*
 * Takes a batch of labelled sensor samples from a phone and keeps each as a piece of evidence. The
 * whole batch goes to requireSampler first, which yields the worker, so a refusal there comes
 * before anything is stored. The samples are then kept one by one under that worker.
 */
import { v } from 'convex/values';
import { mutation } from '../define';
import {
  keepEvidence,
  optionalFlag,
  optionalNumber,
  optionalRecord,
  optionalText,
  requireSampler,
} from '../rules/evidence';

/**
 * The first eight fields are required and the rest may be left out. The label's confidence is
 * text, while the model's is a number.
 */
const sample = v.object({
  mobileRecordId: v.string(),
  timestamp: v.number(),
  sensorWindow: v.string(),
  labeledActivity: v.string(),
  labelSource: v.string(),
  labelConfidence: v.string(),
  phonePlacement: v.string(),
  deviceModel: v.string(),
  projectId: optionalText,
  mlPrediction: optionalText,
  deviceFamily: optionalText,
  androidVersion: optionalText,
  powerMode: optionalText,
  backgroundState: optionalText,
  observerReference: optionalText,
  labelSetVersion: optionalText,
  reportSchemaVersion: optionalText,
  reviewStatus: optionalText,
  reviewReason: optionalText,
  reviewedBy: optionalText,
  reviewNotes: optionalText,
  expectedActivity: optionalText,
  observedActivity: optionalText,
  hardCaseTag: optionalText,
  mlConfidence: optionalNumber,
  actualSamplingHz: optionalNumber,
  reviewedAt: optionalNumber,
  isLowBatteryMode: optionalFlag,
  reviewRequired: optionalFlag,
  sensorAvailability: optionalRecord,
});

export const bulkInsertWithSession = mutation({
  args: { sessionToken: v.string(), samples: v.array(sample) },
  run: (context, { sessionToken, samples }) => {
    const { db } = context;
    const worker = requireSampler(context, sessionToken, samples);
    // The phone's own record id serves as the key, and the sample is kept whole, that id included.
    // An empty batch stores nothing.
    for (const body of samples) keepEvidence(db, worker, { kind: 'calibrationSample', key: body.mobileRecordId, body });
  },
});
