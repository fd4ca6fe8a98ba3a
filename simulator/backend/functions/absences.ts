import { paginationOptsValidator } from 'convex/server';
import { v } from 'convex/values';
import { query } from '../define';
import { requireSession } from '../rules/sessions';

export const listForWorkerSessionPage = query({
  args: { sessionToken: v.string(), paginationOpts: paginationOptsValidator },
  run: (context, { sessionToken, paginationOpts }) => {
    const { worker } = requireSession(context, sessionToken);
    const own = context.db.all('absences', (absence) => absence.workerId === worker._id);
    return context.paginate(own, (absence) => [absence._creationTime, absence._id], paginationOpts);
  },
});
