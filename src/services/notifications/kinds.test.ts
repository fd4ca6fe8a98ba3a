/*
 * Posts notices of every kind into a simulated tray, taps them, and checks which screen opens and
 * what `tidyTray` takes away. `EXAMPLES` is keyed by the notice kinds themselves, so a new kind
 * does not compile until it has an example. Before each test the reasons behind the notices are
 * made true, partly in real stores and partly through spies. An example then ends its own reason
 * with `becomesUntrue`, and the next tidying has to remove the notice. The tests after the table
 * cover sign-out, buttons, several reviews at once, and sources that fail or stay silent.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { AttendanceReviewItem } from '@/services/offlineSync/reviewItems';
import { notifyOfflineV2NeedsReview } from '@/services/offlineSync/reviewNotice';
import { COMPANY, HOUR, ION, recordVisit } from '@/services/offlineSync/testing/visits';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { feedOwnerKey, notificationFeed } from './feed';
import type { NOTICE_KINDS, NoticeType } from './kinds';
import { postNotice } from './post';
import { handleKestraneNotificationResponse } from './tapRouter';
import { BOGDAN, CARMEN, clearTray, signInAs, startWithFeed } from './testing';
import { tidyTray } from './tray';

/**
 * Put into the feed unread before each test, so the notices that carry `n1` as their
 * `notificationId` have an item to stand for.
 */
const TASK = { id: 'n1', type: 'task_new', title: 'Cofraj', accent: 'blue' } as const;

const IN_REVIEW = { recordId: 'e1' } as AttendanceReviewItem;
const TODAY = toRomaniaDateKey(Date.now());
const TOMORROW = addDaysToKey(TODAY, 1);
/**
 * Ends with the record id that the `checkout_needs_review` example carries in its data. Change one
 * and the other has to follow.
 */
const KEPT_CHECK_OUT = '@checkout_needs_review_e1';

const isCheckedIn = jest.spyOn(timeTrackingService, 'isCheckedIn');
const inReview = jest.spyOn(offlineSyncService, 'getAttendanceReviewItems');
const syncStatus = jest.spyOn(offlineSyncService, 'getStatus');
const core = jest.spyOn(attendanceCoreModule, 'getUiProjection');
const office = jest.spyOn(officeTime, 'now');
const checkIn = () => isCheckedIn.mockReturnValue(true);
const checkOut = () => isCheckedIn.mockReturnValue(false);
const decideReview = () => inReview.mockResolvedValue([]);
/**
 * Moves the office clock alone; `Date.now` stays. The extra hour makes sure that the date changes:
 * one day gives 25 hours, which passes midnight even on the autumn day that is itself 25 hours
 * long.
 */
const passDays = (days: number) => office.mockReturnValue((Date.now() + (days * 24 + 1) * 3_600_000) as never);
const passDay = () => passDays(1);
/** Besides what the office has in review. */
const waiting = (retryableCriticalPendingCount: number) =>
  syncStatus.mockReturnValue({
    criticalPendingCount: retryableCriticalPendingCount + 1,
    retryableCriticalPendingCount,
  } as never);

/**
 * What a kind needs to be posted, and what must come of it. `type` is given where the key is only
 * a prefix ending in a colon; otherwise the key is the type.
 */
interface Example {
  type?: string;
  data?: object;
  opens: string;
  /**
   * What `isCheckedIn` answers from before the post. Notices that hold while he is at work need
   * true here, or the first tidying would already remove them.
   */
  isAtWork?: boolean;
  /** Without one, whoever has posted it removes it. */
  becomesUntrue?(): unknown;
}

/**
 * Used without `becomesUntrue`, the examples that lead to permissions or safety must survive both
 * tidyings.
 */
const toAttendance = { opens: '/(tabs)/pontaj' };
const toPermissions = { opens: '/permissions-setup' };
const toSafety = { opens: '/siguranta' };
const untilHeIsIn: Example = { ...toAttendance, becomesUntrue: checkIn };
const whileHeIsIn: Example = { ...toAttendance, isAtWork: true, becomesUntrue: checkOut };
const ofItsDay: Example = { ...toAttendance, data: { day: TODAY }, becomesUntrue: passDay };

/** One of each kind. */
const EXAMPLES: Record<keyof typeof NOTICE_KINDS, Example> = {
  'worker_notif:': {
    type: 'worker_notif:task_new',
    data: { notifType: TASK.type, notificationId: TASK.id },
    opens: '/notificari',
    // Goes through the store and not through the notice: once `n1` is read, its notice has lost
    // its reason.
    becomesUntrue: () => useNotificationStore.getState().markAllRead(),
  },
  'field_alert:': {
    type: 'field_alert:new',
    data: { subjectType: 'task', subjectId: 't1', notificationId: TASK.id },
    opens: '/teren-detaliu',
    becomesUntrue: () => useNotificationStore.getState().markAllRead(),
  },
  attendance_needs_review: { data: { recordId: 'e1' }, opens: '/attendance-review', becomesUntrue: decideReview },
  checkout_needs_review: {
    ...toAttendance,
    data: { recordId: 'e1' },
    becomesUntrue: () => keyValue.removeItem(KEPT_CHECK_OUT),
  },
  attendance_ended_by_office: untilHeIsIn,
  attendance_left_elsewhere: untilHeIsIn,
  schedule_change: ofItsDay,
  schedule_alarm: { ...toAttendance, data: { day: TOMORROW }, becomesUntrue: passDay },
  schedule_auto_checkin: untilHeIsIn,
  schedule_auto_checkout: whileHeIsIn,
  attendance_duty_boundary: { ...toAttendance, becomesUntrue: () => core.mockResolvedValue({ activeSession: null }) },
  geofence_check_in: untilHeIsIn,
  geofence_check_out: whileHeIsIn,
  geofence_site_transition: whileHeIsIn,
  geofence_info: { ...whileHeIsIn, data: { isArrival: false } },
  check_in_confirm: ofItsDay,
  check_out_confirm: ofItsDay,
  working_hours_block: untilHeIsIn,
  clock_drift_block: untilHeIsIn,
  pontaj_mode_notice: ofItsDay,
  tracking_health_issue: toPermissions,
  tracking_health_reminder: toPermissions,
  gps_disabled: toPermissions,
  storage_failure: {
    opens: '/',
    // Ends the read-only state that `beforeEach` switches on again for the next test.
    becomesUntrue: () => {
      offlineDb.readOnlyMode = false;
    },
  },
  token_expiry_warning: {
    opens: '/',
    data: { expiresAt: 1 },
    // The notice warns of the expiry 1, which the store also holds at first. With 2 the session
    // has been renewed, and the warning speaks of an expiry that no longer applies.
    becomesUntrue: () => useAuthStore.setState({ sessionExpiresAt: 2 }),
  },
  sync_failure: { ...toAttendance, becomesUntrue: () => waiting(0) },
  fall_detected: toSafety,
  manual_sos: toSafety,
  alert_escalated: toSafety,
  alert_acknowledged: toSafety,
};

/**
 * The added rows repeat a kind whose end depends on its data. In the cutoff row the core still
 * reports an active session, so the hour alone must end the notice: it lies one hour ahead, and
 * the office clock moves 25.
 */
const CASES: [string, Example][] = [
  ...Object.entries(EXAMPLES),
  // The phone posts it by itself, each week the same.
  ['schedule_auto_checkin', { ...toAttendance, data: { isOfOneDay: true }, becomesUntrue: passDay }],
  ['schedule_auto_checkin', { ...toAttendance, data: { isOfOneDay: false }, becomesUntrue: () => passDays(2) }],
  // It names the hour until which he may go on.
  [
    'attendance_duty_boundary',
    { ...toAttendance, data: { phase: 'cutoff', until: Date.now() + 3_600_000 }, becomesUntrue: passDay },
  ],
];

const shownTypes = () => phone.notifications.state().shown.map(({ content }) => content.data?.type);

beforeEach(async () => {
  // The auth store must have finished loading first, or its late result could replace the sign-in
  // made below. `setImmediate` lets pending work go on between two looks.
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  phone.permissions.set('notifications', 'granted');
  phone.application.setState('background');
  await startWithFeed(BOGDAN, null);
  await clearTray();
  await notificationFeed.appendNotifications([TASK]);
  // From here on everything is set anew, because the examples end their notices by changing
  // exactly these answers and flags.
  inReview.mockResolvedValue([IN_REVIEW]);
  core.mockResolvedValue({ activeSession: { workerId: BOGDAN.workerId } } as never);
  office.mockReturnValue(Date.now() as never);
  // Gives two critical records, one of them retryable. The later `waiting(0)` still leaves one
  // critical, so the sync notice must go by the retryable count.
  waiting(1);
  await keyValue.setItem(KEPT_CHECK_OUT, '{}');
  offlineDb.readOnlyMode = true;
  useAuthStore.setState({ sessionExpiresAt: 1 });
});
// The test with a recorded visit sets no answer of its own; one left over from the table would
// decide there instead of the visit.
afterEach(() => isCheckedIn.mockReset());

test.each(CASES)('%s leads somewhere, and goes once it is not true', async (name, example) => {
  const { type = name, data = {}, isAtWork = false, opens, becomesUntrue } = example;
  isCheckedIn.mockReturnValue(isAtWork);
  const post = () => postNotice(type as NoticeType, { title: type, body: '', data: { ...data } });
  await post();
  // A notice that is still true must outlast this tidying, otherwise there is nothing left to tap.
  await tidyTray();
  const [notification] = phone.notifications.state().shown;
  const navigate = jest.fn();
  const ownerKey = feedOwnerKey(BOGDAN);
  // `markRead` does nothing here, so the tap cannot read the feed item, and what removes the
  // notice later is `becomesUntrue`.
  const context = { ownerKey, navigate, markRead: () => undefined, recordOpened: () => undefined };
  await handleKestraneNotificationResponse({ notification: notification!, actionIdentifier: 'default' }, context);
  expect(navigate.mock.calls.map(([pathname]) => pathname)).toEqual([opens]);

  await becomesUntrue?.();
  await tidyTray();
  expect(shownTypes()).toEqual(becomesUntrue ? [] : [type]);
});

test('whoever has come while the application was closed is no longer asked to begin, but to end', async () => {
  signInAs({ companyId: COMPANY, workerId: ION });
  // A visit begun an hour ago and still open. Both notices are then judged by this record and not
  // by a prepared answer.
  await recordVisit({ checkIn: Date.now() - HOUR, checkOut: null });
  await postNotice('schedule_auto_checkin', { title: '', body: '' });
  await postNotice('schedule_auto_checkout', { title: '', body: '' });
  await tidyTray();
  expect(shownTypes()).toEqual(['schedule_auto_checkout']);
});

test('whoever signs out finds what he still has to do, and the next worker nothing of it', async () => {
  for (const [name, { type = name, data }] of Object.entries(EXAMPLES)) {
    await postNotice(type as NoticeType, { title: type, body: '', data: { ...data } });
  }
  // Nothing has been tidied yet, so this also shows that no kind replaces another in the tray.
  expect(shownTypes()).toHaveLength(Object.keys(EXAMPLES).length);
  const signedIn = useAuthStore.getState();
  useAuthStore.setState({ isAuthenticated: false, user: null, workerId: null });
  await tidyTray();
  // These two do not hang on the session: the core still reports the open visit, and the database
  // is still read-only.
  expect(shownTypes()).toEqual(['attendance_duty_boundary', 'storage_failure']);
  useAuthStore.setState(signedIn);
  signInAs(CARMEN);
  await tidyTray();
  // The active session in the projection belongs to the worker who left, so the duty notice goes
  // too. The storage notice concerns the phone, whoever uses it.
  expect(shownTypes()).toEqual(['storage_failure']);
});

test('a button of a notice leads nowhere: whoever offered it still has to find the tap', async () => {
  await postNotice('geofence_check_in', {
    title: '',
    body: '',
    buttons: [{ identifier: 'confirm', title: 'Check-in' }],
  });
  const [notification] = phone.notifications.state().shown;
  const navigate = jest.fn();
  const context = {
    ownerKey: feedOwnerKey(BOGDAN),
    navigate,
    markRead: () => undefined,
    recordOpened: () => undefined,
  };
  const tap = (actionIdentifier: string) =>
    handleKestraneNotificationResponse({ notification: notification!, actionIdentifier }, context);
  expect([(await tap('confirm')).handled, (await tap('default')).handled]).toEqual([false, true]);
});

test('of two visits in review each has its notice, which goes when its own is decided', async () => {
  const records = () => phone.notifications.state().shown.map(({ content }) => content.data?.recordId);
  // Both notices share these names, the operation included, so only `recordId` can keep them
  // apart.
  const names = { owner: BOGDAN, outboxId: 'o', operationId: 'o', reasonCode: 'r' };
  await notifyOfflineV2NeedsReview({ ...names, recordId: 'e1' });
  await notifyOfflineV2NeedsReview({ ...names, recordId: 'e2' });
  expect(records().sort()).toEqual(['e1', 'e2']);
  // The review list holds `e1` alone, which makes `e2` count as decided.
  await tidyTray();
  expect(records()).toEqual(['e1']);
});

test('what cannot be read for a moment stays', async () => {
  await postNotice('attendance_needs_review', { title: '', body: '', data: { recordId: 'e1' } });
  // A rejection is not an empty list: `[]` would mean that the visit was decided, and would remove
  // the notice.
  inReview.mockRejectedValue(new Error('The ledger cannot be read'));
  await tidyTray();
  expect(shownTypes()).toEqual(['attendance_needs_review']);
});

test('a database that does not answer keeps nothing else in the tray', async () => {
  jest.useFakeTimers();
  await postNotice('attendance_needs_review', { title: '', body: '', data: { recordId: 'e1' } });
  await postNotice('sync_failure', { title: '', body: '' });
  // Never settles, unlike the rejection above, so tidying has to stop waiting by itself.
  inReview.mockReturnValue(new Promise(() => undefined));
  waiting(0);
  // Not awaited, because the fake clock moves only with the next line, and tidying may be waiting
  // for it.
  void tidyTray();
  await jest.advanceTimersByTimeAsync(20_000);
  // Comes before the check, so that a failing one does not leave the fake clock running.
  jest.useRealTimers();
  expect(shownTypes()).toEqual(['attendance_needs_review']);
});
