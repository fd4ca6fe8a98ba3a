/*
 * Runs the panel with only the server calls replaced, to check that what a chief has entered is
 * neither lost nor sent about the wrong site. Some tests drive the hook alone through open, edit
 * and submit; others render the whole page and press its buttons. The mocked query decides which
 * machine is read, and the mocked mutation decides how the server answers a command. Commands and
 * drafts go through the real code for keeping them on the phone.
 */
import '@simulator/testing/phone';
import { act, renderHook, screen, waitFor } from '@testing-library/react-native';
import { press, showSignedIn } from '@/components/testing';
import { siteMachinePendingCommands } from '@/services/fieldWork/machines/pendingCommands';
import { singleCalls } from '@/services/foundation/callNow';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { newCommand } from './doors';
import { SiteMachineBossPanel } from './SiteMachineBossPanel';
import { useMachinePanel } from './useMachinePanel';

// The router is empty because no test here navigates; pressing back would throw.
jest.mock('expo-router', () => ({ router: {} }));

/**
 * Ana is on the site and nobody is named as holder, so a handover has someone to go to. Tests that
 * move or empty the site spread this object and replace single fields.
 */
const MACHINE = {
  ...{ equipmentId: 'm', name: 'Excavator', projectId: 's', projectName: 'Bloc', inspectionRevision: 0 },
  ...{
    custody: { state: 'held', revision: 0 },
    defect: { state: 'none', revision: 0 },
    deadlines: [],
    siteWorkers: [{ workerId: 'ana', name: 'Ana' }],
  },
};

test('a command that the server has refused opens in its form again, and goes out corrected', async () => {
  // The store has to finish loading before the sign-in; each pass gives the event loop one turn.
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
  jest.spyOn(singleCalls, 'query').mockResolvedValue({ kind: 'ready', machine: MACHINE });
  const send = jest.spyOn(singleCalls, 'mutation');
  const { companyId, workerId } = BOGDAN;
  const scope = { companyId, workerId, equipmentId: 'm' };
  const { result: panel } = renderHook(() => useMachinePanel(scope));
  await waitFor(() => expect(panel.current).toMatchObject({ pending: null, state: 'ready' }));

  // A lost connection leaves open whether the server has acted. That is no refusal, so the command
  // must stay pending and not fall back to its form.
  send.mockRejectedValueOnce(new Error('Connection lost while mutation was in flight'));
  act(() => panel.current.open('defect'));
  act(() => panel.current.edit({ note: 'Frâna nu ține' }));
  await act(async () => panel.current.submit('defect'));
  await waitFor(() => expect(panel.current).toMatchObject({ isBusy: false, pending: { door: 'defect' } }));

  // An error with a code is the server's own judgement. The panel then reads the machine again,
  // removes the command from the phone and reopens its form.
  send.mockRejectedValueOnce(Object.assign(new Error('Uncaught'), { data: { code: 'stale_revision' } }));
  const pending = panel.current.pending as Parameters<typeof panel.current.send>[0];
  await act(async () => void (await panel.current.send(pending)));
  await waitFor(() => expect(panel.current).toMatchObject({ pending: null, door: 'defect' }));
  expect(panel.current.message).toMatchObject({ kind: 'error' });

  // A renewed token changes the session and with it the key of the machine's read. Neither the
  // form nor the ready state may be lost over that.
  act(() => useAuthStore.setState({ sessionToken: 'renewed' }));
  expect(panel.current).toMatchObject({ form: { note: 'Frâna nu ține' }, state: 'ready' });
  send.mockResolvedValueOnce({ id: 'done', replayed: false });
  await act(async () => panel.current.submit('defect'));
  await waitFor(() => expect(panel.current.message).toMatchObject({ kind: 'success' }));
  // The corrected command must carry the new token as well as the text typed before the refusal.
  expect(send.mock.lastCall![1]).toMatchObject({ reason: 'Frâna nu ține', sessionToken: 'renewed' });
  // Success clears the draft, so the same door now opens empty.
  act(() => panel.current.open('defect'));
  expect(panel.current.form.note).toBe('');
});

// saysSomething looks at text alone, so a verdict or a recipient by itself does not count as
// something said. It has to survive closing the form all the same.
test.each([
  ['inspect', { verdict: 'defective' }],
  ['handover', { toWorkerId: 'ana' }],
] as const)('what was only chosen to %s is chosen when the chief opens that again', async (door, chosen) => {
  jest.spyOn(singleCalls, 'query').mockResolvedValue({ kind: 'ready', machine: MACHINE });
  const scope = { companyId: BOGDAN.companyId, workerId: BOGDAN.workerId, equipmentId: 'm' };
  const { result: panel } = renderHook(() => useMachinePanel(scope));
  await waitFor(() => expect(panel.current).toMatchObject({ pending: null, state: 'ready' }));
  act(() => panel.current.open(door));
  act(() => panel.current.edit(chosen));
  // Opening null closes the form; opening the same door again leads back to the same draft.
  act(() => panel.current.open(null));
  act(() => panel.current.open(door));
  await waitFor(() => expect(panel.current.form).toMatchObject(chosen));
});

// The panel looks the chosen person up among the machine's current recipients at each render, so
// the choice falls away as soon as a new read leaves him out. The note stays.
test('a machine is handed to nobody who has left its site since he was chosen', async () => {
  const read = jest.spyOn(singleCalls, 'query').mockResolvedValue({ kind: 'ready', machine: MACHINE });
  const scope = { companyId: BOGDAN.companyId, workerId: BOGDAN.workerId, equipmentId: 'm' };
  const { result: panel } = renderHook(() => useMachinePanel(scope));
  await waitFor(() => expect(panel.current).toMatchObject({ pending: null, state: 'ready' }));
  act(() => panel.current.open('handover'));
  act(() => panel.current.edit({ toWorkerId: 'ana', note: 'Merge la groapă' }));
  expect(panel.current.form.toWorkerId).toBe('ana');
  // With nobody left on the site, Ana's id finds no match and becomes null, and isFilledIn would
  // then hold back a handover.
  read.mockResolvedValue({ kind: 'ready', machine: { ...MACHINE, siteWorkers: [] } });
  await act(async () => void (await panel.current.readAgain()));
  expect(panel.current.form).toMatchObject({ toWorkerId: null, note: 'Merge la groapă' });
});

// Hours tell of a day and stay with site s, where they were begun. A release acts on the machine
// as it stands now, so it goes to site t.
test.each([
  ['hours', { hours: '8' }, 's'],
  ['release', { note: 'Am terminat fundația' }, 't'],
] as const)(
  '%s begun before the machine was moved are sent about the site where they count',
  async (door, typed, at) => {
    const read = jest.spyOn(singleCalls, 'query').mockResolvedValue({ kind: 'ready', machine: MACHINE });
    const send = jest.spyOn(singleCalls, 'mutation').mockResolvedValue({ id: 'done', replayed: false });
    const scope = { companyId: BOGDAN.companyId, workerId: BOGDAN.workerId, equipmentId: 'm' };
    const { result: panel } = renderHook(() => useMachinePanel(scope));
    await waitFor(() => expect(panel.current).toMatchObject({ pending: null, state: 'ready' }));
    act(() => panel.current.open(door));
    act(() => panel.current.edit(typed));
    // The move happens between typing and sending, and the panel learns of it only through
    // readAgain.
    read.mockResolvedValue({ kind: 'ready', machine: { ...MACHINE, projectId: 't' } });
    await act(async () => void (await panel.current.readAgain()));
    await act(async () => panel.current.submit(door));
    await waitFor(() => expect(panel.current.message).toMatchObject({ kind: 'success' }));
    expect(send.mock.lastCall![1]).toMatchObject({ expectedProjectId: at });
  },
);

// The rows differ in when the access is lost: the server says so on sending, or the next read
// finds it, or the first read is forbidden already. In each case the form cannot open again, so
// the command must stay kept and visible.
test.each([
  ['while it is sent', { kind: 'ready', machine: MACHINE }, 'not_site_boss'],
  ['while its page is open', { kind: 'ready', machine: MACHINE }, 'site_machine_project_changed'],
  ['before', { kind: 'forbidden' }, 'stale_revision'],
])(
  'what he wrote of a machine that was taken from his site %s stays in sight until he gives it up',
  async (_, answer, code) => {
    const scope = { companyId: BOGDAN.companyId, workerId: BOGDAN.workerId, equipmentId: 'm' };
    const payload = { reason: 'Frâna nu ține', occurredAt: 1, expectedRevision: 0 };
    // Keeping the command directly puts the page where it would be after a restart: it finds a
    // command waiting that it did not create itself.
    await siteMachinePendingCommands.prepare(scope, newCommand(scope, 's', 'defect', payload));
    // The single answer is used up by the first read; each later one is forbidden.
    jest.spyOn(singleCalls, 'query').mockResolvedValue({ kind: 'forbidden' }).mockResolvedValueOnce(answer);
    jest.spyOn(singleCalls, 'mutation').mockRejectedValue(Object.assign(new Error('Uncaught'), { data: { code } }));
    await showSignedIn(<SiteMachineBossPanel scope={scope} />);
    await press('Reîncearcă trimiterea');
    await screen.findByText('Utilajul nu mai e pe un șantier pe care îl conduci.');
    screen.getByText('Nu s-a trimis');
    // The first press only asks for confirmation, so the text must still be there. The second one
    // deletes it.
    await press(/^Scoate de pe telefon/);
    expect(screen.getByText(/Frâna nu ține/)).toBeTruthy();
    await press('Da, șterge');
    await waitFor(() => expect(screen.queryAllByText(/Frâna nu ține/)).toHaveLength(0));
    // An empty screen is not enough: the command must be gone from the phone too.
    expect(await siteMachinePendingCommands.load(scope)).toBeNull();
  },
);

// A failed read leaves the waiting command undefined, which differs from null, the answer that
// none waits. The doors need null, so they stay away until a second read succeeds.
test('nothing else can be done with a machine while the command that waits for it cannot be read', async () => {
  jest.spyOn(singleCalls, 'query').mockResolvedValue({ kind: 'ready', machine: MACHINE });
  // Only the first load fails; the retry reaches the real store.
  jest.spyOn(siteMachinePendingCommands, 'load').mockRejectedValueOnce(new Error('unreadable'));
  const { companyId, workerId } = BOGDAN;
  await showSignedIn(<SiteMachineBossPanel scope={{ companyId, workerId, equipmentId: 'm' }} />);
  await screen.findByText('Reîncearcă citirea cererii');
  expect(screen.queryAllByText('Mai multe')).toHaveLength(0);
  await press('Reîncearcă citirea cererii');
  await screen.findByText('Mai multe');
});
