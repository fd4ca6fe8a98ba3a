/*
 * Lets a signed-in worker list, request and withdraw their own absences. The session decides whose
 * absences are touched; no worker id is taken from the caller. Both mutations carry an operation
 * id that is stored on the absence, so a repeated call finds its earlier result instead of acting
 * twice. A withdrawal also names the revision the worker saw, which guards against overwriting a
 * change made in between.
 */
import { paginationOptsValidator } from 'convex/server';
import { v } from 'convex/values';
import { mutation, query, refusal } from '../define';
import { daysBetween } from '../rules/leave';
import { requireSession } from '../rules/sessions';

export const listForWorkerSessionPage = query({
  args: { sessionToken: v.string(), paginationOpts: paginationOptsValidator },
  run: (context, { sessionToken, paginationOpts }) => {
    const { worker } = requireSession(context, sessionToken);
    const own = context.db.all('absences', (absence) => absence.workerId === worker._id);
    // The id breaks ties between absences created at the same moment, which keeps the order fixed
    // from page to page.
    return context.paginate(own, (absence) => [absence._creationTime, absence._id], paginationOpts);
  },
});

export const createForWorkerSession = mutation({
  args: {
    sessionToken: v.string(),
    requestOperationId: v.string(),
    type: v.union(v.literal('CO'), v.literal('CM'), v.literal('CFP'), v.literal('CIC')),
    startDate: v.number(),
    endDate: v.number(),
    notes: v.optional(v.string()),
  },
  run(context, { sessionToken, ...request }) {
    const { db } = context;
    const { companyId, _id: workerId } = requireSession(context, sessionToken).worker;
    const { requestOperationId } = request;
    const earlier = db.first(
      'absences',
      (one) => one.workerId === workerId && one.requestOperationId === requestOperationId,
    );
    // A repeat gets the first absence's id even if its dates or type now differ; the new values
    // are neither checked nor stored.
    if (earlier) return earlier._id;
    const days = daysBetween(request.startDate, request.endDate);
    // Written as a negation so that NaN is refused as well, which `days <= 0` would let through.
    if (!(days > 0)) throw refusal('invalid_leave_period', 'The last day lies before the first');
    const fresh = { status: 'pending', revision: 0, requestSource: 'worker_app' } as const;
    // The request's own operation id is stored with the row, and that is what the lookup above
    // finds on a repeat.
    return db.insert('absences', { ...request, ...fresh, companyId, workerId, days })._id;
  },
});

export const withdrawForWorkerSession = mutation({
  args: {
    sessionToken: v.string(),
    withdrawalOperationId: v.string(),
    absenceId: v.string(),
    expectedRevision: v.number(),
  },
  run(context, { sessionToken, withdrawalOperationId, absenceId, expectedRevision }) {
    const { worker } = requireSession(context, sessionToken);
    const absence = context.db.get('absences', absenceId);
    // A missing absence and another worker's get the same answer, so the caller cannot tell them
    // apart.
    if (absence?.workerId !== worker._id) throw refusal('absence_not_found', 'The worker has no such absence');
    // The repeat must be recognised before the status check. Say the worker withdraws at revision
    // 0: the row becomes withdrawn at revision 1, and the same call again would otherwise be
    // refused as changed.
    if (absence.withdrawalOperationId === withdrawalOperationId) return null;
    if (absence.status !== 'pending' || absence.revision !== expectedRevision) {
      throw refusal('absence_changed', 'The absence has changed since the worker saw it');
    }
    const revision = absence.revision + 1;
    context.db.patch('absences', absenceId, { status: 'withdrawn', revision, withdrawalOperationId });
    return null;
  },
});
