/*
 * Sets a worker's attendance rules and plans, cancels and withdraws shifts. A shift is an
 * assignment row joining one worker to one site, and publishing again for the same pair changes
 * that row instead of adding another. Publishing and withdrawing end by publishing the site, after
 * the rows have been written.
 */
import { assignmentsOf } from '../rules/schedule';
import { publishSite } from '../rules/siteSubjects';
import type { AttendanceMode, AttendanceRules, Tables } from '../schema';
import type { ControlParts } from './parts';
import { workerOf } from './workerOf';

/**
 * Two digits each, hours 00 to 23 and minutes 00 to 59: 08:00 and 23:59 pass, 8:00 and 24:00 do
 * not.
 */
const TIME = /^([01]\d|2[0-3]):[0-5]\d$/;

export function attendanceRuleControls({ store, now }: ControlParts) {
  return {
    setAttendanceRules: ({
      workerId,
      attendanceMode,
      ...rules
    }: { workerId: string; attendanceMode?: AttendanceMode } & AttendanceRules) =>
      store.transact((db) => {
        const worker = workerOf(db, workerId);
        // Rules left out of the call keep their stored values, and so does the mode.
        db.patch('workers', workerId, {
          attendanceMode: attendanceMode ?? worker.attendanceMode,
          attendanceRules: { ...worker.attendanceRules, ...rules },
        });
      }),
    listShifts: ({ workerId }: { workerId: string }) => store.read((db) => assignmentsOf(db, workerId)).value,
    /** In place of what the worker had at that site. */
    publishShift: (shift: Omit<Tables['assignments'], 'companyId'>) =>
      store.transact((db) => {
        const { companyId } = workerOf(db, shift.workerId);
        // An unknown site yields undefined here, which differs from the worker's company, so it is
        // refused like a site of another firm.
        if (db.get('projects', shift.projectId)?.companyId !== companyId) throw new Error('The firm has no such site');
        if (!TIME.test(shift.startTime) || !TIME.test(shift.endTime)) throw new Error('Write the times as 08:00');
        const earlier = assignmentsOf(db, shift.workerId).find(({ projectId }) => projectId === shift.projectId);
        // `cancelledDays` stands before the spread: publishing again clears the cancelled days
        // unless the new shift brings its own list.
        if (earlier) db.patch('assignments', earlier._id, { cancelledDays: undefined, ...shift });
        else db.insert('assignments', { companyId, ...shift });
        publishSite(db, shift.projectId, now());
      }),
    /** On one day: it rains. */
    cancelShift: ({ shiftId, dayKey }: { shiftId: string; dayKey: string }) =>
      store.transact((db) => {
        const shift = db.get('assignments', shiftId);
        if (!shift) throw new Error('There is no such shift');
        db.patch('assignments', shiftId, { cancelledDays: [...(shift.cancelledDays ?? []), dayKey] });
      }),
    /** Takes the hours back and leaves the worker assigned; a second time it takes the worker off the site. */
    withdrawShift: ({ shiftId }: { shiftId: string }) =>
      store.transact((db) => {
        const shift = db.get('assignments', shiftId);
        if (!shift) throw new Error('There is no such shift');
        // A shift with weekdays loses them and its row stays. When the list is already empty, be
        // it from an earlier call or from the start, the row itself goes.
        if (shift.weekdays.length > 0) db.patch('assignments', shiftId, { weekdays: [] });
        else {
          db.remove('assignments', shiftId);
          const { companyId, workerId, projectId } = shift;
          // Written from the copy read before the removal, and keeps the moment at which the
          // assignment ended.
          db.insert('formerAssignments', { companyId, workerId, projectId, until: now() });
        }
        publishSite(db, shift.projectId, now());
      }),
  };
}
