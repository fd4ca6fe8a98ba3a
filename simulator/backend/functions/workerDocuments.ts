/*
 * Lists the signed-in worker's rows of expiring documents, picked by his session and cut to id,
 * title, source and status.
 */
import { v } from 'convex/values';
import { query } from '../define';
import { requireSession } from '../rules/sessions';

export const listExpiringForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { worker } = requireSession(context, sessionToken);
    return context.db
      .all('expiringDocuments', (document) => document.workerId === worker._id)
      .map(({ _id, title, source, status }) => ({ id: _id, title, source, status }));
  },
});
