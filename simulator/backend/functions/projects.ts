/*
 * Tells a signed-in worker about their projects, as a list or one at a time; the queries that take
 * no token answer with null or an empty list.
 */
import { v } from 'convex/values';
import { query } from '../define';
import { projectsOf } from '../rules/access';
import { projectInventory } from '../rules/projects';
import { requireSession } from '../rules/sessions';

export const listForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { worker } = requireSession(context, sessionToken);
    // Infinity means that no limit is asked for, unlike the session bootstrap, which caps the
    // list.
    const { rows, authoritative, hasMore } = projectInventory(context.db, worker, Number.POSITIVE_INFINITY);
    return { rows, authoritative, hasMore };
  },
});

export const getForSession = query({
  args: { sessionToken: v.string(), projectId: v.string() },
  run: (context, { sessionToken, projectId }) => {
    const { worker } = requireSession(context, sessionToken);
    // Searched among the worker's own projects, so one out of reach and one that does not exist
    // both give null.
    return projectsOf(context.db, worker).find(({ _id }) => _id === projectId) ?? null;
  },
});

// They carry no token, so nothing is told.
export const get = query({ args: { id: v.string() }, run: () => null });
export const getWithDetails = query({ args: { id: v.string() }, run: () => null });

// Watched by screens before the sign-in is known.
export const list = query({ args: {}, run: () => [] });
export const listGeofencedSites = query({ args: {}, run: () => [] });
