/*
 * Lets a worker dispute the hours recorded for them and read back their own disputes, whole or by
 * page. Both lists share ownDisputes, which finds the worker from the session and filters by them.
 * A new dispute is checked against the worker's firm and entries and stored as pending.
 */
import { paginationOptsValidator } from 'convex/server';
import { type ObjectType, v } from 'convex/values';
import { mutation, type QueryContext, query, refusal } from '../define';
import { requireSession } from '../rules/sessions';

/**
 * The argument validator takes any string as a type; createDisputeForSession refuses those outside
 * this list.
 */
const TYPES = ['missing_hours', 'wrong_hours', 'missing_entry', 'wrong_project', 'overtime_dispute'];

/**
 * These fields serve twice, as the arguments of the call and as part of the table's type, so a
 * change here changes both.
 */
const submission = {
  submissionOperationId: v.string(),
  projectId: v.optional(v.string()),
  timeEntryId: v.optional(v.string()),
  type: v.string(),
  date: v.number(),
  recordedHours: v.optional(v.number()),
  message: v.string(),
  claimedHours: v.optional(v.number()),
  claimedProjectId: v.optional(v.string()),
  claimedCheckIn: v.optional(v.number()),
  claimedCheckOut: v.optional(v.number()),
};

/**
 * Adds the disputes table to the shared schema by declaration merging. The resolution fields are
 * optional because a dispute starts without them.
 */
declare module '../schema' {
  interface Tables {
    disputes: OfWorker &
      ObjectType<typeof submission> & {
        status: 'pending' | 'approved' | 'rejected';
        createdAt: number;
        resolvedAt?: number;
        resolvedByName?: string;
        resolution?: string;
      };
  }
}

function ownDisputes(context: QueryContext, sessionToken: string) {
  const { worker } = requireSession(context, sessionToken);
  return context.db.all('disputes', (dispute) => dispute.workerId === worker._id);
}

export const listForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => ownDisputes(context, sessionToken),
});

export const listForSessionPage = query({
  args: { sessionToken: v.string(), paginationOpts: paginationOptsValidator },
  run: (context, { sessionToken, paginationOpts }) =>
    context.paginate(ownDisputes(context, sessionToken), ({ createdAt, _id }) => [createdAt, _id], paginationOpts),
});

/** Asks a person to look at a day, and changes no hours. */
export const createDisputeForSession = mutation({
  args: { sessionToken: v.string(), ...submission },
  run(context, { sessionToken, ...dispute }) {
    const { db, now } = context;
    const { companyId, _id: workerId } = requireSession(context, sessionToken).worker;
    const { submissionOperationId, projectId, claimedProjectId, timeEntryId } = dispute;
    // Two phones can make the same id.
    if (
      db.first('disputes', (one) => one.workerId === workerId && one.submissionOperationId === submissionOperationId)
    ) {
      // The worker and submission id alone decide that this is a repeat. It succeeds before the
      // checks below, so a retry does not fail because a site or entry has changed since, and no
      // second dispute is stored.
      return { success: true };
    }
    // The date must be finite, so NaN and Infinity are refused. Trimming serves the test only; the
    // message is stored as it was sent.
    if (!TYPES.includes(dispute.type) || !Number.isFinite(dispute.date) || !dispute.message.trim()) {
      throw refusal('invalid_dispute', 'A dispute needs a known type, a day and a description');
    }
    // Both sites are optional and skipped when absent. An id that finds nothing yields undefined,
    // which differs from the firm's id and is refused. It is enough that the site is the firm's;
    // the worker need not be on it, since a dispute may be about just that.
    if ([projectId, claimedProjectId].some((id) => id && db.get('projects', id)?.companyId !== companyId)) {
      throw refusal('project_not_found', 'The firm has no such site');
    }
    // An entry has to be the worker's own, so a colleague's entry is refused in the same words as
    // an unknown one.
    if (timeEntryId && db.get('timeEntries', timeEntryId)?.workerId !== workerId) {
      throw refusal('entry_not_found', 'The worker has no such entry');
    }
    db.insert('disputes', { ...dispute, companyId, workerId, status: 'pending', createdAt: now });
    return { success: true };
  },
});
