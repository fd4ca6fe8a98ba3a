import { v } from 'convex/values';
import { matchesWorkerSearch } from '@/utils/workerSearch';
import { mutation, query, refusal } from '../define';
import { requireSession } from '../rules/sessions';

declare module '../schema' {
  interface Tables {
    /** A company's catalogue. */
    materials: { companyId: string; name: string; unit: string };
  }
}

const LONGEST_CATALOG_ANSWER = 25;

export const listMaterialCatalogForSession = query({
  args: { sessionToken: v.string(), search: v.optional(v.string()) },
  run: (context, { sessionToken, search = '' }) => {
    const { worker } = requireSession(context, sessionToken);
    return context.db
      .all('materials', ({ companyId }) => companyId === worker.companyId)
      .filter(({ name }) => matchesWorkerSearch(search, [name]))
      .sort((a, b) => a.name.localeCompare(b.name, 'ro'))
      .slice(0, LONGEST_CATALOG_ANSWER)
      .map(({ _id, name, unit }) => ({ materialId: _id, name, unit }));
  },
});

export const listForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { worker } = requireSession(context, sessionToken);
    return context.db.all('materialRequests', (request) => request.workerId === worker._id);
  },
});

/** It carries no session, and a name alone proves nothing. */
export const createQuickRequest = mutation({
  args: {
    projectId: v.string(),
    requestedByName: v.string(),
    materialName: v.string(),
    quantity: v.number(),
    unit: v.string(),
    urgency: v.union(v.literal('normal'), v.literal('urgent'), v.literal('critical')),
    notes: v.optional(v.string()),
  },
  run: () => {
    throw refusal('unauthenticated', 'A request needs a session');
  },
});
