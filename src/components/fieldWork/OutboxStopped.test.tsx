/*
 * Checks how stopped entries are listed, retried and offered for correction. The tests cover the
 * three ways of showing them: full cards, one folded line, and brief cards. Retries use promises
 * that the test rejects by hand or leaves open, so the state in between can be looked at.
 */
import { act, fireEvent, render, screen } from '@testing-library/react-native';
import { OutboxStopped } from './OutboxStopped';

// An empty router is enough, as these tests check the buttons for refused entries without
// following them anywhere.
jest.mock('expo-router', () => ({ router: {} }));

/**
 * The id doubles as the name, so one argument gives each card both its key and the text to look
 * for.
 */
const stopped = (operationId: string) =>
  ({
    operationId,
    title: 'Ore la utilaj',
    name: operationId,
    state: 'dead_letter',
    failureDisposition: 'transient_exhausted',
    lastErrorCode: null,
  }) as const;

test('one retry at a time, and after a failed one the buttons are free again', async () => {
  // Replaced by the promise's own reject once a retry begins, which lets the test choose when it
  // fails.
  let fail = (_: Error) => {};
  const onRetry = jest.fn(
    () =>
      new Promise((_, reject) => {
        fail = reject;
      }),
  );
  render(<OutboxStopped actions={[stopped('a'), stopped('b')]} onRetry={onRetry} />);
  // The second card is pressed, so the changed label and the id passed on must be those of 'b'.
  fireEvent.press(screen.getAllByText('Retrimite')[1]!);
  expect(screen.getByRole('button', { name: 'Se retrimite…' })).toBeDisabled();
  expect(screen.getByRole('button', { name: 'Retrimite' })).toBeDisabled();
  // The rejection must be swallowed by the component; both buttons come back only after the
  // promise has settled.
  await act(async () => fail(new Error('no_session')));
  expect(screen.getAllByRole('button', { name: 'Retrimite', disabled: false })).toHaveLength(2);
  expect(onRetry.mock.calls).toEqual([['b']]);
});

test('among other things it is one line, which opens what was refused and what can be done', () => {
  // A permanent failure brings the choices to correct or remove, where the exhausted one brings a
  // retry.
  const refused = { ...stopped('Macara'), failureDisposition: 'permanent' } as const;
  render(<OutboxStopped isFolded actions={[refused, stopped('b')]} />);
  expect(screen.queryByText('Macara')).toBeNull();
  // The count covers both actions, although only one was refused.
  fireEvent.press(screen.getByRole('button', { name: '2 nu s-au trimis', expanded: false }));
  screen.getByText('Macara');
  screen.getByRole('button', { name: 'Corectează și trimite din nou' });
  screen.getByRole('button', { name: 'Scoate de pe telefon: Ore la utilaj · Macara' });
});

test('told in short it is read as its title and state, and a new try leaves the buttons their words', () => {
  // This promise never settles, which holds the card in the middle of its retry. The name is still
  // drawn but left out of the spoken label.
  render(<OutboxStopped isBrief actions={[stopped('Nisip')]} onRetry={() => new Promise(() => undefined)} />);
  expect(screen.getByLabelText(/^Ore la utilaj\. Reîncercare necesară\. /)).toHaveTextContent(/Nisip/);
  fireEvent.press(screen.getByRole('button', { name: 'Retrimite' }));
  // Full cards change the label to 'Se retrimite…'; a brief one is only disabled.
  screen.getByRole('button', { name: 'Retrimite', disabled: true });
});
