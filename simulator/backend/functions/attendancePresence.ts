/*
 * Shows a signed-in worker which of the people they may see have been at work today, with one line
 * per person. Today's visits are gathered for those people, cut down to one each and reshaped for
 * the screen.
 */
import { v } from 'convex/values';
import { query } from '../define';
import { workersSeenBy } from '../rules/access';
import { todaysEntries } from '../rules/entries';
import { requireSession } from '../rules/sessions';

/** Who is at work now, from each person's newest visit of today. */
export const listTodayForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { db, now } = context;
    const { worker } = requireSession(context, sessionToken);
    const entries = todaysEntries(db, workersSeenBy(db, worker), now);
    // Keeps the first entry for each worker, so it relies on `todaysEntries` putting the newest
    // first: A2, B1, A1 becomes A2, B1.
    const newest = entries.filter(
      (entry, index) => entries.findIndex((other) => other.workerId === entry.workerId) === index,
    );
    // Someone whose newest visit is no longer active stays in the list, with `live` false.
    return newest.map(
      ({ _id, workerId, projectId, projectName, checkIn, checkOut, operationalState, mobileSessionId }) => ({
        workerId,
        live: operationalState === 'active',
        projectId,
        projectName,
        checkIn,
        checkOut,
        activeSegmentId: _id,
        sourceDutySessionId: mobileSessionId,
      }),
    );
  },
});

/** Watched by screens before the sign-in is known. */
export const listToday = query({ args: {}, run: () => [] });
