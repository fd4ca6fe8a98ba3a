/*
 * Drives the notification screen with one feed of three entries: two announcements and one
 * decision. The router and the backend's watched query are replaced, while the feed service, the
 * store and the rows are the real ones. The steps build on each other: all unread, one hour later,
 * one opened, then all marked read.
 */
import Ionicons from '@expo/vector-icons/Ionicons';
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { router } from 'expo-router';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { singleCalls } from '@/services/foundation/callNow';
import { convex } from '@/services/foundation/convex';
import { notificationFeed } from '@/services/notifications';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { NotificariScreen } from './NotificariScreen';

jest.mock('expo-router', () => ({ router: { push: jest.fn() }, Redirect: 'Redirect' }));
/** The backend says nothing: the test's process would go on trying to reach it. */
jest
  .spyOn(convex, 'watchQuery')
  .mockReturnValue({ onUpdate: () => () => undefined, localQueryResult: () => undefined });

const announcement = (messageId: string, body: string) => ({
  ...{ id: messageId, type: 'announcement', title: `Anunț ${messageId}`, body, accent: 'blue' as const },
  receiptTarget: { kind: 'worker_announcement' as const, messageId },
});
const metrics = { frame: { x: 0, y: 0, width: 390, height: 800 }, insets: { top: 0, left: 0, right: 0, bottom: 0 } };
/**
 * A text without a line limit counts as opened. getByText throws unless exactly one element has
 * the text, so the bodies must differ from each other.
 */
const isShort = (text: string) => screen.getByText(text).props.numberOfLines !== undefined;

beforeAll(async () => {
  await Ionicons.loadFont();
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
});

test('an announcement is short until it is opened, and what was seen is confirmed to the office', async () => {
  const confirmed = jest.spyOn(singleCalls, 'mutation').mockResolvedValue(null);
  signInAs(BOGDAN);
  // Title and body are equal, so the row drops the body and the text is found once, not twice.
  const decision = { id: 'd', type: 'dispute_resolved', title: 'Răspuns', body: 'Răspuns' };
  await notificationFeed.appendNotifications([
    announcement('a', 'Mâine'),
    announcement('b', 'Luni'),
    { ...decision, route: '/contestatii', accent: 'green' },
  ]);
  render(
    <SafeAreaProvider initialMetrics={metrics}>
      <NotificariScreen />
    </SafeAreaProvider>,
  );
  await screen.findByText('Mâine');
  expect([isShort('Mâine'), isShort('Luni')]).toEqual([true, true]);
  expect(screen.getAllByText('Răspuns')).toHaveLength(1);
  expect(screen.getAllByText('acum')).toHaveLength(3);
  // 3,600,000 ms is one hour, enough for the minute clock to take all three rows past "acum".
  await act(() => phone.time.advance(3_600_000));
  expect(screen.queryAllByText('acum').length).toBe(0);

  await act(() => fireEvent.press(screen.getByText('Mâine')));
  await screen.findByText('Mai devreme');
  expect(router.push).toHaveBeenCalledWith({ pathname: '/notificari' });
  expect([isShort('Mâine'), isShort('Luni')]).toEqual([false, true]);

  await act(() => fireEvent.press(screen.getByText('Toate citite')));
  await screen.findByText('Mai devreme');
  expect(screen.queryByText('Nou')).toBeNull();
  expect(screen.queryByText('Toate citite')).toBeNull();
  // Both are read now, but only an announcement loses its limit; the decision has no receiptTarget
  // and keeps two lines.
  expect([isShort('Luni'), isShort('Răspuns')]).toEqual([false, true]);
  // "b" was never pressed, yet it is expected after "a". The decision must add no call, or the
  // list would have a third entry.
  expect(confirmed.mock.calls.map(([, args]) => args?.announcementId)).toEqual(['a', 'b']);
});
