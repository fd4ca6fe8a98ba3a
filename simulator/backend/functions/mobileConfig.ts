/*
 * Serves the phone's configuration queries, of which the schedule alone depends on who is asking.
 */
import { v } from 'convex/values';
import { query } from '../define';
import { workersSeenBy } from '../rules/access';
import { workerSchedule } from '../rules/schedule';
import { signedInOrNull } from '../rules/sessions';

/** Asked only by a worker without a session token, of whom nothing is known. */
export const getPontajConfigForWorker = query({ args: {}, run: () => null });

export const getWorkerScheduleForMobile = query({
  args: { workerId: v.string(), sessionToken: v.optional(v.string()) },
  run: (context, { workerId, sessionToken }) => {
    const signedIn = signedInOrNull(context, sessionToken);
    // Being signed out and asking for a worker outside one's view both end in null, so the caller
    // cannot tell the two apart.
    const isSeen = signedIn && workersSeenBy(context.db, signedIn.worker).has(workerId);
    return isSeen ? workerSchedule(context.db, workerId, context.now) : null;
  },
});
