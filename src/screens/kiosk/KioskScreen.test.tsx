/*
 * Tests the kiosk's screens against a simulated phone and a backend that stays silent. Most cases
 * sign somebody in, fix what the kiosk service answers, render a screen and then press Back or a
 * button as a person would. They cover the ways out of a kiosk that is not ready, failed writes,
 * the choice of a site, and what a person reads after passing. The spies and the store are shared
 * by the whole run, so a case that needs the real service has to restore it first.
 */
import { phone } from '@simulator/testing/phone';
import { act, fireEvent, render, renderHook, screen, waitFor } from '@testing-library/react-native';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { phoneSettings } from '#platform/phoneSettings';
import { press } from '@/components/testing';
import { alertService } from '@/services/feedback/alertService';
import { convex } from '@/services/foundation/convex';
import { backendIsSilent } from '@/services/foundation/silence';
import { kioskService } from '@/services/kiosk/kioskService';
import type { KioskSession } from '@/services/kiosk/types';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { type AuthUser, useAuthStore } from '@/store/authStore';
import { noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { InformationPanel } from './InformationPanel';
import { KioskScreen } from './KioskScreen';
import { OpeningQuestion } from './OpeningQuestion';
import { ResultOverlay } from './ResultOverlay';
import { Terminal } from './Terminal';
import { type KioskView, useKiosk } from './useKiosk';

/**
 * The prefix lets Jest's hoisted factory refer to this variable. It is called through an arrow
 * because the factory runs with the imports, before this line has given it a value.
 */
const mockBack = jest.fn();
jest.mock('expo-router', () => ({ router: { canGoBack: () => true, back: () => mockBack() } }));
/** The backend says nothing: the test's process would go on trying to reach it. */
jest
  .spyOn(convex, 'watchQuery')
  .mockReturnValue({ onUpdate: () => () => undefined, localQueryResult: () => undefined });

/**
 * Given up front because the provider draws its children only once it knows the insets, and no
 * native side measures them here.
 */
const metrics = { frame: { x: 0, y: 0, width: 360, height: 700 }, insets: { top: 0, right: 0, bottom: 0, left: 0 } };
/**
 * Resolves to whether the press was taken. The value goes through a variable so that the press
 * itself can run inside act, which lets the screen settle before anything is checked.
 */
const pressBack = async () => {
  let isTaken: boolean | undefined;
  await act(async () => {
    isTaken = await phone.application.pressBack();
  });
  return isTaken;
};
/**
 * Comes back only when the given words are on the screen, so each caller names the state from
 * which its test begins.
 */
const open = async (words: string) => {
  phone.application.setState('active');
  render(
    <SafeAreaProvider initialMetrics={metrics}>
      <KioskScreen />
    </SafeAreaProvider>,
  );
  await screen.findByText(words);
};

// The second column is what initialize resolves with: false leads to the message of unread data,
// true without a site leads to the set-up.
test.each([
  ['cannot be read', false, 'Datele chioșcului nu au putut fi citite.'],
  ['has lost its site', true, 'Configurare Kiosk'],
])(
  'Back leads from a kiosk that %s only by signing its manager out, where he had opened it',
  async (_, isRead, words) => {
    const manager = { id: 'elena', workerId: 'elena', companyId: 'firma', role: 'admin' } as AuthUser;
    const logout = jest.fn(async () => undefined);
    useAuthStore.setState({ isAuthenticated: true, user: manager, workerId: 'elena', logout });
    jest.spyOn(kioskService, 'initialize').mockResolvedValue(isRead);
    // Has to precede the render: a kiosk noted as open is what makes Back lead to the sign-out
    // question.
    await noteKioskOpened();
    await open(words);
    expect(await pressBack()).toBe(true);
    fireEvent.press(await screen.findByText('Ies din cont'));
    await waitFor(() => expect(logout).toHaveBeenCalledWith({ keepLocalData: true }));

    // The second half opens the same screen after the sign-out. Clearing the mock makes its count
    // start from here.
    screen.unmount();
    mockBack.mockClear();
    await open(words);
    // What no page takes goes to the router.
    await waitFor(async () => expect((await pressBack()) && mockBack.mock.calls.length === 0).toBe(false));
    // The kiosk is no longer open, so Back must not offer the sign-out again.
    expect(screen.queryByText('Ies din cont')).toBeNull();
  },
);

test('Back asks nothing while the kiosk still reads its PINs: whoever stands there would sign its manager out', async () => {
  const manager = { id: 'elena', workerId: 'elena', companyId: 'firma', role: 'admin' } as AuthUser;
  useAuthStore.setState({ isAuthenticated: true, user: manager, workerId: 'elena' });
  // A placeholder until the promise below hands over its resolver, which lets the test decide when
  // the reading ends.
  let answer = (_isRead: boolean) => {};
  const reading = new Promise<boolean>((resolve) => {
    answer = resolve;
  });
  jest.spyOn(kioskService, 'initialize').mockReturnValue(reading);
  const askForLock = jest.spyOn(phoneSettings, 'askForLock');
  await noteKioskOpened();
  await open('Se inițializează kiosk-ul...');
  // The press is taken although nothing happens: the handler is in place, but it does nothing
  // while loading. Were it not taken, the router would leave the page.
  expect(await pressBack()).toBe(true);
  expect(askForLock).not.toHaveBeenCalled();
  // False ends the reading as unread. From here the same key does start the exit, which asks for
  // the phone's lock exactly once.
  await act(async () => answer(false));
  expect(await pressBack()).toBe(true);
  expect(askForLock).toHaveBeenCalledTimes(1);
  // Takes back the note set above, which would otherwise stay for the tests that follow.
  await noteKioskLeft();
});

test('who made the phone a kiosk and is no manager any more still gets out of it', async () => {
  // The role is no manager's. The screen opens all the same because the kiosk is noted as open,
  // which the route accepts in place of the role.
  const elena = { id: 'elena', workerId: 'elena', companyId: 'firma', role: 'muncitor' } as AuthUser;
  useAuthStore.setState({ isAuthenticated: true, user: elena, workerId: 'elena' });
  jest.spyOn(kioskService, 'initialize').mockResolvedValue(false);
  await noteKioskOpened();
  await open('Datele chioșcului nu au putut fi citite.');
  // With the lock opened the exit goes through. The kiosk is then closed, nothing excuses the role
  // any more, and the internal screen's message takes its place.
  phone.settings.setLock('opened');
  await pressBack();
  await screen.findByText('Ecran intern');
});

test.each([
  [
    'the kiosk from opening',
    () => render(<OpeningQuestion site="Bloc A" onChooseSite={jest.fn()} />) && press('Deschide chioșcul'),
  ],
  [
    'its site from being set',
    async () => {
      const { result } = renderHook(useKiosk);
      await act(() => result.current.chooseProject({ _id: 'bloc', name: 'Bloc' }));
    },
  ],
])('what keeps %s is told each time', async (_, tryIt) => {
  signInAs(BOGDAN);
  // Set after the sign-in, so that only what follows meets a full store.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: '', effect: 'full' }]);
  // Two rounds show that the second failure is told as well. The first alert is answered in
  // between, or the second wait would be met by the old one.
  for (let times = 0; times < 2; times += 1) {
    await tryIt();
    await waitFor(() => expect(alertService.current()).not.toBeNull());
    act(() => alertService.current()!.answer(0));
    screen.unmount();
  }
  phone.storage.setFaults([]);
});

test('who chooses a site again comes back to the opening question without another one', async () => {
  // Earlier tests replaced initialize; this one goes through the real service, with a site set
  // beforehand.
  jest.spyOn(kioskService, 'initialize').mockRestore();
  signInAs(BOGDAN);
  useAuthStore.setState(({ user }) => ({ user: { ...user!, role: 'manager' } }));
  await kioskService.setProject('bloc', 'Bloc');
  await open('Deschizi chioșcul?');
  // The phone's key and the button on the page must lead to the same place. Each round ends at the
  // opening question, from where the next one starts.
  for (const goBack of [pressBack, () => press('Înapoi')]) {
    await press('Alege locul de muncă');
    await screen.findByText('Configurare Kiosk');
    await goBack();
    await screen.findByText('Deschizi chioșcul?');
  }
});

test('its sites are not looked for without an end while nobody answers', async () => {
  const localQueryResult = () => {
    throw backendIsSilent();
  };
  // Holds for the next watched query only; later ones get the silent default from the top again.
  jest.mocked(convex.watchQuery).mockReturnValueOnce({ onUpdate: () => () => undefined, localQueryResult });
  jest.spyOn(kioskService, 'initialize').mockResolvedValue(true);
  const manager = { id: 'elena', workerId: 'elena', companyId: 'firma', role: 'admin' } as AuthUser;
  useAuthStore.setState({ isAuthenticated: true, user: manager, workerId: 'elena', sessionToken: null });
  await open('Proiectele nu pot fi citite acum.');
  // The message must replace the loading line, not stand beside it.
  expect(screen.queryByText('Se încarcă proiectele disponibile...')).toBeNull();
});

// Arrived at 07:52 by a clock whose offset was 3,600,000 ms, while the offset is now 0: the hour
// between them makes it 08:52. Two matches are expected, one in each card.
test('who came before the clock was set stands in the list with the time that it shows now', () => {
  const checkInTime = romaniaWallTimeToInstant('2026-06-16', 7, 52);
  jest.spyOn(serverTimeOffsetService, 'likelyOffsetMs').mockReturnValue(0);
  const session = { workerId: 'ion', workerName: 'Ion', checkInTime, clockOffsetMs: 3_600_000 } as KioskSession;
  const arrival = { ...session, timestamp: checkInTime, action: 'check_in', authMethod: 'pin' } as const;
  render(<InformationPanel sessions={[session]} activity={[arrival]} />);
  expect(screen.getAllByText(/08:52/)).toHaveLength(2);
});

// In the second case 9.15 hours are 9 h 9 min, and 17:01 less that gives 07:52. In the third,
// 0.001 hours are 3.6 seconds, too short a stay to be shown as a span.
test.each([
  ['comes', { isCheckOut: false }, ['La chioșc: 17:01', 'Bloc A']],
  ['leaves', { isCheckOut: true, hoursWorked: 9.15 }, ['La chioșc: 07:52–17:01']],
  ['says that he leaves, where he was taken for come', { isCheckOut: true, hoursWorked: 0.001 }, ['La chioșc: 17:01']],
])(
  'who %s reads when he passed, and where he has come, but no hours that his phone may count otherwise',
  (_, answer, words) => {
    const result = { success: true, worker: { id: 'ion', name: 'Ion' }, ...answer };
    const passedAt = romaniaWallTimeToInstant('2026-06-16', 17, 1);
    render(
      <ResultOverlay result={result} passedAt={passedAt} site="Bloc A" onConfirm={jest.fn()} onDeny={jest.fn()} />,
    );
    // Compares the full list of matching lines, so it also proves that the site is left out for
    // whoever leaves.
    expect(screen.getAllByText(/^(La chioșc|Bloc)/).map(({ props }) => props.children)).toEqual(words);
  },
);

test('whoever had forgotten to leave, and says that he stays, reads that he has come, and is asked nothing more', async () => {
  const question = { asks: 'isLeaving', since: 0 } as const;
  const came = { success: true, worker: { id: 'ion', name: 'Ion' }, isCheckOut: false } as const;
  // The card's answer counts as a success but carries a question, so the person is asked before
  // any result is shown.
  jest.spyOn(kioskService, 'authenticateWithNfc').mockResolvedValue({ ...came, question, isLastLeftToOffice: true });
  const view = { status: kioskService.getStatus(), workers: [], sessions: [], activity: [] } as unknown as KioskView;
  render(<Terminal view={view} refresh={jest.fn()} />);
  await press('Apasă și apropie cardul NFC');
  await screen.findByText('Vii sau pleci?');
  await press('Rămân la lucru');
  await screen.findByText('Check-in reușit!');
});
