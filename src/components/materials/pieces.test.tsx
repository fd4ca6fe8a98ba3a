/*
 * Tests two pieces of the material pages: the catalogue picker inside a small form that holds its
 * value, and the list of stopped work whose retry fails. The picker's search is a promise that the
 * test settles by hand, so answers can arrive in the wrong order. The retry goes through a mocked
 * bridge call that rejects.
 */
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react-native';
import { useState } from 'react';
import { retryThen } from '@/hooks/fieldWork/useFieldStoreRead';
import type { CatalogSearchResult, MaterialPick } from '@/services/materials/catalog';
import { describeQueuedWork } from '@/services/materials/queuedWork';
import { retryMobileAgentRelease1FieldAction } from '@/services/mobileAgent/bridge';
import { CARMEN, signInAs } from '@/services/notifications/testing';
import { OutboxStopped } from '../fieldWork/OutboxStopped';
import { showSignedIn } from '../testing';
import { MaterialCatalogPicker } from './MaterialCatalogPicker';

jest.mock('expo-router', () => ({ router: {} }));
// The rest of the bridge stays real, since only the retry call has to be steered.
jest.mock('@/services/mobileAgent/bridge', () => ({
  ...jest.requireActual('@/services/mobileAgent/bridge'),
  retryMobileAgentRelease1FieldAction: jest.fn(),
}));

const CEMENT = { materialId: 'm1', name: 'Ciment', unit: 'sac' };

/**
 * Holds the resolver of each search under its text. A text is in here only once the picker has
 * really searched for it.
 */
const answers = new Map<string, (result: CatalogSearchResult) => void>();
const search = (_: unknown, text: string) => new Promise<CatalogSearchResult>((answer) => answers.set(text, answer));
let picked: MaterialPick | undefined;

/**
 * Keeps the picker's value as a page would, and copies it to picked on each render so the test can
 * read it from outside.
 */
function Form() {
  const [value, setValue] = useState<MaterialPick>({ name: '', materialId: null, unit: null });
  picked = value;
  return <MaterialCatalogPicker label="Ce + cât" value={value} onChange={setValue} search={search} />;
}

test('the picker shows the answer to the newest name only, and remembers a pick for its owner', async () => {
  const type = (text: string) => fireEvent.changeText(screen.getByLabelText('Ce material?'), text);
  // Types and then waits for the search to start; answering earlier would find no resolver in the
  // map.
  const ask = async (text: string) => {
    type(text);
    await waitFor(() => expect(answers.has(text)).toBe(true));
  };
  await showSignedIn(<Form />);

  // Overtaken by 'var' before any search starts, which is why 'va' is missing from the list of
  // keys checked below.
  type('va');
  await ask('var');
  await act(async () => answers.get('var')!({ kind: 'unavailable' }));
  expect(screen.getByText('Catalogul se caută doar cu internet.')).toBeOnTheScreen();
  await ask('ci');
  await ask('cim');
  await act(async () => answers.get('cim')!({ kind: 'ready', rows: [CEMENT] }));
  // The older search answers last and with no rows. Were it taken, the 'Ciment · sac' row pressed
  // below would be gone.
  await act(async () => answers.get('ci')!({ kind: 'ready', rows: [] }));
  expect([...answers.keys()]).toEqual(['var', 'ci', 'cim']);

  fireEvent.press(screen.getByText('Ciment · sac'));
  expect(picked).toEqual(CEMENT);
  expect(screen.getByText('Din catalogul firmei.')).toBeOnTheScreen();
  type('');
  // Clearing the name drops the link to the catalogue but keeps the unit.
  expect(picked).toEqual({ name: '', materialId: null, unit: 'sac' });
  await screen.findByLabelText('Alege Ciment');
  // The remembered pick belongs to the worker who made it, so another one signing in must not see
  // it.
  act(() => signInAs(CARMEN));
  expect(screen.queryByLabelText('Alege Ciment')).toBeNull();
  await act(async () => undefined);
});

test('the queued work is read again also after a retry that failed', async () => {
  const reload = jest.fn(async () => undefined);
  const action = {
    operationId: 'op',
    actionType: 'material_request',
    payload: {},
    state: 'dead_letter',
    failureDisposition: 'transient_exhausted',
    lastErrorCode: null,
  } as const;
  // Rejects once only, so the reload counted below has to come after a failed retry.
  jest.mocked(retryMobileAgentRelease1FieldAction).mockRejectedValueOnce(new Error('no_session'));
  render(<OutboxStopped actions={[describeQueuedWork(action)]} onRetry={retryThen(reload)} />);
  await act(async () => fireEvent.press(screen.getByText('Retrimite')));
  expect(reload).toHaveBeenCalledTimes(1);
});
