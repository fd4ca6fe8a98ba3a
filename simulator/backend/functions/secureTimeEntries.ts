import { v } from 'convex/values';
import { query } from '../define';
import { projectsOf, workersSeenBy } from '../rules/access';
import { entriesOf, todaysEntries } from '../rules/entries';
import { signedInOrNull } from '../rules/sessions';
import { dashboardStats } from '../rules/workedHours';

export const getStatsByWorkerId = query({
  args: { workerId: v.string(), sessionToken: v.optional(v.string()) },
  run: (context, { workerId, sessionToken }) => {
    const signedIn = signedInOrNull(context, sessionToken);
    const isSeen = signedIn && workersSeenBy(context.db, signedIn.worker).has(workerId);
    return isSeen ? dashboardStats(context.db, workerId, context.now) : null;
  },
});

export const getMyTodayEntryForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const signedIn = signedInOrNull(context, sessionToken);
    return signedIn && (todaysEntries(context.db, new Set([signedIn.worker._id]), context.now)[0] ?? null);
  },
});

export const getMyProjectsForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const signedIn = signedInOrNull(context, sessionToken);
    return signedIn ? projectsOf(context.db, signedIn.worker) : [];
  },
});

export const getMyTimeEntriesForSession = query({
  args: { sessionToken: v.string(), limit: v.number() },
  run: (context, { sessionToken, limit }) => {
    const signedIn = signedInOrNull(context, sessionToken);
    return signedIn ? entriesOf(context.db, new Set([signedIn.worker._id])).slice(0, limit) : [];
  },
});

// Nobody is known without a session token: these forms have nothing to tell.
export const getMyTodayEntry = query({ args: {}, run: () => null });
export const getMyProjects = query({ args: {}, run: () => [] });
export const getMyTimeEntries = query({ args: { limit: v.number() }, run: () => [] });
