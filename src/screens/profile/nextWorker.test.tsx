/*
 * Withdraws the consent as one worker, signs in another on the same mounted screen, and checks
 * that the first one's message of success is gone.
 */
import { act, screen } from '@testing-library/react-native';
import { press, showSignedIn } from '@/components/testing';
import { CARMEN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { PrivacyScreen } from './PrivacyScreen';

jest.mock('expo-router', () => ({ router: {} }));

test('nobody reads that he has withdrawn an agreement which was another’s', async () => {
  await showSignedIn(<PrivacyScreen />);
  const agreed = {
    hasTrackingConsent: true,
    trackingConsentAccepted: true,
    // It is enough that this resolves: the withdrawal counts as done when the call does not
    // reject, even though the store keeps its flags.
    clearTrackingConsent: async () => undefined,
  };
  act(() => useAuthStore.setState(agreed));
  await press('Retrage consimțământul');
  await press('Retrage acordul');
  await screen.findByText(/^Acordul a fost retras/);
  await act(async () => signInAs(CARMEN));
  expect(screen.queryByText(/^Acordul a fost retras/)).toBeNull();
});
