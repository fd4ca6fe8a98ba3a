/*
 * Records that a signed-in worker has withdrawn consent to tracking. An unusable session is
 * answered with success false and does not throw, so a caller has to look at the answer.
 */
import { v } from 'convex/values';
import { mutation } from '../define';
import { recordConsent } from '../rules/consent';
import { signedInOrNull } from '../rules/sessions';

export const withdrawWorkerTrackingConsent = mutation({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const signedIn = signedInOrNull(context, sessionToken);
    if (!signedIn) return { success: false, error: 'invalid_session' };
    recordConsent(context.db, signedIn, 'withdrawn', context.now);
    return { success: true };
  },
});
