import { v } from 'convex/values';
import { query } from '../define';
import { requireSession } from '../rules/sessions';

export const listForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { worker } = requireSession(context, sessionToken);
    return context.db.all('materialRequests', (request) => request.workerId === worker._id);
  },
});
