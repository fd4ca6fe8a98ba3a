/*
 * Records when workers arrive at a site and leave it, and lists the day's entries. Check-in and
 * check-out run alike: ownerOf settles who is calling, onlyOnce ties the answer to the operation's
 * key, and inside it come the refusals and then the write. The phone may give its own time for
 * either; without one the server's clock counts. Heartbeats are kept apart from the entries, in
 * one row per entry.
 */
import { type Infer, v } from 'convex/values';
import { type MutationContext, mutation, query, refusal } from '../define';
import { workersSeenBy } from '../rules/access';
import { checkInProblem, checkOutProblem, openEntryOf, todaysEntries } from '../rules/entries';
import { answerOnce } from '../rules/givenAnswers';
import { requireSession, type SignedIn } from '../rules/sessions';
import { arrivalAt, closeEntry, openEntry, standingEntry } from '../rules/toldVisits';

const visit = {
  companyId: v.optional(v.string()),
  location: v.optional(v.string()),
  notes: v.optional(v.string()),
  sessionToken: v.optional(v.string()),
  operationId: v.string(),
  idempotencyKey: v.optional(v.string()),
  mobileSessionId: v.optional(v.string()),
  mobileSegmentId: v.optional(v.string()),
  transitionSeq: v.optional(v.number()),
};
const source = v.union(...(['manual', 'auto', 'app', 'mobile', 'web'] as const).map((one) => v.literal(one)));

export const checkIn = mutation({
  args: { ...visit, workerId: v.string(), projectId: v.string(), source, checkInTime: v.optional(v.number()) },
  run: (context, args) => {
    const { db, now } = context;
    const { worker } = ownerOf(context, args, args.workerId);
    // The owner is settled outside, so a repeated call must also come from a valid session.
    return onlyOnce(context, 'timeEntries:checkIn', args, worker._id, () => {
      const project = db.get('projects', args.projectId);
      // A site that does not exist and a site of another firm are refused alike.
      if (project?.companyId !== worker.companyId) throw refusal('invalid_project', 'The firm has no such site');
      // Checking in needs that no entry is open. The refusal carries the open entry's id, site and
      // start, and its code tells whether that site is the one asked for.
      const open = openEntryOf(db, worker._id);
      if (open) {
        const where = open.projectId === project._id ? 'same_project' : 'other_project';
        throw refusal(`checkin_already_active_${where}`, `The worker is still checked in at ${open.projectName}`, {
          activeProjectId: open.projectId,
          activeProjectName: open.projectName,
          activeEntryId: open._id,
          activeCheckInTs: open.checkIn,
        });
      }
      // Both times go to the check, so that a time told by the phone can be judged against the
      // server's clock.
      const at = args.checkInTime ?? now;
      const problem = checkInProblem(at, now);
      if (problem) throw refusal(problem.code, problem.message);
      const entry = openEntry(db, { ...args, worker, project, at });
      return { entryId: entry._id, success: true, complianceAlerts: [] };
    });
  },
});

export const checkOut = mutation({
  args: { ...visit, id: v.string(), source: v.optional(source), checkOutTime: v.optional(v.number()) },
  run: (context, args) => {
    const { db, now } = context;
    // No worker is named at check-out; the entry's own worker is compared below instead.
    const { worker } = ownerOf(context, args);
    return onlyOnce(context, 'timeEntries:checkOut', args, worker._id, () => {
      // The standing entry decides whether the visit can still be closed, while the arrival below
      // is read from the row that was named.
      const entry = standingEntry(db, args.id);
      // A missing entry, another worker's and a withdrawn one share one code.
      if (entry?.workerId !== worker._id || entry.withdrawn) throw refusal('entry_not_found', 'Entry not found');
      if (entry.operationalState === 'closed') throw refusal('already_checked_out', 'Already checked out');
      const at = args.checkOutTime ?? now;
      const problem = checkOutProblem(arrivalAt(db, db.get('timeEntries', args.id)!), at, now);
      if (problem) throw refusal(problem.code, problem.message);
      // By the arrival that this phone has told, whatever others have told since.
      const { _id: entryId } = closeEntry(db, db.get('timeEntries', args.id)!, { ...args, at });
      return { entryId, success: true };
    });
  },
});

export const sessionHeartbeat = mutation({
  args: { sessionToken: v.string(), entryId: v.string() },
  run: (context, { sessionToken, entryId }) => {
    const { db, now } = context;
    const { worker } = requireSession(context, sessionToken);
    if (db.get('timeEntries', entryId)?.workerId !== worker._id) throw refusal('entry_not_found', 'Entry not found');
    // One row per entry, overwritten on each beat, so only the latest time is kept.
    const known = db.first('heartbeats', (one) => one.entryId === entryId);
    if (known) db.patch('heartbeats', known._id, { at: now });
    else db.insert('heartbeats', { entryId, at: now });
  },
});

export const listTodayForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { worker } = requireSession(context, sessionToken);
    return todaysEntries(context.db, workersSeenBy(context.db, worker), context.now);
  },
});

/** Watched by screens before the sign-in is known. */
export const listToday = query({ args: {}, run: () => [] });

/**
 * Every field is optional, so that the arguments of both mutations fit; the helpers must reckon
 * with each one missing.
 */
type Visit = { [K in keyof typeof visit]?: Infer<(typeof visit)[K]> };

/** Attendance is written by its own worker only. */
function ownerOf(context: MutationContext, args: Visit, workerId?: string): SignedIn {
  const signedIn = requireSession(context, args.sessionToken);
  const { worker, company } = signedIn;
  // A name left out is not compared, only a wrong one is refused; check-out relies on this for the
  // worker.
  if ((workerId && workerId !== worker._id) || (args.companyId && args.companyId !== company._id)) {
    throw refusal('tenant_scope_mismatch', 'Another worker or company was named');
  }
  return signedIn;
}

function onlyOnce(context: MutationContext, functionName: string, args: Visit, workerId: string, run: () => unknown) {
  // Both mutations require operationId, so the last fallback only serves the type. The function
  // name is passed on as well, which keeps the answers to an arrival and a departure apart.
  const key = args.idempotencyKey ?? args.operationId ?? '';
  return answerOnce(context.db, { functionName, key, workerId }, run);
}
