/*
 * Lists the announcements of the worker's company that are still told, each with whether he has
 * read it, and records a reading. Reads are rows of their own per worker, so the announcement
 * itself is not changed here.
 */
import { v } from 'convex/values';
import { mutation, query, refusal } from '../define';
import { isStillTold } from '../rules/news';
import { requireSession } from '../rules/sessions';
import type { Reader } from '../store';

export const listForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { worker } = requireSession(context, sessionToken);
    return context.db
      .all('announcements', (one) => one.companyId === worker.companyId && isStillTold(one._creationTime, context.now))
      .map((one) => ({ ...one, isRead: isRead(context.db, worker._id, one._id) }));
  },
});

export const markReadForSession = mutation({
  args: { sessionToken: v.string(), announcementId: v.string() },
  run: (context, { sessionToken, announcementId }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    const { companyId, _id: workerId } = worker;
    // An announcement of another company is refused just like one that does not exist.
    if (db.get('announcements', announcementId)?.companyId !== companyId) {
      throw refusal('announcement_not_found', 'Announcement not found');
    }
    // Marking twice adds no second row and is no error.
    if (!isRead(db, workerId, announcementId)) db.insert('announcementReads', { companyId, workerId, announcementId });
  },
});

function isRead(db: Reader, workerId: string, announcementId: string): boolean {
  const read = db.first(
    'announcementReads',
    (one) => one.workerId === workerId && one.announcementId === announcementId,
  );
  return read !== null;
}
