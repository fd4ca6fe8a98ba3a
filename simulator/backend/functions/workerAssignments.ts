/*
 * Gives a worker's phone the sites he is assigned to, page by page, after checking that the
 * session belongs to the named worker and device.
 */
import { paginationOptsValidator } from 'convex/server';
import { v } from 'convex/values';
import { query } from '../define';
import { assignmentsOf } from '../rules/schedule';
import { requireSession } from '../rules/sessions';

/** Each site once, however many shifts the worker has there. */
export const listActiveAssignmentsForWorkerPage = query({
  args: {
    sessionToken: v.string(),
    deviceId: v.string(),
    workerId: v.string(),
    asOf: v.number(),
    paginationOpts: paginationOptsValidator,
  },
  run(context, { sessionToken, deviceId, workerId, paginationOpts }) {
    const { db } = context;
    const { worker, session } = requireSession(context, sessionToken);
    // A session not yet tied to a device passes with any deviceId, since that is then compared
    // with itself.
    if (worker._id !== workerId || (session.deviceId ?? deviceId) !== deviceId) return { kind: 'forbidden' };
    const assigned = new Set(assignmentsOf(db, workerId).map(({ projectId }) => projectId));
    // Read from the projects, so an assignment whose project is gone yields no item.
    const projects = db.all('projects', (project) => assigned.has(project._id));
    const { page, ...rest } = context.paginate(projects, (one) => [one._creationTime, one._id], paginationOpts);
    const items = page.map(({ _id, name }) => ({ project: { projectId: _id, name } }));
    return { kind: 'ready', coverage: 'complete', page: items, ...rest };
  },
});
