/*
 * Tests the block of a task's materials against a mocked server call, from the first load through
 * a renewed session and changes of task to a lost network. The mock looks up its answer in rows by
 * the name of the query, at the time of the call, so a test can swap the rows before it renders.
 */
import { phone } from '@simulator/testing/phone';
import { act, screen } from '@testing-library/react-native';
import { singleCalls } from '@/services/foundation/callNow';
import { useAuthStore } from '@/store/authStore';
import { showSignedIn } from '../testing';
import { LucrareMaterialsBlock } from './LucrareMaterialsBlock';

/**
 * The request's text is expected to show the 20 asked for, not the 5 approved, and moreLines
 * becomes "și încă 2".
 */
const request = {
  ...{ requestId: 'r', status: 'rejected', rejectionReason: 'avem', taskId: 'zid' },
  ...{ lines: [{ materialName: 'Ciment', quantity: 20, quantityApproved: 5, unit: 'sac' }], moreLines: 2 },
};
/**
 * Quantities in thousandths: 2500 reads as 2,5 and the shortfall of 500 as 0,5.
 */
const use = {
  ...{ declarationId: 'd', state: 'pending_reconciliation', shortfallMilli: 500, taskId: 'zid' },
  ...{ materialName: 'Var', quantityMilli: 2500, unit: 'sac' },
};

let rows: Record<string, object[]>;
beforeEach(() => {
  rows = { 'materialPhone:listMyRequestsForSession': [request], 'materialPhone:listMyConsumptionForSession': [use] };
  jest.spyOn(singleCalls, 'query').mockImplementation(async (name) => ({ rows: rows[name] }) as never);
});
// The network is shared by the tests, so it is connected again even if one fails while it is off.
afterEach(() => phone.network.connect());

const block = (taskId: string) => <LucrareMaterialsBlock taskId={taskId} />;
const turnTo = async (taskId: string) => {
  screen.rerender(block(taskId));
  // Lets the promises that the new task started settle inside act.
  await act(async () => undefined);
};

test('a task shows its own material, and never that of the task before, also without a network', async () => {
  await showSignedIn(block('zid'));
  await screen.findByText('20 de saci ciment și încă 2');
  for (const text of ['Respinsă: avem', 'Am folosit 2,5 saci var', 'Așteaptă stoc: lipsesc 0,5 saci']) {
    screen.getByText(text);
  }
  act(() => useAuthStore.setState({ sessionToken: 'renewed' }));
  // Read at once, without waiting: a renewed token must not blank the rows already shown.
  screen.getByText('Respinsă: avem');
  await turnTo('tavan');
  await screen.findByText('Nimic cerut sau folosit încă pentru lucrarea asta.');
  await turnTo('zid');
  await screen.findByText('Respinsă: avem');
  phone.network.disconnect();
  await turnTo('tavan');
  // The whole card is gone, not just its rows: offline, neither the rows of "zid" nor the note
  // that nothing was asked for may stand under "tavan".
  expect(screen.queryByText('Materiale pentru lucrare')).toBeNull();
});

test('a server that does not tell the tasks leaves nothing to show', async () => {
  for (const name of Object.keys(rows)) rows[name] = rows[name]!.map((row) => ({ ...row, taskId: undefined }));
  await showSignedIn(block('zid'));
  // Without this wait the check would also pass just because no answer had come yet.
  await act(async () => undefined);
  expect(screen.queryByText('Materiale pentru lucrare')).toBeNull();
});
