import { v } from 'convex/values';
import { query } from '../define';
import { projectInventory } from '../rules/projects';
import { requireSession } from '../rules/sessions';

export const listForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { worker } = requireSession(context, sessionToken);
    const { rows, authoritative, hasMore } = projectInventory(context.db, worker, Number.POSITIVE_INFINITY);
    return { rows, authoritative, hasMore };
  },
});

// Watched by screens before the sign-in is known.
export const list = query({ args: {}, run: () => [] });
export const listGeofencedSites = query({ args: {}, run: () => [] });
