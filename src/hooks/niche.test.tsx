/*
 * Checks that the vocabulary follows the backend's answer and falls back to that of construction
 * without one. The Convex client's watchQuery is replaced by a fake that records each watch, so
 * the test can set a result and then call the listener. A small component renders one word, which
 * shows what the provider serves at each step.
 */
import { act, render, screen } from '@testing-library/react-native';
import { Text } from 'react-native';
import { convex } from '@/services/foundation/convex';
import { useAuthStore } from '@/store/authStore';
import { NicheProvider, useNiche } from './niche';

/** The backend's side of every watched query, newest last. */
const watches: { name: string; result: () => unknown; tell: () => void; isStopped: boolean }[] = [];

beforeEach(() => {
  jest.spyOn(convex, 'watchQuery').mockImplementation((name) => {
    // An undefined result means that no answer has come yet.
    const watch = { name, result: (): unknown => undefined, tell: () => {}, isStopped: false };
    watches.push(watch);
    return {
      localQueryResult: () => watch.result() as never,
      onUpdate: (listener) => {
        watch.tell = listener;
        return () => {
          watch.isStopped = true;
        };
      },
    };
  });
});

const Noun = () => <Text testID="noun">{useNiche().worker.singular}</Text>;
const noun = () => screen.getByTestId('noun').props.children;

test('the words of the worker’s industry, as long as the backend tells it', () => {
  act(() => useAuthStore.setState({ isAuthenticated: true, sessionToken: 'token' }));
  render(
    <NicheProvider>
      <Noun />
    </NicheProvider>,
  );
  // A session with a token asks nothing, so no watch exists and the default word shows.
  expect(watches).toHaveLength(0);
  expect(noun()).toBe('Muncitor');

  act(() => useAuthStore.setState({ sessionToken: null }));
  // Dropping the token starts the query; the watch can be read only from here on.
  const watch = watches[0]!;
  expect(watch.name).toBe('mobileConfig:getPontajConfigForWorker');
  expect(noun()).toBe('Muncitor');
  const answer = (result: () => unknown) =>
    act(() => {
      // The result is set before the listener is called, so that a read set off by the call finds
      // the new one.
      watch.result = result;
      watch.tell();
    });
  answer(() => ({ businessNiche: 'pensiuni' }));
  expect(noun()).toBe('Personal');
  // A failing query must bring back the default and not leave the word of the previous answer.
  answer(() => {
    throw new Error('the query failed');
  });
  expect(noun()).toBe('Muncitor');
  answer(() => ({ businessNiche: 'curatatorie' }));
  expect(noun()).toBe('Agent');

  // Signing out withdraws the question, which must also end the subscription.
  act(() => useAuthStore.setState({ isAuthenticated: false }));
  expect(noun()).toBe('Muncitor');
  expect(watch.isStopped).toBe(true);
});
