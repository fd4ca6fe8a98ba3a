import { phone } from '@simulator/testing/phone';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { AttendanceReviewItem } from '@/services/offlineSync/reviewItems';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import { feedOwnerKey, notificationFeed } from './feed';
import type { NOTICE_KINDS, NoticeType } from './kinds';
import { postNotice } from './post';
import { handleKestraneNotificationResponse } from './tapRouter';
import { BOGDAN, CARMEN, clearTray, signInAs, startWithFeed } from './testing';
import { tidyTray } from './tray';

const TASK = { id: 'n1', type: 'task_new', title: 'Cofraj', accent: 'blue' } as const;

const IN_REVIEW = { recordId: 'e1' } as AttendanceReviewItem;

const isCheckedIn = jest.spyOn(timeTrackingService, 'isCheckedIn');
const inReview = jest.spyOn(offlineSyncService, 'getAttendanceReviewItems');
const checkIn = () => isCheckedIn.mockReturnValue(true);
const checkOut = () => isCheckedIn.mockReturnValue(false);
const decideReview = () => inReview.mockResolvedValue([]);

interface Example {
  type?: string;
  data?: object;
  opens: string;
  isAtWork?: boolean;
  /** Without one, whoever has posted it removes it. */
  becomesUntrue?(): unknown;
}

/** One of each kind. */
const EXAMPLES: Record<keyof typeof NOTICE_KINDS, Example> = {
  'worker_notif:': {
    type: 'worker_notif:task_new',
    data: { notifType: TASK.type, notificationId: TASK.id },
    opens: '/notificari',
    becomesUntrue: () => useNotificationStore.getState().markAllRead(),
  },
  'field_alert:': {
    type: 'field_alert:new',
    data: { subjectType: 'task', subjectId: 't1' },
    opens: '/teren-detaliu',
  },
  attendance_needs_review: { data: { recordId: 'e1' }, opens: '/attendance-review', becomesUntrue: decideReview },
  attendance_ended_by_office: { opens: '/(tabs)/pontaj', becomesUntrue: checkIn },
  attendance_left_elsewhere: { opens: '/(tabs)/pontaj', becomesUntrue: checkIn },
  schedule_auto_checkin: { opens: '/(tabs)/pontaj', becomesUntrue: checkIn },
  schedule_auto_checkout: { isAtWork: true, opens: '/(tabs)/pontaj', becomesUntrue: checkOut },
  attendance_duty_boundary: { opens: '/(tabs)/pontaj' },
  tracking_health_issue: { opens: '/permissions-setup' },
  tracking_health_reminder: { opens: '/permissions-setup' },
};

const shownTypes = () => phone.notifications.state().shown.map(({ content }) => content.data?.type);

beforeEach(async () => {
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  phone.permissions.set('notifications', 'granted');
  phone.application.setState('background');
  await startWithFeed(BOGDAN, null);
  await clearTray();
  await notificationFeed.appendNotifications([TASK]);
  inReview.mockResolvedValue([IN_REVIEW]);
});
afterEach(() => isCheckedIn.mockReset());

test.each(Object.entries(EXAMPLES))('%s leads somewhere, and goes once it is not true', async (name, example) => {
  const { type = name, data = {}, isAtWork = false, opens, becomesUntrue } = example;
  isCheckedIn.mockReturnValue(isAtWork);
  const post = () => postNotice(type as NoticeType, { title: type, body: '', data: { ...data } });
  await post();
  await tidyTray();
  const [notification] = phone.notifications.state().shown;
  const navigate = jest.fn();
  const ownerKey = feedOwnerKey(BOGDAN);
  const context = { ownerKey, navigate, markRead: () => undefined, recordOpened: () => undefined };
  await handleKestraneNotificationResponse({ notification: notification!, actionIdentifier: 'default' }, context);
  expect(navigate.mock.calls.map(([pathname]) => pathname)).toEqual([opens]);

  await becomesUntrue?.();
  await tidyTray();
  expect(shownTypes()).toEqual(becomesUntrue ? [] : [type]);
});

test('the next worker finds nothing in the tray but what outlives a sign-out', async () => {
  for (const [name, { type = name, data }] of Object.entries(EXAMPLES)) {
    await postNotice(type as NoticeType, { title: type, body: '', data: { ...data } });
  }
  expect(shownTypes()).toHaveLength(Object.keys(EXAMPLES).length);
  signInAs(CARMEN);
  await tidyTray();
  expect(shownTypes()).toEqual(['attendance_duty_boundary']);
});

test('what cannot be read for a moment stays', async () => {
  await postNotice('attendance_needs_review', { title: '', body: '', data: { recordId: 'e1' } });
  inReview.mockRejectedValue(new Error('The ledger cannot be read'));
  await tidyTray();
  expect(shownTypes()).toEqual(['attendance_needs_review']);
});
