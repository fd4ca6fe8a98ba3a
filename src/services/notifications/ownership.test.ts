/*
 * Runs the feed, the tray, the tap handling and the read receipts together on a simulated phone,
 * and checks above all that one worker's news stays out of the next one's hands. Each test begins
 * with Bogdan signed in, an empty feed and a cleared tray. Taps enter through a captured listener,
 * and the screens they open gather in one shared list. Storage faults and mocked server calls
 * stand in for what can go wrong outside.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import type { NotificationTap, ShownNotification } from '#platform/notifications';
import { mmkvStorage } from '@/database/mmkvStorage';
import { singleCalls } from '@/services/foundation/callNow';
import { useAuthStore } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import { getNotifications } from '@/utils/notifications';
import { handleNotificationEngineError } from './engine';
import { captureFeedOwner, notificationFeed } from './feed';
import type { RouteParams } from './kinds';
import { notifyNew, postNews } from './poster';
import { syncEarlierReads, syncNotificationRead } from './receipts';
import { followNotificationTaps } from './tapListener';
import { forgetHandledTaps, handleKestraneNotificationResponse } from './tapRouter';
import { BOGDAN, CARMEN, clearTray, idsInTray, readStoredFeed, signInAs, startWithFeed } from './testing';
import { keepTrayTrue } from './tray';
import type { NewNotification } from './types';

const item = (id: string, more: Partial<NewNotification> = {}): NewNotification => ({
  ...{ id, type: 'task_new', title: id, accent: 'blue' },
  ...more,
});
const idsOf = (items: { id: string }[]) => items.map(({ id }) => id);
const feedIds = async () => idsOf(await notificationFeed.listNotifications());
/** A tap is dealt with in a few steps, which all wait for the feed. */
async function settled(): Promise<void> {
  // Each round reads the feed and then yields to setImmediate, which lets the promise callbacks
  // already queued run first.
  for (let step = 0; step < 4; step += 1) {
    await notificationFeed.listNotifications();
    await new Promise(setImmediate);
  }
}

const opened: [string, RouteParams?][] = [];
/**
 * Filled by the mocked onTapped in beforeEach, so a test can deliver a tap only after listen() has
 * run.
 */
let tellTap: (tap: NotificationTap) => void;
let stop: () => void;

function listen(): void {
  // The earlier follower is stopped first; two at once would each push the same destination.
  stop?.();
  stop = followNotificationTaps((...destination) => opened.push(destination));
}

async function tap(notification: Partial<ShownNotification>, actionIdentifier = 'default'): Promise<void> {
  // Identifier and delivery time are fixed unless a test overrides them, so two plain taps count
  // as the same notice.
  const notice = { identifier: 'notice', deliveredAt: 1, content: { title: '', body: '' }, ...notification };
  tellTap({ notification: notice, actionIdentifier });
  await settled();
}

const withData = (data: object, identifier = 'notice') => ({
  identifier,
  content: { title: '', body: '', data: data as never },
});

beforeAll(async () => {
  // Waits out the store's own loading, so that the workers set by hand come after it.
  while (useAuthStore.getState().isLoading) await settled();
});
beforeEach(async () => {
  phone.permissions.set('notifications', 'granted');
  phone.application.setState('background');
  jest.spyOn(getNotifications()!, 'onTapped').mockImplementation((listener) => {
    tellTap = listener;
    return () => undefined;
  });
  await startWithFeed(BOGDAN, null);
  await clearTray();
  // Tests reuse the identifier "notice" with the same delivery time; without this a tap of one
  // test would count as handled in the next.
  forgetHandledTaps();
  opened.length = 0;
  signInAs(BOGDAN);
  listen();
});
afterEach(() => {
  stop();
  jest.restoreAllMocks();
});

test('the feed keeps the newest fifty, each once, and what was read', async () => {
  await notificationFeed.appendNotifications([item('c')]);
  const offered = [item('a'), item('b'), item('c', { title: 'Nou' }), item('a')];
  // The answer holds just what was new: "c" was in the feed already and the second "a" repeats the
  // first. New items go in front of the old.
  expect(idsOf(await notificationFeed.appendNotifications(offered))).toEqual(['a', 'b']);
  expect(await feedIds()).toEqual(['a', 'b', 'c']);
  await useNotificationStore.getState().markRead('a');
  // Three items less the one read.
  expect(useNotificationStore.getState().unreadCount).toBe(2);

  const many = Array.from({ length: 60 }, (_, index) => item(`m${index}`));
  // All sixty are reported as added, though the feed then keeps m0 to m49 and drops the rest along
  // with a, b and c.
  expect(await notificationFeed.appendNotifications(many)).toHaveLength(60);
  expect(await feedIds()).toEqual(idsOf(many.slice(0, 50)));
  await useNotificationStore.getState().markAllRead();
  expect(await notificationFeed.unreadCount()).toBe(0);
});

test('the office’s own words about a task are told each time; the list of tasks gives way to them, before and after', async () => {
  // The subject in the parameters is what links an office message to a task's own notice; the
  // identifiers share nothing.
  const about = (id: string, subjectId: string) => item(id, { params: { subjectType: 'task', subjectId } });
  const tell = async (...items: ReturnType<typeof item>[]) => {
    await notificationFeed.absorb((memory) => ({ ...memory, notifications: items }));
    await postNews(captureFeedOwner()!);
  };
  // Both notices are shown at first. The office's message then pushes out "task:t1#open", which
  // came before it, and in the last round "task:t1#late" gives way on arrival. The notice of t2 is
  // untouched, and the two office messages stand side by side.
  await tell(about('task:t1#open', 't1'), about('task:t2#open', 't2'));
  await tell(about('mobile-agent:come at ten', 't1'));
  await tell(about('mobile-agent:take the ladder', 't1'), about('task:t1#late', 't1'));
  const told = ['mobile-agent:take the ladder', 'mobile-agent:come at ten', 'task:t2#open'];
  expect(await feedIds()).toEqual(told);
  // Sorted on both sides, because the tray's order is not what is tested; its contents must match
  // the feed's.
  expect(idsInTray().sort()).toEqual(told.sort());
});

test('a feed that cannot be read for a moment is not replaced by an empty one', async () => {
  await notificationFeed.appendNotifications([item('a')]);
  // Starting again from the stored text makes the feed read storage anew, which the fault below
  // then prevents.
  await startWithFeed(BOGDAN, await readStoredFeed());
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', effect: 'fail', matching: 'notif_state' }]);
  // Nothing may be added while the old contents are unknown, or a feed of "b" alone would be
  // written over "a".
  expect(await notificationFeed.appendNotifications([item('b')])).toEqual([]);
  phone.storage.setFaults([]);
  expect(await feedIds()).toEqual(['a']);
});

test('the feed is read once, and what could not be stored is not in it', async () => {
  await notificationFeed.appendNotifications([item('a')]);
  const read = jest.spyOn(mmkvStorage, 'getItem');
  // The spy is set after the first append, so an empty list of calls shows that both answers came
  // from memory.
  expect([await feedIds(), await notificationFeed.unreadCount(), read.mock.calls]).toEqual([['a'], 1, []]);
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full', matching: 'notif_state' }]);
  // A failed write reports nothing as added, so no caller goes on to show a notice for an item
  // that the feed lacks.
  expect(await notificationFeed.appendNotifications([item('b')])).toEqual([]);
  phone.storage.setFaults([]);
  expect(await feedIds()).toEqual(['a']);
});

test('the next worker on the phone sees nothing of the one before, and gets nothing of what was under way', async () => {
  const added = await notificationFeed.appendNotifications([item('a')]);
  const owner = captureFeedOwner();
  await notifyNew(added, owner);
  // Deliberately not awaited: clearAll has to overtake an append that is still under way, and the
  // append must then answer with nothing.
  const late = notificationFeed.appendNotifications([item('late')], owner);
  await notificationFeed.clearAll();
  expect(await late).toEqual([]);
  // The session store may hold the worker for a moment longer.
  expect(await notificationFeed.appendNotifications([item('later')])).toEqual([]);

  signInAs(CARMEN);
  await useNotificationStore.getState().refresh();
  expect(useNotificationStore.getState().items).toEqual([]);
  // The owner captured before the change no longer matches the signed-in worker, so these items
  // must stay out of Carmen's tray.
  await notifyNew(added, owner);
  // Bogdan's first notice is still in the tray at this point; starting the tidying has to take it
  // out.
  const stopTidying = keepTrayTrue();
  await until(() => expect(idsInTray()).toEqual([]));
  stopTidying();
});

test('without a sign-out too, a feed stays with its owner until somebody else has one', async () => {
  await notificationFeed.appendNotifications([item('a')]);
  signInAs(BOGDAN);
  expect(await feedIds()).toEqual(['a']);
  signInAs(CARMEN);
  // Carmen sees an empty feed, but merely looking does not erase Bogdan's, as the next sign-in
  // shows.
  expect(await feedIds()).toEqual([]);
  signInAs(BOGDAN);
  expect(await feedIds()).toEqual(['a']);
  signInAs(CARMEN);
  // Her first stored item takes the place of his feed, so he finds nothing on his return.
  await notificationFeed.appendNotifications([item('b')]);
  signInAs(BOGDAN);
  expect(await feedIds()).toEqual([]);
});

test('a tapped notice of the feed opens its screen once, is read, and the server hears of it', async () => {
  // The server's answer never comes, so opening the screen and marking the item read must not
  // depend on it.
  const markRead = jest.spyOn(singleCalls, 'mutation').mockReturnValue(new Promise(() => undefined));
  const receiptTarget = { kind: 'worker_announcement', messageId: 'a1' } as const;
  const added = await notificationFeed.appendNotifications([
    item('a', { route: '/ore', params: { day: '1' }, receiptTarget }),
  ]);
  await notifyNew(added);
  const [notice] = phone.notifications.state().shown;
  await tap(notice!);
  // The same notice again: one opened screen and one call to the server are expected for both
  // taps.
  await tap(notice!);
  expect(opened).toEqual([['/ore', { day: '1' }]]);
  await until(async () => expect(await notificationFeed.unreadCount()).toBe(0));
  const told = { sessionToken: 'token-of-bogdan', announcementId: 'a1' };
  await until(() => expect(markRead.mock.calls.map(([, args]) => args)).toEqual([told]));

  // Clears the memory of handled taps, so that what stops the notice for Carmen is its owner and
  // not the earlier tap.
  forgetHandledTaps();
  signInAs(CARMEN);
  listen();
  await tap(notice!);
  expect(opened).toHaveLength(1);
  expect(markRead).toHaveBeenCalledTimes(1);
});

/**
 * Data of a push about a feed item; a later key replaces an earlier one, so a row may change the
 * type of notice too.
 */
const feedPush = (more: object) => ({ notifType: 'task_new', notificationId: 'n', ...more });
const subject = (subjectType: string, subjectId = 's1') => ({ type: 'field_alert:new', subjectType, subjectId });

// Each row gives a name, the notice's data and the screens expected to open; a row without a
// screen expects none. The subject " task " is accepted after trimming, while one of 181
// characters is refused. Of the parameters, 1 becomes "1", the nested object and the name of 81
// characters are dropped, and of 25 entries the first 20 remain. Routes that lead outside, to
// sign-in pages, through ".." or with a query fall back to the list of notifications, without
// their parameters.
test.each<[string, object, ...[string, RouteParams?][]]>([
  [
    'a notice of an earlier version',
    { type: 'worker_notif:task_new', notifType: 'x', notificationId: 'n', route: '/ore' },
    ['/notificari', undefined],
  ],
  ['the end of a duty', { type: 'attendance_duty_boundary' }, ['/(tabs)/pontaj', undefined]],
  ['a health notice', { type: 'tracking_health_reminder' }, ['/permissions-setup', undefined]],
  ['an alert about a task', subject(' task '), ['/teren-detaliu', { subjectType: 'task', subjectId: 's1' }]],
  ['an alert about materials', subject('materials'), ['/materiale', undefined]],
  ['an alert with an endless subject', subject('task', 's'.repeat(181))],
  ['an alert about something else', subject('weather')],
  [
    'a push that names a feed item',
    feedPush({ route: '/ore', params: { a: 1, b: { c: 1 }, ['n'.repeat(81)]: 1 } }),
    ['/ore', { a: '1' }],
  ],
  [
    'a push with too many parameters',
    feedPush({ route: '/ore', params: Object.fromEntries(Array.from({ length: 25 }, (_, i) => [`p${i}`, i])) }),
    ['/ore', Object.fromEntries(Array.from({ length: 20 }, (_, i) => [`p${i}`, `${i}`]))],
  ],
  ...[
    'https://elsewhere.example',
    '//elsewhere.example/ore',
    '/\\elsewhere.example',
    '/magic-link',
    '/invite/token',
    '/(auth)/login',
    '/qa',
    '/ore/../magic-link',
    '/ore?token=t',
  ].map((route): [string, object, [string, undefined]] => [
    `a push to ${route}`,
    feedPush({ route, params: { token: 't' } }),
    ['/notificari', undefined],
  ]),
  [
    'the firm’s announcement',
    feedPush({ receiptKind: 'worker_announcement', messageId: 'a1' }),
    ['/notificari', undefined],
  ],
  [
    'a message of the office',
    feedPush({ receiptKind: 'mobile_agent_message', messageId: 'm1', commandId: 'c1', threadId: 't1' }),
    ['/conversatie', { messageId: 'm1', threadId: 't1' }],
  ],
  ['a push for somebody else', feedPush({ feedOwnerKey: 'somebody else', route: '/ore' })],
  ['anything else', { type: 'unknown', route: '/ore' }],
])('a tap on %s', async (_, data, ...destinations) => {
  // The rest parameter collects the expected screens, so comparing the whole list also catches a
  // second one.
  await tap(withData(data));
  expect(opened).toEqual(destinations);
});

// The last two columns are whether the tap counts as handled, and how many confirmations follow.
// Opening a screen and confirming are separate: news without an owner is handled but confirms
// nothing.
test.each([
  ['a reminder without a name', { type: 'tracking_health_reminder' }, '', 'bogdan', false, 0],
  ['an alert without one, which names its task', subject('task'), '', 'bogdan', true, 0],
  ['news of the feed, with nobody signed in', { type: 'worker_notif:task_new' }, 'notice', undefined, false, 0],
  ['news that names no owner', feedPush({ type: 'worker_notif:task_new' }), 'ownerless', 'bogdan', true, 0],
  ['a push that names a feed item', feedPush({ route: '/ore' }), 'push', 'bogdan', true, 2],
])('of what is tapped, %s is followed and confirmed, or not', async (_, data, identifier, ownerKey, handled, told) => {
  const notification = { ...withData(data, identifier), deliveredAt: 1 };
  // One mock serves both callbacks, so the expected 2 is the sum of marking read and recording the
  // opening.
  const tell = jest.fn();
  const context = { ownerKey, navigate: () => 0, markRead: tell, recordOpened: tell };
  const outcome = await handleKestraneNotificationResponse({ notification, actionIdentifier: 'default' }, context);
  expect([outcome.handled, tell.mock.calls.length]).toEqual([handled, told]);
});

test('a read that the server refuses is not on record there, and is not told again', async () => {
  const receiptTarget = { kind: 'worker_announcement', messageId: 'refused' } as const;
  await notificationFeed.appendNotifications([item('a', { receiptTarget })]);
  await notificationFeed.markRead('a');
  // Set after the item was marked read, so the count covers only the two attempts below.
  const tell = jest.spyOn(singleCalls, 'mutation').mockRejectedValue({ data: { code: 'not_found' } });
  // A refusal is an answer, though not a success: the result is false, and the later sweep of
  // earlier reads must leave this receipt out.
  expect(await syncNotificationRead(receiptTarget, captureFeedOwner()!)).toBe(false);
  await syncEarlierReads(captureFeedOwner()!);
  expect(tell).toHaveBeenCalledTimes(1);
});

test('a push that one worker has opened opens nothing for the next', async () => {
  const content = { title: '', body: '', data: feedPush({ route: '/ore' }) as never };
  await getNotifications()!.post({ identifier: 'push', content, trigger: { type: 'now' } });
  const [notice] = phone.notifications.state().shown;
  // The phone itself records the tap as well, and the same notice then comes through the listener;
  // the two together open one screen.
  phone.notifications.tap('push');
  await tap(notice!);
  expect(opened).toHaveLength(1);
  signInAs(CARMEN);
  // Following taps anew under Carmen must not bring back the one that Bogdan has already used.
  listen();
  await settled();
  expect(opened).toHaveLength(1);
});

test.each([{ type: 'tracking_health_reminder' }, subject('task'), feedPush({ route: '/ore' })])(
  'what comes again days later can be tapped again: %j',
  async (data) => {
    // The second tap repeats the first and is ignored. The third has the same identifier but
    // another delivery time, so it counts as a new notice, which makes two.
    for (const deliveredAt of [1, 1, 2]) await tap({ ...withData(data), deliveredAt });
    expect(opened).toHaveLength(2);
  },
);

test('the notice that opened the application waits for its worker, but the end of a duty does not', async () => {
  const launchTap = jest.spyOn(getNotifications()!, 'launchTap');
  const forget = jest.spyOn(getNotifications()!, 'forgetLaunchTap');
  const launchedBy = (data: object) =>
    launchTap.mockResolvedValue({ notification: { ...withData(data), deliveredAt: 1 }, actionIdentifier: 'default' });

  // Without a session the push cannot be matched to a worker yet.
  useAuthStore.setState({ isAuthenticated: false, sessionToken: null });
  launchedBy(feedPush({ route: '/ore' }));
  listen();
  await settled();
  // The phone must keep the launch tap until it is dealt with; forgetting it here would lose the
  // screen after sign-in.
  expect(forget).not.toHaveBeenCalled();
  signInAs(BOGDAN);
  listen();
  await settled();
  expect(opened).toEqual([['/ore', undefined]]);
  expect(forget).toHaveBeenCalledTimes(1);

  useAuthStore.setState({ isAuthenticated: false, sessionToken: null });
  // Still nobody is signed in, yet this kind opens its screen at once.
  launchedBy({ type: 'attendance_duty_boundary' });
  listen();
  await settled();
  expect(opened[1]).toEqual(['/(tabs)/pontaj', undefined]);
});

// The code may stand in the error's data, in its separate sessionCode, or inside the message text.
// An inactive worker is a refusal of another kind, and "my_sessions" merely resembles a code.
test.each([
  [{ data: { code: 'session_revoked' } }, true],
  [{ data: { code: 'refused', sessionCode: 'session_superseded' } }, true],
  [new Error('Server: session_not_found.'), true],
  [{ data: { code: 'worker_inactive' } }, false],
  [new Error('my_sessions'), false],
])('the failure %j has the session renewed, and ends it for nobody: %s', (error, isRefused) => {
  const [refreshSession, markSessionInvalid] = [jest.fn(async () => true), jest.fn()];
  // Replaces the store's own actions, so that renewing and ending the session can be counted
  // apart.
  useAuthStore.setState({ refreshSession, markSessionInvalid });
  expect(handleNotificationEngineError(error)).toBe(isRefused);
  expect(refreshSession).toHaveBeenCalledTimes(isRefused ? 1 : 0);
  expect(markSessionInvalid).not.toHaveBeenCalled();
});
