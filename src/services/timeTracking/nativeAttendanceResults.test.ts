/*
 * Pins how answers of the native attendance core become results of a check-in or check-out. The
 * check-in runs through a table of answers; the check-out varies the session and the times that
 * come with the answer. Where toStrictEqual is used, a key holding undefined fails as well, so
 * keys that do not apply have to be absent.
 */
import { resolveNativeCheckInResult, resolveNativeCheckOutResult } from './nativeAttendanceResults';

/**
 * Months count from zero, so this is 14 June, 21:30 UTC. In Romania, three hours ahead in summer,
 * it is 00:30 on the 15th, hence the entry's date of 2026-06-15.
 */
const CAME = Date.UTC(2026, 5, 14, 21, 30);
const MINUTE = 60_000;
const canonicalEntry = {
  entryId: 'e',
  sessionId: 's',
  workerId: 'ana',
  projectId: 'p',
  projectName: 'Bloc',
  checkInTs: CAME,
};
const done = { accepted: true, localMaterializationState: 'done', canonicalEntry };
const failed = { nativeMaterializationState: 'failed_terminal' };

// The operation id 7 is not text and is dropped. Unknown progress is a success even without
// acceptance, an active session outweighs the failed state, and a finished entry without its
// session id falls back to pending.
test.each([
  [
    { accepted: false, reason: 'busy', operationId: 7 },
    { success: false, error: 'busy' },
  ],
  [{}, { success: false, error: 'Native manual check-in rejected' }],
  [
    { progressState: 'progress_unknown', operationId: 'op' },
    {
      success: true,
      operationId: 'op',
      replicationStatus: 'queued_for_sync',
      fallbackReason: 'progress_unknown:native_manual_checkin_timeout',
    },
  ],
  [
    { accepted: true, projection: failed },
    { success: true, replicationStatus: 'local_saved_not_replicated' },
  ],
  [
    { accepted: true, projection: { ...failed, activeSession: {} } },
    { success: true, replicationStatus: 'queued_for_sync' },
  ],
  [
    { ...done, accepted: false },
    { success: false, error: 'Pontaj neconfirmat' },
  ],
  [
    { ...done, canonicalEntry: { ...canonicalEntry, sessionId: null } },
    { success: true, localMaterializationState: 'pending' },
  ],
  [
    done,
    {
      success: true,
      localMaterializationState: 'done',
      replicationStatus: 'queued_for_sync',
      needsReview: true,
      entry: {
        id: 'e',
        workerId: 'ana',
        projectId: 'p',
        projectName: 'Bloc',
        date: '2026-06-15',
        checkIn: '2026-06-14T21:30:00.000Z',
        hoursWorked: 0,
        status: 'pending',
        isDirty: true,
      },
    },
  ],
])('the core’s answer %j to a check-in', (answer, result) => {
  expect(resolveNativeCheckInResult(answer as object)).toStrictEqual(result);
});

test('a check-out tells the hours as far as the check-in is known', () => {
  const answer = { accepted: true };
  const result = { success: true, replicationStatus: 'queued_for_sync' };
  const now = CAME + 90 * MINUTE;
  expect(resolveNativeCheckOutResult(answer, null, now)).toStrictEqual(result);
  // From CAME to now are 90 minutes, or 1.5 hours. Without a session the key is missing, not zero.
  expect(resolveNativeCheckOutResult(answer, { checkInTime: CAME }, now)).toStrictEqual({
    ...result,
    hoursWorked: 1.5,
  });
  const leftAt = CAME + 60 * MINUTE;
  // The operation ids match, so the departure after 60 minutes counts instead of now.
  const seenToLeave = {
    ...{ accepted: true, operationId: 'op' },
    projection: { recentTransition: { operationId: 'op', checkOutTs: leftAt } },
  };
  expect(resolveNativeCheckOutResult(seenToLeave as object, { checkInTime: CAME }, now)).toMatchObject({
    hoursWorked: 1,
    leftAt,
  });
  // No session is given here; the hours come from the two times in the entry itself.
  const written = { ...done, canonicalEntry: { ...canonicalEntry, checkOutTs: now } };
  expect(resolveNativeCheckOutResult(written, null, now)).toMatchObject({
    hoursWorked: 1.5,
    entry: { checkOut: new Date(now).toISOString(), hoursWorked: 1.5 },
  });
});
