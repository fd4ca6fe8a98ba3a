/*
 * Stops activity collection when the effect starts for a session that is not signed in, and does
 * nothing for one that is.
 */
import { activityCollectionService } from '@/services/activity/activityCollectionService';
import type { StartupEffect } from './runner';

/** Also where a session ends without a sign-out. */
export const stopCollectionWhenSignedOut: StartupEffect = {
  name: 'activity_collection',
  watches: ({ session }) => [session.isAuthenticated],
  start({ session }) {
    if (!session.isAuthenticated) void activityCollectionService.stopCollection();
    return undefined;
  },
};
