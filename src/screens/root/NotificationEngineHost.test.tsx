/*
 * Runs the notification engine against a fake backend and checks which news reach the worker. A
 * test signs in, mounts the host and feeds it answers through answer, which changes what the
 * watched queries return, wakes their listeners and waits for the engine. The feed's ids then show
 * what was told. The last test goes the other way, from a tap to the opened screen and its
 * confirmation.
 */
import { until } from '@simulator/testing/until';
import { act, render } from '@testing-library/react-native';
import { router } from 'expo-router';
import type { NotificationTap } from '#platform/notifications';
import { singleCalls } from '@/services/foundation/callNow';
import { type BackendWatch, convex } from '@/services/foundation/convex';
import { notificationFeed } from '@/services/notifications';
import { BOGDAN, QUIET_DAY, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { getNotifications } from '@/utils/notifications';
import { NotificationEngineHost } from './NotificationEngineHost';

jest.mock('expo-router', () => ({ router: { push: jest.fn() }, useSegments: () => ['(tabs)'] }));
jest.mock('@/services/notifications/attendanceDutyReminders', () => ({
  startAttendanceDutyReminders: () => () => undefined,
}));

/**
 * The bootstrap is kept apart from the lists, so that a test can refuse it while the lists are
 * answered.
 */
const { bootstrap, ...lists } = QUIET_DAY;
/**
 * Short names for the watched queries. The values have to match the names the engine asks for,
 * since watch looks answers up by them.
 */
const QUERIES = {
  bootstrap: 'mobileSessionBootstrap:getMobileSessionBootstrapV2',
  disputes: 'disputes:listForSession',
  materials: 'materialRequests:listForSession',
  leaves: 'absences:listForWorkerSessionPage',
  announcements: 'workerAnnouncements:listForSession',
  documents: 'workerDocuments:listExpiringForSession',
};
type Source = keyof typeof QUERIES;

/**
 * Answers outlast a single test, so a test that depends on a certain answer has to give it itself.
 */
const answers = new Map<string, unknown>();
const listeners = new Set<() => void>();
/**
 * Without an answer the result is undefined, which stands for a query still loading. A stored
 * Error is thrown when the result is read, as a failed watched query does.
 */
const watch = (name: string): BackendWatch<never> => ({
  localQueryResult() {
    const answer = answers.get(name);
    if (answer instanceof Error) throw answer;
    return answer as never;
  },
  onUpdate(listener) {
    listeners.add(listener);
    return () => listeners.delete(listener);
  },
});

/** The server answers, and the engine deals with it. */
async function answer(change: Partial<Record<Source, unknown>>): Promise<void> {
  // All values are stored before the first listener is called, so that no listener sees half of a
  // change.
  for (const [source, value] of Object.entries(change)) answers.set(QUERIES[source as Source], value);
  await act(async () => {
    // Goes over a copy, because a listener may add or remove listeners while it runs.
    for (const listener of [...listeners]) listener();
  });
  await told();
}

/**
 * The engine works through chains of promises that the test cannot await. Four rounds of reading
 * the feed and yielding to the event loop let them finish. The ids come in the order of the feed.
 */
async function told(): Promise<string[]> {
  for (let step = 0; step < 4; step += 1) {
    await act(async () => {
      await notificationFeed.listNotifications();
      await new Promise(setImmediate);
    });
  }
  return (await notificationFeed.listNotifications()).map(({ id }) => id);
}

const announced = (...ids: string[]) => ({ announcements: ids.map((_id) => ({ _id })) });

beforeAll(async () => {
  // The store loads its saved session by itself. Waiting for that keeps it from overwriting what a
  // test has set.
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
});
beforeEach(async () => {
  await notificationFeed.clearAll();
  jest.spyOn(convex, 'watchQuery').mockImplementation(watch);
  // The tests cause failures on purpose, and these would otherwise fill the output.
  jest.spyOn(console, 'error').mockImplementation();
});
afterEach(() => jest.restoreAllMocks());

test('news come without an answer about leave, and wait for a worker who has to sign in again', async () => {
  signInAs(BOGDAN);
  render(<NotificationEngineHost />);
  // The first answers are the starting point: a1 is already there and is not told, while a2, which
  // comes later, is. The failed query for leave does not hold this up.
  await answer({ bootstrap, ...lists, ...announced('a1'), leaves: new Error('no leave') });
  await answer(announced('a1', 'a2'));
  expect(await told()).toEqual(['announcement:a2#shown']);

  // The announcement a3 arrives while a new sign-in is needed, and is found in the feed once that
  // is over.
  act(() => useAuthStore.setState({ needsReLogin: true }));
  await answer(announced('a1', 'a2', 'a3'));
  act(() => useAuthStore.setState({ needsReLogin: false }));
  expect(await told()).toEqual(['announcement:a3#shown', 'announcement:a2#shown']);
});

test('after any other failure the worker hears what he missed as soon as the server answers again', async () => {
  const refreshSession = jest.fn(async () => true);
  useAuthStore.setState({ refreshSession });
  signInAs(BOGDAN);
  render(<NotificationEngineHost />);
  await answer({ bootstrap, ...lists, ...announced('a1') });
  // Unlike leave, a failed query for disputes stops the news: a2 stays untold until disputes are
  // answered again. The starting point survives the failure, so a1 is not told then either. The
  // code of the error also leads to one renewal of the session.
  await answer({ disputes: Object.assign(new Error('refused'), { data: { code: 'session_revoked' } }) });
  expect(refreshSession).toHaveBeenCalledTimes(1);
  await answer(announced('a1', 'a2'));
  expect(await told()).toEqual([]);
  await answer({ disputes: lists.disputes });
  expect(await told()).toEqual(['announcement:a2#shown']);
});

test('a refused bootstrap has the session renewed like any other watched query', async () => {
  const refreshSession = jest.fn(async () => true);
  useAuthStore.setState({ refreshSession });
  signInAs(BOGDAN);
  render(<NotificationEngineHost />);
  // Here the lists are fine and the bootstrap alone is refused, so the renewal can come from
  // nothing else.
  await answer({ ...lists, bootstrap: Object.assign(new Error('refused'), { data: { code: 'session_superseded' } }) });
  expect(refreshSession).toHaveBeenCalledTimes(1);
});

test('a tapped announcement opens, and is confirmed, also when the token is renewed between the tap and its screen', async () => {
  const confirm = jest.spyOn(singleCalls, 'mutation').mockResolvedValue(null);
  let tap: (tap: NotificationTap) => void = () => undefined;
  // Catches the listener that the host registers, so that the test can tap by calling it. Until
  // then tap does nothing, which is why the host is given time to settle first.
  jest.spyOn(getNotifications()!, 'onTapped').mockImplementation((listener) => {
    tap = listener;
    return () => undefined;
  });
  signInAs(BOGDAN);
  render(<NotificationEngineHost />);
  await told();
  const data = { notifType: 'announcement', notificationId: 'a1', route: '/siguranta' };
  const receipt = { receiptKind: 'worker_announcement', messageId: 'a1' };
  const content = { title: 'Ședință', body: '', data: { ...data, ...receipt } };
  // The tap and the new token follow each other without a pause, so the session changes while the
  // tap is still being dealt with. The confirmation must nevertheless be sent exactly once.
  await act(async () => {
    tap({ notification: { identifier: 'a1', deliveredAt: 1, content }, actionIdentifier: 'default' });
    useAuthStore.setState({ sessionToken: 'renewed' });
  });
  await until(() => expect(confirm).toHaveBeenCalledTimes(1));
  expect(router.push).toHaveBeenCalledWith({ pathname: '/siguranta' });
});
