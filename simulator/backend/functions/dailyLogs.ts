/*
 * Lets a worker write a daily log for one of their sites and page through the logs they have
 * written for a site. Both calls take the worker from the session and never from the arguments, so
 * a log is stored and listed under the caller alone.
 */
import { paginationOptsValidator } from 'convex/server';
import { v } from 'convex/values';
import { mutation, query, refusal } from '../define';
import { projectsOf } from '../rules/access';
import { requireSession } from '../rules/sessions';
import { randomId } from '../store';

const text = v.optional(v.union(v.string(), v.null()));

export const create = mutation({
  args: {
    sessionToken: v.optional(v.string()),
    projectId: v.string(),
    date: v.union(v.number(), v.string()),
    weather: text,
    temperature: v.optional(v.union(v.number(), v.string(), v.null())),
    notes: text,
    workDescription: text,
    issues: text,
  },
  run: (context, { sessionToken, ...log }) => {
    const { worker } = requireSession(context, sessionToken);
    if (!projectsOf(context.db, worker).some((project) => project._id === log.projectId)) {
      throw refusal('invalid_project', 'The worker does not belong to this site');
    }
    // A phone may send null for an empty field; such members are dropped so that the record lacks
    // them. Notes of null with issues of 'rain' store only the issues.
    const written = Object.fromEntries(Object.entries(log).filter(([, value]) => value !== null));
    // The site and date are named again because the filtered copy has lost their types. The owner,
    // operation id and time are set by the server.
    return context.db.insert('dailyLogs', {
      ...written,
      projectId: log.projectId,
      date: log.date,
      companyId: worker.companyId,
      workerId: worker._id,
      operationId: randomId(),
      createdAt: context.now,
    })._id;
  },
});

export const listWorkerContributionsForSession = query({
  args: { sessionToken: v.string(), projectId: v.string(), paginationOpts: paginationOptsValidator },
  run: (context, { sessionToken, projectId, paginationOpts }) => {
    const { worker } = requireSession(context, sessionToken);
    // The sync state is not stored: a log that can be read here has been accepted, so each row is
    // marked so on the way out.
    const own = context.db
      .all('dailyLogs', (log) => log.workerId === worker._id && log.projectId === projectId)
      .map((log) => ({ ...log, syncState: 'accepted' }));
    // The id settles the order of logs written at the same moment.
    return context.paginate(own, (log) => [log.createdAt, log._id], paginationOpts);
  },
});
