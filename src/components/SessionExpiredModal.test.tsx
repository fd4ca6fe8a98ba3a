/*
 * Checks when the expired-session dialog can be put off, and that signing in again logs out once
 * before it closes. The dialog is drawn with the real visibility service and auth store; only
 * logout is replaced, by a promise that the test settles itself.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { Modal } from 'react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { routeVisibilityService } from '@/services/foundation/routeVisibilityService';
import { useAuthStore } from '@/store/authStore';
import { SessionExpiredModal } from './SessionExpiredModal';

/**
 * With these the provider draws its children at once, without waiting for the phone to measure
 * itself.
 */
const metrics = { frame: { x: 0, y: 0, width: 390, height: 844 }, insets: { top: 0, left: 0, right: 0, bottom: 0 } };

/**
 * Hiding keeps the component mounted with visible false, so the tests see it give its slot back
 * without being removed.
 */
function show(props: { visible?: boolean; canDismiss?: boolean; criticalUnsyncedCount?: number } = {}) {
  const onDismiss = jest.fn();
  const dialog = (visible: boolean) => (
    <SafeAreaProvider initialMetrics={metrics}>
      <SessionExpiredModal {...props} visible={visible} onDismiss={onDismiss} />
    </SafeAreaProvider>
  );
  const { rerender } = render(dialog(true));
  return { onDismiss, hide: () => rerender(dialog(false)) };
}

const topDialog = () => routeVisibilityService.getSnapshot().topDialogId;

// Two means that the button and the Back request each got through. A single unsent record stops
// both, even where putting off is allowed.
test.each([
  [true, 0, 2],
  [true, 1, 0],
  [false, 0, 0],
  [false, 3, 0],
])(
  'where putting it off is allowed: %p, with %d unsent records, it is put off %d times',
  (canDismiss, count, times) => {
    const { onDismiss, hide } = show({ canDismiss, criticalUnsyncedCount: count });
    expect(topDialog()).toBe('session_expired');
    fireEvent.press(screen.getByText('Mai târziu'));
    screen.UNSAFE_getByType(Modal).props.onRequestClose?.();
    expect(onDismiss).toHaveBeenCalledTimes(times);
    expect(Boolean(screen.queryByText(`Ai ${count} pontaje critice`, { exact: false }))).toBe(!canDismiss);
    hide();
    expect(topDialog()).toBeNull();
  },
);

test('the new sign-in ends the session once, keeps what is on the phone, and then closes the dialog', async () => {
  // Filled in when logout is called. Until then the sign-out stays open, so the second press lands
  // in the middle of it.
  let end = () => {};
  const logout = jest.fn(
    () =>
      new Promise<void>((done) => {
        end = done;
      }),
  );
  act(() => useAuthStore.setState({ logout }));
  const { onDismiss } = show({ canDismiss: false, criticalUnsyncedCount: 2 });
  fireEvent.press(screen.getByText('Autentificare'));
  fireEvent.press(screen.getByText('Autentificare'));
  expect(logout.mock.calls).toEqual([[{ keepLocalData: true }]]);
  expect(onDismiss).not.toHaveBeenCalled();
  await act(async () => end());
  expect(onDismiss).toHaveBeenCalledTimes(1);
});
