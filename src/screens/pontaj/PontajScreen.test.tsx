/*
 * Makes the tab's content fail to load and follows the restart button through a failed attempt and
 * a second one.
 */
import { act, screen } from '@testing-library/react-native';
import { updates } from '#platform/updates';
import { press, showSignedIn } from '@/components/testing';
import { PontajScreen } from './PontajScreen';

jest.mock('expo-router', () => ({}));
// The factory throws when PontajScreen requires the module, which its loader catches.
jest.mock('./PontajScreenContent', () => {
  throw new Error('a part is missing');
});

test('a screen that cannot be loaded offers a restart, and says when that fails', async () => {
  // Holds the reject of the pending reload, so the busy state can be checked before the attempt
  // fails.
  let fail: (error: Error) => void = () => undefined;
  jest.spyOn(updates, 'reload').mockImplementation(() => new Promise((_, reject) => (fail = reject)));
  await showSignedIn(<PontajScreen />);

  await press('Repornește aplicația');
  expect(screen.getByRole('button', { name: 'Se repornește…' })).toBeDisabled();
  await act(async () => fail(new Error('no updates')));
  expect(screen.getByText(/Repornirea automată nu a reușit/)).toBeOnTheScreen();
  await press('Repornește aplicația');
  expect(screen.queryByText(/Repornirea automată nu a reușit/)).toBeNull();
});
