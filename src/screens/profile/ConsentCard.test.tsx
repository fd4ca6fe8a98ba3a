/*
 * Drives the consent card against the auth store, with clearTrackingConsent replaced in each test.
 * The signed-in render comes first; the granted state and the replaced action are put into the
 * store after it, and the presses then open the question and confirm it. What the worker must be
 * told follows the consent left in the store, not whether the call threw.
 */
import { act, fireEvent, screen } from '@testing-library/react-native';
import { press, showSignedIn } from '@/components/testing';
import { useAuthStore } from '@/store/authStore';
import { ConsentCard } from './ConsentCard';

test('a withdrawal that a full phone could not store counts, and is not told as failed', async () => {
  const clearTrackingConsent = async () => {
    // Consent is cleared before the throw, so the caller gets a rejection although the withdrawal
    // has already taken effect.
    useAuthStore.setState({ hasTrackingConsent: false, trackingConsentAccepted: null });
    throw new Error('full');
  };
  await showSignedIn(<ConsentCard />);
  act(() => useAuthStore.setState({ hasTrackingConsent: true, trackingConsentAccepted: true, clearTrackingConsent }));
  await press('Retrage consimțământul');
  await press('Retrage acordul');
  await screen.findByText(/^Acordul a fost retras/);
  expect(screen.queryByText(/nu a putut fi retras/)).toBeNull();
});

test('a withdrawal that failed says so and can be tried again; while it runs, it runs once', async () => {
  let finish = () => {};
  const clearTrackingConsent = jest
    .fn()
    .mockRejectedValueOnce(new Error('full'))
    .mockImplementation(async () => {
      // The second call hangs until the test calls finish, which gives time to look at the busy
      // state.
      await new Promise<void>((done) => (finish = done));
      useAuthStore.setState({ hasTrackingConsent: false, trackingConsentAccepted: null });
    });
  await showSignedIn(<ConsentCard />);
  act(() => useAuthStore.setState({ hasTrackingConsent: true, trackingConsentAccepted: true, clearTrackingConsent }));
  await press('Retrage consimțământul');
  await press('Retrage acordul');
  await screen.findByText('Acordul nu a putut fi retras. Încearcă din nou.');

  const confirm = screen.getByText('Retrage acordul');
  // Both presses share one act, so the second arrives before the card has re-rendered as busy.
  act(() => {
    fireEvent.press(confirm);
    fireEvent.press(confirm);
  });
  // Closing during a run must not hide the sheet: the busy label is still expected right after.
  await press('Închide');
  screen.getByText('Se retrage…');
  await act(async () => finish());
  screen.getByText(/^Acordul a fost retras/);
  screen.getByText('Neacordat');
  // One rejected call plus one for the double press makes 2; an unguarded second press would make
  // 3.
  expect(clearTrackingConsent).toHaveBeenCalledTimes(2);
});
