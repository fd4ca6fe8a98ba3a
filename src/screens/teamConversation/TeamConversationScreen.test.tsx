/*
 * Renders the team screen over a faked live query. Going back has to leave an open team before it
 * leaves the screen, and a lost network has to be told without offering a retry. Both tests
 * replace watchQuery, whose localQueryResult stands for the server's answer.
 */
import { phone } from '@simulator/testing/phone';
import { act, screen } from '@testing-library/react-native';
import { router } from 'expo-router';
import { press, showSignedIn } from '@/components/testing';
import { useBackendConnected } from '@/hooks/useBackendConnected';
import { offerBackKey } from '@/platform/simulated/backKey';
import { convex } from '@/services/foundation/convex';
import { TeamConversationScreen } from './TeamConversationScreen';

jest.mock('expo-router', () => ({
  router: { back: jest.fn(), canGoBack: () => true },
  useLocalSearchParams: () => ({}),
}));
jest.mock('@/hooks/useBackendConnected', () => ({ useBackendConnected: jest.fn(() => true) }));
jest.mock('@/services/mobileAgent/bridge', () => ({ listMobileAgentRelease1TeamReplies: async () => [] }));

test.each<[string, () => unknown]>([
  ['arrow', () => press('Înapoi')],
  ['phone’s key', () => act(() => expect(offerBackKey()).toBe(true))],
])('from a team’s messages the %s leads to the teams, and from there out', async (_, goBack) => {
  // The mocked router is shared by both rows, so a call from the first would be counted in the
  // second.
  jest.mocked(router.back).mockClear();
  const answer = { page: [{ id: 'zidari', title: 'Zidarii' }], isDone: true };
  jest.spyOn(convex, 'watchQuery').mockImplementation((name) => ({
    // Only the list of teams is answered. The opened team's messages stay undefined, so its
    // heading has to come from the tapped row.
    localQueryResult: () => (name.includes('listChannels') ? answer : undefined) as never,
    onUpdate: () => () => undefined,
  }));
  await showSignedIn(<TeamConversationScreen />);
  await press('Zidarii');
  screen.getByRole('header', { name: 'Zidarii' });
  await goBack();
  screen.getByRole('header', { name: 'Echipele mele' });
  expect(router.back).not.toHaveBeenCalled();
  await goBack();
  expect(router.back).toHaveBeenCalledTimes(1);
});

test('without a network the teams are waited for, and nothing else is wrong', async () => {
  jest
    .spyOn(convex, 'watchQuery')
    .mockReturnValue({ localQueryResult: () => undefined, onUpdate: () => () => undefined });
  // The hook is mocked to answer true, so disconnecting the phone would not change it.
  jest.mocked(useBackendConnected).mockReturnValue(false);
  phone.network.disconnect();
  await showSignedIn(<TeamConversationScreen />);
  await screen.findByText(/^Fără internet/);
  // The retry button comes with an error text, and being offline must not produce one.
  expect(screen.queryByText('Reîncearcă')).toBeNull();
});
