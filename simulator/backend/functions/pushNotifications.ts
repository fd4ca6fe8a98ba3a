/*
 * Records which worker a phone's push token belongs to, with one row looked up per token.
 */
import { v } from 'convex/values';
import { mutation } from '../define';
import { requireSession } from '../rules/sessions';

/** A phone's address belongs to whoever signed in on it last. */
export const registerPushTokenForSession = mutation({
  args: { sessionToken: v.string(), token: v.string(), platform: v.string() },
  run: (context, { sessionToken, token, platform }) => {
    const { db } = context;
    const { worker } = requireSession(context, sessionToken);
    const fields = { companyId: worker.companyId, workerId: worker._id, token, platform };
    // Looked up by token, not by worker: a second sign-in on the phone moves the row, while a
    // worker's second phone gets its own.
    const known = db.first('pushTokens', (one) => one.token === token);
    if (known) db.patch('pushTokens', known._id, fields);
    else db.insert('pushTokens', fields);
  },
});
