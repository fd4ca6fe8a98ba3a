import { attendanceRestoreForeground } from '@/services/restore/runner';
import type { StartupEffect } from './runner';

/** A restore may hold the phone for nothing any more. Attendance is not to wait for its screen. */
export const releaseHeldPhone: StartupEffect = {
  name: 'restore_holds',
  watches: ({ session }) => [session.isAuthenticated],
  start({ session }) {
    if (session.isAuthenticated) attendanceRestoreForeground.releaseEnded().catch(() => undefined);
    return undefined;
  },
};
