/*
 * Renders the whole leave screen for a signed-in worker against a backend made of two spies:
 * single mutations stay unanswered unless a test rejects them, and absence queries answer with
 * whatever rows holds at that moment. What the worker presses goes through the draft service and
 * the submission queue on the simulated phone, so the tests check both the texts on screen and
 * what is stored. beforeEach puts a filled draft in place and drains the queue, and the tests rely
 * on both.
 */
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, screen, waitFor } from '@testing-library/react-native';
import { router } from 'expo-router';
import { backKey } from '#platform/backKey';
import { press, showSignedIn, waitUntilGone } from '@/components/testing';
import { singleCalls } from '@/services/foundation/callNow';
import { convex } from '@/services/foundation/convex';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { backendIsSilent } from '@/services/foundation/silence';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { pendingSubmissionsService as queue } from '@/services/submissions';
import { emptyLeaveDraft, leaveDraftService } from '@/services/submissions/leaveDraftService';
import { ConcediiScreen } from './ConcediiScreen';

jest.mock('expo-router', () => ({
  router: { canGoBack: () => true, back: jest.fn(), navigate: jest.fn() },
  Redirect: 'Redirect',
}));

/**
 * Months count from 0, so this is 1 to 20 March. Noon UTC keeps the same calendar day for a phone
 * some hours east or west of it.
 */
const PERIOD = { type: 'CO', startDate: Date.UTC(2027, 2, 1, 12), endDate: Date.UTC(2027, 2, 20, 12) };
const DAYS = { startDate: '2027-03-10', endDate: '2027-03-12' };
let rows: object[] | Error;

jest.spyOn(singleCalls, 'mutation').mockReturnValue(new Promise(() => undefined));
jest.spyOn(convex, 'watchQuery').mockImplementation((name) => ({
  onUpdate: () => () => undefined,
  localQueryResult() {
    if (!name.startsWith('absences:')) return undefined;
    if (rows instanceof Error) throw rows;
    return { page: rows, isDone: true, continueCursor: '' } as never;
  },
}));

const report = jest.spyOn(errorReportingService, 'captureException');

beforeEach(async () => {
  report.mockClear();
  rows = [];
  // Faults go first: a write fault left over would keep the draft below from being stored.
  phone.storage.setFaults([]);
  await leaveDraftService.save(BOGDAN, { ...emptyLeaveDraft(), ...DAYS });
  for (const type of ['leave_request', 'leave_withdrawal'] as const) await queue.drain(type, async () => undefined);
});

test('a request that the backend does not answer waits on the phone, holds nobody, and is its worker’s alone', async () => {
  await showSignedIn(<ConcediiScreen />);
  await press('Trimite cererea');
  await screen.findByText('O cerere pe telefon');
  // The first press has emptied the form, so the second finds no days and asks for them rather
  // than sending the request twice.
  await press('Trimite cererea');
  screen.getByText('Alege prima și ultima zi, în ordine.');
  expect(screen.queryByText(/Cererea a fost trimisă|Nicio cerere/)).toBeNull();
  for (const end of [/^Prima zi/, /^Ultima zi/]) {
    await press(end);
    await press(/^15 \S+ \d{4}$/);
  }
  await waitUntilGone(() => screen.queryAllByText('Alege prima și ultima zi, în ordine.'));

  act(() => signInAs(CARMEN));
  await screen.findByRole('button', { name: 'Trimite cererea', disabled: false });
  screen.getByText('Nicio cerere înregistrată');
});

test('a request that the server refuses is not said to be on its way, and its correction takes its place', async () => {
  const refusal = Object.assign(new Error('refused'), { data: { code: 'absence_overlap' } });
  // One refusal is for the first request, the other for its correction; a further call would get
  // the unanswered promise again.
  jest.mocked(singleCalls.mutation).mockRejectedValueOnce(refusal).mockRejectedValueOnce(refusal);
  await showSignedIn(<ConcediiScreen />);
  await press('Trimite cererea');
  await screen.findByText(/^Serverul a refuzat-o/);
  expect(screen.queryByText(/Așteaptă trimiterea/)).toBeNull();
  screen.getByText('O cerere pe telefon');
  screen.getByText('Reîncearcă trimiterea');
  expect(await queue.list('leave_request')).toHaveLength(1);
  expect(screen.queryByText('În locul celei refuzate')).toBeNull();
  await press('Corectează și trimite din nou');
  await screen.findByText('În locul celei refuzate');
  fireEvent.press(screen.getByText('Concediu medical'));
  await press('Trimite cererea');
  // One CM entry and nothing else: the correction has replaced the refused request, not joined it
  // in the queue.
  await waitFor(async () =>
    expect((await queue.list('leave_request')).map(({ payload }) => payload.type)).toEqual(['CM']),
  );
  await screen.findByText(/^Serverul a refuzat-o/);
  await press(/^Scoate de pe telefon/);
  await press('Păstrează');
  expect(await queue.list('leave_request')).toHaveLength(1);
  await press(/^Scoate de pe telefon/);
  await press('Da, șterge');
  await waitFor(async () => expect(await queue.list('leave_request')).toEqual([]));
  expect(screen.queryByText(/^Serverul a refuzat/)).toBeNull();
});

test('no last day lies before the first', async () => {
  await showSignedIn(<ConcediiScreen />);
  await press(/^Prima zi/);
  await press('15 martie 2027');
  // The stored draft ran from 10 to 12 March. With the 15th as first day its old last day would
  // come too early, so the field is back to asking for a date.
  await press('Ultima zi: Alege data');
  screen.getByRole('button', { name: '14 martie 2027', disabled: true });
  await press('15 martie 2027');
  await screen.findByText('Formular salvat pe telefon. Nu este trimis.');
  expect(await leaveDraftService.load(BOGDAN)).toMatchObject({ startDate: '2027-03-15', endDate: '2027-03-15' });
});

test('the back key leaves only once the form is stored', async () => {
  const listening = jest.spyOn(backKey, 'subscribe');
  // Calls the handler that was subscribed last. Its true tells the system that the key has been
  // dealt with, so leaving is up to the screen.
  const pressBack = () => act(async () => expect(listening.mock.lastCall![0]()).toBe(true));
  await showSignedIn(<ConcediiScreen />);
  await screen.findByText(/^Formular salvat/);
  // With the storage full, the change to medical leave cannot be stored, and Back must keep the
  // screen open or it would be lost.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full' }]);
  fireEvent.press(screen.getByText('Concediu medical'));
  await screen.findByText(/^Ultima modificare/);
  await pressBack();
  await screen.findByText(/^Ultima modificare/);
  expect(router.back).not.toHaveBeenCalled();

  phone.storage.setFaults([]);
  await pressBack();
  await waitFor(() => expect(router.back).toHaveBeenCalledTimes(1));
  expect(await leaveDraftService.load(BOGDAN)).toMatchObject({ type: 'CM' });
});

test('a waiting withdrawal shows whether its request has changed, also without its row', async () => {
  rows = [
    { ...PERIOD, _id: 'approved', days: 20, status: 'approved', revision: 1 },
    { ...PERIOD, _id: 'pending', days: 1, status: 'pending', revision: 0 },
  ];
  for (const absenceId of ['approved', 'older']) {
    // Both expect revision 0. The approved row is at 1, so its withdrawal is to be checked;
    // 'older' has no row and is shown from the details queued with it.
    await queue.enqueue('leave_withdrawal', { absenceId, expectedRevision: 0 }, BOGDAN, { ...PERIOD, type: 'CX' });
  }
  await showSignedIn(<ConcediiScreen />);
  await press('Retrage cererea');
  await press('Confirmă retragerea');
  // The two are 'older' and the pending request withdrawn just now, whose revision is still 0.
  await waitFor(() => expect(screen.getAllByText('Retragere în așteptare').length).toBe(2));
  screen.getByText('Retragere de verificat');
  screen.getByText('Cerere de concediu');
  screen.getByText('01.03.2027 – 20.03.2027 · 20 de zile');
});

test('a list that cannot be read is not called empty', async () => {
  rows = new Error('Server Error');
  await showSignedIn(<ConcediiScreen />);
  await screen.findByText(/^Cererile și soldul nu pot fi verificate/);
  expect(screen.queryByText('Nicio cerere înregistrată')).toBeNull();
  expect(report.mock.calls).toEqual([[rows, { source: 'ConcediiScreen' }]]);
  rows = [];
  // Retrying changes the boundary's key, which mounts the content anew and reads the rows again.
  await press('Încearcă din nou');
  await screen.findByText(/^Formular salvat/);
  screen.getByText('Nicio cerere înregistrată');
});

test('while nobody answers a request can be written all the same, and no list is called empty', async () => {
  // Unlike the error in the test above, silence leaves the page standing instead of swapping it
  // for the retry notice, and it is not reported.
  rows = backendIsSilent();
  await showSignedIn(<ConcediiScreen />);
  await screen.findByText('Nu ești conectat la internet acum.');
  await screen.findByRole('button', { name: 'Trimite cererea', disabled: false });
  expect(screen.queryByText('Nicio cerere înregistrată')).toBeNull();
  expect(report).not.toHaveBeenCalled();
});
