/*
 * Keeps the evidence behind attendance decisions that phones upload, under the evidence id the
 * phone gave each item. The session, the batch size and the times are checked for the whole batch
 * first; then every item is kept and its id acknowledged.
 */
import { v } from 'convex/values';
import { mutation } from '../define';
import {
  keepEvidence,
  optionalFlag,
  optionalNumber,
  optionalRecord,
  optionalText,
  requireAtMost,
  requireAuthorised,
  visitLinks,
} from '../rules/evidence';
import { requireSession } from '../rules/sessions';

const item = v.object({
  ...visitLinks,
  evidenceId: v.string(),
  eventType: optionalText,
  selectedSiteId: optionalText,
  candidateList: v.optional(v.any()),
  geometryResult: optionalRecord,
  accuracy: optionalNumber,
  provider: optionalText,
  motionState: optionalText,
  fallbackChain: v.optional(v.array(v.string())),
  buildFingerprint: optionalText,
  isMocked: optionalFlag,
  startedAt: optionalNumber,
  decidedAt: optionalNumber,
  committedAt: optionalNumber,
  decisionState: optionalText,
  rejectionReason: optionalText,
  healthDigest: optionalRecord,
});

export const bulkInsert = mutation({
  args: { sessionToken: v.string(), evidence: v.array(item) },
  run: (context, { sessionToken, evidence }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    requireAtMost(25, evidence, 'items');
    // Both times are optional, so the missing ones are filtered out below; an item with neither
    // adds nothing to the check. The commit time is stored but not checked here.
    const moments = evidence.flatMap(({ startedAt, decidedAt }) => [startedAt, decidedAt]);
    requireAuthorised(
      db,
      worker,
      moments.filter((moment) => moment !== undefined),
    );
    for (const body of evidence) keepEvidence(db, worker, { kind: 'decision', key: body.evidenceId, body });
    // Ids of items that were already held are listed as well, so a repeated upload is acknowledged
    // in full.
    return { acceptedEvidenceIds: evidence.map(({ evidenceId }) => evidenceId) };
  },
});
