import { v } from 'convex/values';
import { query } from '../define';
import { signedInOrNull } from '../rules/sessions';

export const getTasksByWorkerIdForSession = query({
  args: { sessionToken: v.string(), projectId: v.optional(v.string()) },
  run: (context, { sessionToken, projectId }) => {
    const me = signedInOrNull(context, sessionToken)?.worker._id;
    return context.db.all('tasks', (task) => task.workerId === me && (!projectId || task.projectId === projectId));
  },
});

/** A worker id alone proves nothing. */
export const getTasksByWorkerId = query({
  args: { workerId: v.string(), projectId: v.optional(v.string()) },
  run: () => [],
});
