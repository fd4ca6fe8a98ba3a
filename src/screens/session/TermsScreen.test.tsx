/*
 * Checks that a link inside an opened section of the terms goes away once hasTrackingConsent turns
 * false in the auth store, while the section itself stays open.
 */
import { act, screen } from '@testing-library/react-native';
import { press, showSignedIn } from '@/components/testing';
import { useAuthStore } from '@/store/authStore';
import { TermsScreen } from './TermsScreen';

jest.mock('expo-router', () => ({ router: {} }));

test('no link leads whoever has yet to choose back to his choice', async () => {
  await showSignedIn(<TermsScreen />);
  await press('5 · Drepturile tale (GDPR)');
  const link = () => screen.queryByRole('link', { name: 'Confidențialitate GPS' });
  expect(link()).not.toBeNull();
  act(() => useAuthStore.setState({ hasTrackingConsent: false }));
  expect(link()).toBeNull();
});
