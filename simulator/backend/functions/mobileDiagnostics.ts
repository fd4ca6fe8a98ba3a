import { v } from 'convex/values';
import { mutation } from '../define';
import { keepEvidence, requireAtMost } from '../rules/evidence';
import { requireSession } from '../rules/sessions';

/** An incident that goes on is sent again under its key. One without a key, or of another worker, is not accepted. */
export const bulkIngestIncidentEnvelopes = mutation({
  args: { sessionToken: v.string(), envelopes: v.array(v.record(v.string(), v.any())) },
  run: (context, { sessionToken, envelopes }) => {
    const { worker } = requireSession(context, sessionToken);
    requireAtMost(100, envelopes, 'envelopes');
    const acceptedLocalIncidentKeys = envelopes.flatMap((body) => {
      const { localIncidentKey: key, captureOwner } = body.incident ?? {};
      const isOwn = captureOwner?.companyId === worker.companyId && captureOwner.workerId === worker._id;
      if (typeof key !== 'string' || key === '' || !isOwn) return [];
      keepEvidence(context.db, worker, { kind: 'incident', key, body, replaces: true });
      return key;
    });
    return { acceptedLocalIncidentKeys };
  },
});
