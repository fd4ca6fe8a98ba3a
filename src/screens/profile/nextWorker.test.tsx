import { act, screen } from '@testing-library/react-native';
import { press, showSignedIn } from '@/components/testing';
import { CARMEN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { PrivacyScreen } from './PrivacyScreen';
import { ProfileScreen } from './ProfileScreen';

jest.mock('expo-router', () => ({ router: {} }));

const handToCarmen = () => act(async () => signInAs(CARMEN));

test('what a worker has opened on his profile does not cover the screens of the next one', async () => {
  await showSignedIn(<ProfileScreen />);
  await press('Ies din cont');
  screen.getByText('Ieși din cont?');
  await handToCarmen();
  expect(screen.queryByText('Ieși din cont?')).toBeNull();
});

test('nobody reads that he has withdrawn an agreement which was another’s', async () => {
  await showSignedIn(<PrivacyScreen />);
  const agreed = {
    hasTrackingConsent: true,
    trackingConsentAccepted: true,
    clearTrackingConsent: async () => undefined,
  };
  act(() => useAuthStore.setState(agreed));
  await press('Retrage consimțământul');
  await press('Retrage acordul');
  await screen.findByText(/^Acordul a fost retras/);
  await handToCarmen();
  expect(screen.queryByText(/^Acordul a fost retras/)).toBeNull();
});
