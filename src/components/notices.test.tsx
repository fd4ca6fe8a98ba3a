/*
 * Tests the three kinds of notice a worker sees over a page: toasts, the success overlay and
 * alerts. Time is faked, so each test moves the clock itself and checks that a notice is still
 * there just before its end and gone, with a single callback, after it. The toasts and the overlay
 * report through onDismiss, while an alert resolves the promise of whoever asked for it.
 */
import Ionicons from '@expo/vector-icons/Ionicons';
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { AccessibilityInfo } from 'react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { haptics } from '#platform/haptics';
import { alertService } from '@/services/feedback/alertService';
import { AlertHost } from './AlertHost';
import { SuccessOverlay } from './SuccessOverlay';
import { Toast, ToastContainer } from './Toast';

/**
 * Fixed measures let the provider render its children at once, without waiting for a native
 * layout.
 */
const metrics = { frame: { x: 0, y: 0, width: 360, height: 740 }, insets: { top: 24, right: 0, bottom: 0, left: 0 } };
const inScreen = {
  wrapper: ({ children }: { children: React.ReactNode }) => (
    <SafeAreaProvider initialMetrics={metrics}>{children}</SafeAreaProvider>
  ),
};
/**
 * Inside act, so that state changes set off by the timers are rendered before the next
 * expectation.
 */
const wait = (milliseconds: number) => act(() => jest.advanceTimersByTime(milliseconds));

// Loaded before the first test, so that no icon changes its state for a late font in the middle of
// one.
beforeAll(() => Ionicons.loadFont());
beforeEach(() => {
  jest.useFakeTimers();
});
// Fake timers are put back after each test so that none leaks into the next.
afterEach(() => {
  jest.useRealTimers();
});

describe('a toast', () => {
  // The last column is how long the toast must stay: 4000 ms when no duration is given, otherwise
  // the duration itself.
  test.each([
    ['without a duration', undefined, 4000],
    ['with one of its own', 6000, 6000],
  ])('%s leaves by itself', (_which, duration, stays) => {
    const onDismiss = jest.fn();
    render(<Toast visible type="success" message="Trimis" duration={duration} onDismiss={onDismiss} />, inScreen);
    // For the default this stops at 3950 ms, with the toast still up. The next wait reaches 4350
    // ms, which leaves room for it to move out before onDismiss is counted.
    wait(stays - 50);
    expect(onDismiss).not.toHaveBeenCalled();
    wait(400);
    expect(onDismiss).toHaveBeenCalledTimes(1);
  });

  test('stays until it is closed when its duration is 0', () => {
    const onDismiss = jest.fn();
    render(<Toast visible type="info" message="Fără internet" duration={0} onDismiss={onDismiss} />, inScreen);
    wait(60_000);
    expect(onDismiss).not.toHaveBeenCalled();
    fireEvent.press(screen.getByRole('button', { name: 'Închide' }));
    // The second press lands while the toast is already leaving, and must not dismiss it twice.
    fireEvent.press(screen.getByRole('button', { name: 'Închide' }));
    wait(400);
    expect(onDismiss).toHaveBeenCalledTimes(1);
  });

  test('runs its action in place of a close button, then leaves, and only that one', () => {
    // One list takes both the action and the dismissed ids, so their order is checked as well.
    const done: string[] = [];
    const toasts = [
      {
        id: 'toast-1',
        type: 'error',
        message: 'GPS oprit',
        action: { label: 'Setări', onPress: () => done.push('action') },
      },
      { id: 'toast-2', type: 'warning', message: 'Baterie', duration: 0 },
    ] as const;
    render(<ToastContainer toasts={toasts} onDismiss={(id) => done.push(id)} />, inScreen);
    fireEvent.press(screen.getByRole('button', { name: 'Setări' }));
    wait(400);
    expect(done).toEqual(['action', 'toast-1']);
    // The one close button is that of 'toast-2': a toast with an action has none. Its duration of
    // 0 also keeps its id out of the list above.
    expect(screen.getAllByRole('button', { name: 'Închide' })).toHaveLength(1);
  });
});

describe('the success overlay', () => {
  const tap = () => fireEvent.press(screen.getByLabelText('Apasă pentru a continua'));

  test('leaves by itself, or once after two taps', () => {
    const onDismiss = jest.fn();
    const { rerender } = render(<SuccessOverlay visible type="check-out" onDismiss={onDismiss} />, inScreen);
    // The two waits put the overlay's own end between 2690 and 2710 ms.
    wait(2690);
    expect(onDismiss).not.toHaveBeenCalled();
    wait(20);
    expect(onDismiss).toHaveBeenCalledTimes(1);
    // Hidden and shown again to start a second showing; the same mock goes on counting, so the two
    // taps may add only one to the call from before.
    rerender(<SuccessOverlay visible={false} type="check-out" onDismiss={onDismiss} />);
    rerender(<SuccessOverlay visible type="check-out" onDismiss={onDismiss} />);
    tap();
    tap();
    wait(250);
    expect(onDismiss).toHaveBeenCalledTimes(2);
  });

  test('does not close the next message with what is left of the last one', () => {
    const onDismiss = jest.fn();
    const overlay = (visible: boolean, subtitle: string) => (
      <SuccessOverlay visible={visible} type="check-out" subtitle={subtitle} onDismiss={onDismiss} />
    );
    const { rerender } = render(overlay(true, 'first'), inScreen);
    tap();
    // Hides the overlay 100 ms after the tap, while the first message may still be closing.
    wait(100);
    rerender(overlay(false, 'first'));
    rerender(overlay(true, 'second'));
    // Well short of the 2690 ms for which a message stays by itself, so a call in this time could
    // come only from the first one.
    wait(1000);
    expect(onDismiss).not.toHaveBeenCalled();
    expect(screen.getByText('second')).toBeTruthy();
  });

  test('closes at once for a worker who wants less motion', async () => {
    // Two answers are queued, because the setting can be asked for more than once while the
    // overlay renders.
    jest.mocked(AccessibilityInfo.isReduceMotionEnabled).mockResolvedValueOnce(true).mockResolvedValueOnce(true);
    const onDismiss = jest.fn();
    render(<SuccessOverlay visible type="check-in" onDismiss={onDismiss} />, inScreen);
    // Moves no time, but lets the promise with the setting resolve before the tap. Without it the
    // overlay would not know yet that less motion is wanted.
    await act(() => jest.advanceTimersByTimeAsync(0));
    tap();
    // No wait after the tap: with less motion there is no closing animation to sit out.
    expect(onDismiss).toHaveBeenCalledTimes(1);
  });

  test('shakes the phone once an entry, unless told not to', () => {
    const felt = jest.spyOn(haptics, 'notification').mockImplementation();
    const { unmount } = render(<SuccessOverlay visible type="level-up" />, inScreen);
    wait(1000);
    unmount();
    render(<SuccessOverlay visible type="level-up" hapticFeedback={false} />, inScreen);
    // One call over both renders: the first shakes once although a second passes, the other not at
    // all.
    expect(felt.mock.calls).toEqual([['success']]);
    felt.mockRestore();
  });
});

test('alerts wait for one another, and tell who asked which button was pressed', async () => {
  render(<AlertHost />, inScreen);
  const answers: unknown[] = [];
  act(() => {
    // Both are asked for in the same act, so the second has to queue behind the first.
    alertService.show({ title: 'Eroare', message: 'Fără internet' }).then((answer) => answers.push(['first', answer]));
    alertService
      .show({ title: 'Cameră', buttons: ['Nu acum', 'Permite'] })
      .then((answer) => answers.push(['second', answer]));
  });
  expect(screen.queryByText('Cameră')).toBeNull();
  fireEvent.press(screen.getByRole('button', { name: 'OK' }));
  fireEvent.press(screen.getByRole('button', { name: 'Permite' }));
  // The answers arrive through promises, which need a turn to run even though no time has to pass.
  await act(() => jest.advanceTimersByTimeAsync(0));
  expect(screen.queryByRole('button')).toBeNull();
  // An answer is the index of the button pressed: 'OK', shown when no buttons are named, is 0, and
  // 'Permite' is 1 of its pair.
  expect(answers).toEqual([
    ['first', 0],
    ['second', 1],
  ]);
});
