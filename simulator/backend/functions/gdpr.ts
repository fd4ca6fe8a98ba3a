/*
 * Lists a worker's own data requests page by page, with the worker taken from the session and not
 * from an argument. Rows are reduced to the fields the phone gets, and the position that paginate
 * returns is passed on beside them.
 */
import { paginationOptsValidator } from 'convex/server';
import { v } from 'convex/values';
import { query } from '../define';
import { requireSession } from '../rules/sessions';

declare module '../schema' {
  interface Tables {
    /** What workers have asked the office about their data. */
    gdprRequests: {
      workerId: string;
      type: 'access' | 'export' | 'erasure';
      status: 'pending' | 'completed' | 'rejected';
      requestedAt: number;
      processedAt?: number;
      adminNotes?: string;
    };
  }
}

export const getMyGDPRRequestsPage = query({
  args: { sessionToken: v.string(), paginationOpts: paginationOptsValidator },
  run: (context, { sessionToken, paginationOpts }) => {
    const { worker } = requireSession(context, sessionToken);
    const own = context.db.all('gdprRequests', ({ workerId }) => workerId === worker._id);
    // The id follows the time in the sort key, so that requests made in the same millisecond still
    // have a fixed order between pages.
    const { page, ...position } = context.paginate(own, (row) => [row.requestedAt, row._id], paginationOpts);
    return {
      kind: 'ready',
      rows: page.map(({ _id, type, status, requestedAt, processedAt, adminNotes }) => ({
        requestId: _id,
        type,
        status,
        requestedAt,
        processedAt: processedAt ?? null,
        adminNotes: adminNotes ?? null,
      })),
      ...position,
    };
  },
});
