/*
 * Files diagnostic entries from a signed-in worker's phone as evidence, at most 200 at once.
 * Unlike the other evidence batches that carry times, their device time is stored without being
 * checked against the worker's authorisation here.
 */
import { v } from 'convex/values';
import { mutation } from '../define';
import { keepEvidence, optionalRecord, optionalText, requireAtMost } from '../rules/evidence';
import { requireSession } from '../rules/sessions';

const entry = v.object({
  diagnosticId: v.string(),
  code: v.string(),
  sessionId: optionalText,
  operationId: optionalText,
  payload: optionalRecord,
  linkage: v.union(v.literal('linked'), v.literal('ambient')),
  deviceCreatedAt: v.number(),
});

export const bulkIngest = mutation({
  args: { sessionToken: v.string(), entries: v.array(entry) },
  run: (context, { sessionToken, entries }) => {
    const { worker } = requireSession(context, sessionToken);
    requireAtMost(200, entries, 'entries');
    for (const body of entries) keepEvidence(context.db, worker, { kind: 'diagnostic', key: body.diagnosticId, body });
    // The answer is built from the input, so entries already held are acknowledged too.
    return { acceptedDiagnosticIds: entries.map(({ diagnosticId }) => diagnosticId) };
  },
});
