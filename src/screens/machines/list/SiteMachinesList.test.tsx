/*
 * Renders the machine list for a signed-in chief and checks what stays on the screen when the
 * server's answer is incomplete or fails. Commands are placed straight into the pending store and
 * the server's answers come from a spy on `singleCalls.query`, so the list's own reading code runs
 * in between.
 */
import '@simulator/testing/phone';
import { act, fireEvent, screen } from '@testing-library/react-native';
import { NavigationContext } from 'expo-router/react-navigation';
import { press, showSignedIn } from '@/components/testing';
import type { SiteMachineCommand } from '@/services/fieldWork/machines/command';
import { siteMachinePendingCommands } from '@/services/fieldWork/machines/pendingCommands';
import { singleCalls } from '@/services/foundation/callNow';
import { BOGDAN } from '@/services/notifications/testing';
import { SiteMachinesList } from './SiteMachinesList';

jest.mock('expo-router', () => ({ router: {} }));

const chief = { companyId: BOGDAN.companyId, workerId: BOGDAN.workerId };
/**
 * The name equals the id, so a text found on the screen tells which machine it belongs to.
 */
const rowOf = (equipmentId: string) => ({ equipmentId, name: equipmentId, projectName: 'Bloc', custody: 'unassigned' });

/**
 * Stores an hours command as if it had been written and not yet confirmed. The machine's id
 * doubles as operation id and idempotency key, which keeps the commands in a test distinct.
 */
async function keepHours(owner: typeof chief, equipmentId: string, hoursUsed: number): Promise<void> {
  const scope = { ...owner, equipmentId };
  const identity = { operationId: equipmentId, idempotencyKey: equipmentId };
  const payload = { occurredAt: 1, hoursUsed };
  const command: SiteMachineCommand = {
    ...{ ...scope, ...identity, payload },
    ...{ version: 1, projectId: 's', door: 'hours', confirmation: null },
  };
  await siteMachinePendingCommands.prepare(scope, command);
}

test('hours that were written without a network stay in sight, also after their machine has left the site', async () => {
  await keepHours(chief, 'mixer:2', 7);
  await keepHours(chief, 'digger', 5);
  await keepHours({ ...chief, workerId: 'another' }, 'crane', 3);
  // Only the digger is still listed, so the mixer's hours have no row to take a name from.
  jest.spyOn(singleCalls, 'query').mockResolvedValue({ kind: 'ready', partial: false, rows: [rowOf('digger')] });
  const open = jest.fn();
  await showSignedIn(<SiteMachinesList onOpen={open} />);
  await screen.findByText('digger');
  // The mixer is found by its 7 hours and the digger by its name, because the detail text differs
  // between listed and unlisted machines. The `s` flag lets `.*` run across the line breaks in
  // that text.
  await press(/Notez orele.*Ore: 7/s);
  await press(/Notez orele.*digger/s);
  expect(open.mock.calls).toEqual([['mixer:2'], ['digger']]);
  // The 3 hours belong to another worker of the same company and must not show up for this one.
  expect(screen.queryAllByText(/Ore: 3/)).toHaveLength(0);
});

test('machines that could not be read again stay in sight and are called so, until they are asked for once more', async () => {
  const failure = 'Lista nu a putut fi actualizată. Încearcă din nou.';
  const list = { kind: 'ready', partial: false, rows: [rowOf('digger')] };
  const query = jest.spyOn(singleCalls, 'query').mockResolvedValue(list);
  const page = (isFocused: boolean) => (
    <NavigationContext value={{ isFocused: () => isFocused, addListener: () => () => undefined } as never}>
      <SiteMachinesList onOpen={jest.fn()} />
    </NavigationContext>
  );
  await showSignedIn(page(true));
  await screen.findByText('digger');
  query.mockRejectedValue(new Error('Server Error'));
  // Losing the focus and getting it back triggers the second read, which now fails.
  for (const isFocused of [false, true]) screen.rerender(page(isFocused));
  await screen.findByText(failure);
  screen.getByText('digger');

  // The promise is held open so the test can look at the screen during the retry: the warning must
  // be gone already while the old row is still there.
  let answer = (_: typeof list) => {};
  query.mockReturnValue(new Promise<never>((resolve) => (answer = resolve as never)));
  fireEvent.press(screen.getByRole('button', { name: 'Încearcă din nou' }));
  expect(screen.queryByText(failure)).toBeNull();
  screen.getByText('digger');
  // Only now does the retry finish, and its new row replaces the old one.
  await act(async () => answer({ ...list, rows: [rowOf('crane')] }));
  await screen.findByText('crane');
});
