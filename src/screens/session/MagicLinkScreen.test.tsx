/*
 * Opens one link three times against a stubbed loginWithToken: twice for the worker it signed in,
 * and once after a colleague has signed in on the phone.
 */
import { act, render, screen, waitFor } from '@testing-library/react-native';
import { Phone } from '@/components/testing';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { MagicLinkScreen } from './MagicLinkScreen';

const mockReplace = jest.fn();
jest.mock('expo-router', () => ({
  router: { replace: (route: string) => mockReplace(route) },
  useLocalSearchParams: () => ({ token: 'link-of-bogdan' }),
}));

test('a link that was accepted leads only its own worker on, and nobody who has signed in since', async () => {
  // Waits for the store's own start, which could otherwise finish later and overwrite the sign-in
  // of the test.
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  const loginWithToken = jest.fn(async () => {
    signInAs(BOGDAN);
    return { success: true };
  });
  useAuthStore.setState({ loginWithToken });
  // waysOn is the running total of route changes, not the number for this opening.
  const open = async (waysOn: number) => {
    render(<MagicLinkScreen />, { wrapper: Phone });
    await waitFor(() => expect(mockReplace).toHaveBeenCalledTimes(waysOn));
    screen.unmount();
  };
  await open(1);
  await open(2);
  // The second opening led on without a second request.
  expect(loginWithToken).toHaveBeenCalledTimes(1);

  // Another session is current now, so the remembered acceptance no longer counts: the link is
  // sent again, refused, and leads nowhere.
  act(() => signInAs(CARMEN));
  loginWithToken.mockResolvedValue({ success: false });
  render(<MagicLinkScreen />, { wrapper: Phone });
  await screen.findByTestId('magic-link-error');
  expect(mockReplace).toHaveBeenCalledTimes(2);
});
