import { attendanceRestoreForeground } from '@/services/restore/runner';
import type { StartupEffect } from './runner';

/** The process may have died in the last moment of a restore. Attendance is not to wait for its screen. */
export const releaseRestoredLedger: StartupEffect = {
  name: 'restored_ledger',
  watches: ({ session }) => [session.isAuthenticated],
  start({ session }) {
    if (session.isAuthenticated) attendanceRestoreForeground.releaseActivated().catch(() => undefined);
    return undefined;
  },
};
