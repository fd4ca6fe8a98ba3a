/*
 * Drives useTerminal on its own through renderHook, with the kiosk service's answers replaced by
 * spies and the view handed in as a plain object. A test chooses a worker or reads a card, lets
 * fake time pass, and looks at the hook's result, worker and entry. Time is part of what is
 * tested: 200 ms lie between the last digit and its submission, 3 s end a plain result, 15 s a
 * question and 30 s an untouched name. Spies and the auth store are shared by the tests, so
 * several of them clear or restore what they changed.
 */
import { phone } from '@simulator/testing/phone';
import { act, renderHook } from '@testing-library/react-native';
import { router } from 'expo-router';
import { type LockAnswer, phoneSettings } from '#platform/phoneSettings';
import { alertService } from '@/services/feedback/alertService';
import { convex } from '@/services/foundation/convex';
import { kioskService } from '@/services/kiosk/kioskService';
import type { KioskSession } from '@/services/kiosk/types';
import { type AuthUser, useAuthStore } from '@/store/authStore';
import { noteKioskOpened } from '@/store/openKiosk';
import type { KioskView } from './useKiosk';
import { useTerminal } from './useTerminal';

jest.mock('expo-router', () => ({ router: { canGoBack: () => true, back: jest.fn() } }));

const ION = { id: 'ion', name: 'Ion' };
/**
 * The async form also lets settled promises run their callbacks, so pass(0) is enough to bring a
 * mocked answer into the hook without moving the clock.
 */
const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));
const pressBack = () => act(async () => void (await phone.application.pressBack()));

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test('a name that was left standing takes no colleague’s PIN, which may be the same', async () => {
  const authenticate = jest.spyOn(kioskService, 'authenticateWithPin').mockResolvedValue({ success: true });
  const view = { status: kioskService.getStatus(), workers: [{ ...ION, pinLength: 4 }] } as KioskView;
  const { result } = renderHook(() => useTerminal(view, jest.fn()));
  const type = (digits: string) => {
    for (const digit of digits) act(() => result.current.pressKey(digit as '1'));
  };
  act(() => result.current.choose(ION));
  // Two waits of 25 s make 50 s, more than the 30 s a name may stand. It still stands at the end
  // because the key between them changed the entry and began the wait anew.
  await pass(25_000);
  type('1');
  await pass(25_000);
  expect(result.current).toMatchObject({ worker: ION, entry: '1' });

  // These 5 s complete 30 s since the key, so the name and its lone digit go. The four digits that
  // follow find no worker, and pressKey drops them before anything is submitted.
  await pass(5000);
  type('1234');
  await pass(1000);
  expect(result.current).toMatchObject({ worker: null, entry: '' });
  expect(authenticate).not.toHaveBeenCalled();
});

test('a wrong PIN that is typed again is refused again, without being counted, and the right one counts', async () => {
  const authenticate = jest.spyOn(kioskService, 'authenticateWithPin').mockClear();
  authenticate.mockResolvedValue({ success: false, error: 'PIN invalid' });
  const view = { status: kioskService.getStatus(), workers: [{ ...ION, pinLength: 4 }] } as KioskView;
  const { result } = renderHook(() => useTerminal(view, jest.fn()));
  const type = async (digits: string) => {
    for (const digit of digits) act(() => result.current.pressKey(digit as '1'));
    // Covers the 200 ms pause before submission, yet ends before the 3 s after which a result is
    // taken away.
    await pass(1000);
  };
  act(() => result.current.choose(ION));
  // The first turn asks the service and remembers 1234 as refused; the second is answered from
  // that memory with the same error. Hence one call for two refusals.
  for (let turn = 0; turn < 2; turn += 1) {
    await type('1234');
    expect(result.current).toMatchObject({ entry: '', result: { success: false, error: 'PIN invalid' } });
    await pass(3000);
  }
  expect(authenticate).toHaveBeenCalledTimes(1);
  authenticate.mockResolvedValue({ success: true });
  await type('4321');
  expect(result.current.result).toEqual({ success: true });
});

test('a PIN that the office gives him while he tries it is refused only until the kiosk has it', async () => {
  const authenticate = jest.spyOn(kioskService, 'authenticateWithPin').mockClear();
  authenticate.mockResolvedValue({ success: false, error: 'PIN invalid' });
  jest.spyOn(kioskService, 'syncWorkersFromServer').mockResolvedValue();
  // pin is read anew by each localQueryResult call, and tellChange is replaced by the listener
  // that the query registers: together they let the test change the roster under a mounted hook.
  let [pin, tellChange] = ['1234', () => {}];
  const watchQuery = jest.spyOn(convex, 'watchQuery').mockReturnValue({
    localQueryResult: () => [{ ...ION, pin }] as never,
    onUpdate: (tell) => {
      tellChange = tell;
      return () => undefined;
    },
  });
  useAuthStore.setState({ sessionToken: 'token' });
  const status = { ...kioskService.getStatus(), config: { projectId: 'bloc' } };
  const view = { status, workers: [{ ...ION, pinLength: 4 }] } as unknown as KioskView;
  const { result } = renderHook(() => useTerminal(view, jest.fn()));
  const type = async () => {
    for (const digit of '4321') act(() => result.current.pressKey(digit as '4'));
    await pass(1000);
  };
  act(() => result.current.choose(ION));
  await type();
  expect(result.current.result?.error).toBe('PIN invalid');

  pin = '4321';
  authenticate.mockResolvedValue({ success: true });
  // The new PIN changes the roster's signature, so it is synced again, and takeRoster then forgets
  // the refused digits. Without that, the second 4321 would be turned down before it reached the
  // service, which by now would accept it.
  act(() => tellChange());
  await pass(0);
  await type();
  expect(result.current.result).toEqual({ success: true });
  act(() => useAuthStore.setState({ sessionToken: null }));
  watchQuery.mockRestore();
});

test('whoever is present types his PIN to leave, though the office has taken him off the list', async () => {
  const watchQuery = jest.spyOn(convex, 'watchQuery');
  // The office's list is empty from the start while the view still names Ion, so the two sources
  // disagree until the rerender.
  watchQuery.mockReturnValue({ localQueryResult: () => [] as never, onUpdate: () => () => undefined });
  jest.spyOn(kioskService, 'syncWorkersFromServer').mockResolvedValue();
  useAuthStore.setState({ sessionToken: 'token' });
  const status = { ...kioskService.getStatus(), config: { projectId: 'bloc' } };
  const view = (workers: object[]) => ({ status, workers }) as unknown as KioskView;
  const { result, rerender } = renderHook(
    ({ workers }: { workers: object[] }) => useTerminal(view(workers), jest.fn()),
    { initialProps: { workers: [ION] } },
  );
  act(() => result.current.choose(ION));
  expect(result.current.worker).toBe(ION);
  rerender({ workers: [] });
  expect(result.current.worker).toBeNull();
  useAuthStore.setState({ sessionToken: null });
  watchQuery.mockRestore();
});

test.each([
  ['leaves already stays at work', 'isLeaving'],
  ['is back already stays away', 'isBack'],
] as const)('a worker who is asked whether he %s unless he says so', async (_, asks) => {
  const question = { success: false, worker: ION, question: { asks, since: 0 } };
  jest.spyOn(kioskService, 'authenticateWithNfc').mockResolvedValue(question);
  const recorded = { success: true, worker: ION };
  const record = jest.spyOn(kioskService, 'processCheckInOut').mockClear().mockResolvedValue(recorded);
  const view = { status: kioskService.getStatus(), workers: [] } as unknown as KioskView;
  const { result } = renderHook(() => useTerminal(view, jest.fn()));
  const ask = async () => {
    act(() => result.current.readCard());
    await pass(5000);
    expect(result.current.result).toBe(question);
  };
  await ask();
  // 5 s have gone by already, so this carries the clock past the 15 s limit, where stay clears the
  // question and records nothing.
  await pass(15_000);
  expect(result.current.result).toBeNull();
  expect(record).not.toHaveBeenCalled();

  await ask();
  act(() => result.current.confirm(ION));
  await pass(0);
  // A card read chooses no worker, so confirm takes id and name from its argument; 'nfc' is the
  // mode the hook starts in.
  expect(record).toHaveBeenCalledWith('ion', 'Ion', 'nfc');
  expect(result.current.result).toBe(recorded);
});

test('whoever has typed his PIN waits for no list of names: it is drawn below what he reads', async () => {
  jest.spyOn(kioskService, 'authenticateWithPin').mockResolvedValue({ success: true, worker: ION });
  const view = { status: kioskService.getStatus(), workers: [{ ...ION, pinLength: 4 }] } as KioskView;
  const shown: string[] = [];
  const { result } = renderHook(() => {
    const terminal = useTerminal(view, jest.fn());
    // Notes one entry for each render that has a result. The answer is first drawn with the worker
    // still chosen, then the result effect calls choose(null), which brings the names back while
    // the success is still on display.
    if (terminal.result) shown.push(terminal.worker ? 'keypad' : 'names');
    return terminal;
  });
  act(() => result.current.choose(ION));
  for (const digit of '1234') act(() => result.current.pressKey(digit as '1'));
  await pass(1000);
  expect(shown).toEqual(['keypad', 'names']);
});

test('whoever has come to the kiosk’s new site, and stays, reads that he has', async () => {
  const came = { success: true, worker: ION, isCheckOut: false } as const;
  jest
    .spyOn(kioskService, 'authenticateWithNfc')
    .mockResolvedValue({ ...came, question: { asks: 'isLeaving', since: 0 } });
  const view = { status: kioskService.getStatus(), workers: [] } as unknown as KioskView;
  const { result } = renderHook(() => useTerminal(view, jest.fn()));
  act(() => result.current.readCard());
  await pass(0);
  act(() => result.current.deny());
  // deny keeps the result but sets its question to undefined, and toEqual passes over undefined
  // properties, so what is left equals came.
  expect(result.current.result).toEqual(came);
});

test('after a long day he has left, whatever he says or does not say, and comes only when he says so', async () => {
  const left = { success: true, worker: ION, isCheckOut: true } as const;
  const asked = { ...left, question: { asks: 'isNextDay', since: 0 } } as const;
  jest.spyOn(kioskService, 'authenticateWithNfc').mockResolvedValue(asked);
  const record = jest.spyOn(kioskService, 'processCheckInOut').mockClear().mockResolvedValue({ success: true });
  const view = { status: kioskService.getStatus(), workers: [] } as unknown as KioskView;
  const { result } = renderHook(() => useTerminal(view, jest.fn()));
  const ask = async () => {
    act(() => result.current.readCard());
    await pass(0);
    expect(result.current.result).toEqual(asked);
  };
  // Silence for 15 s and the Back key both end in stay. With a result on display, Back does not go
  // on to leave the kiosk.
  for (const leaveUnanswered of [() => pass(15_000), pressBack]) {
    await ask();
    await leaveUnanswered();
    expect(result.current.result).toBeNull();
  }
  await ask();
  act(() => result.current.deny());
  expect(result.current.result).toEqual(left);
  await pass(5000);
  expect([result.current.result, record.mock.calls]).toEqual([null, []]);

  await ask();
  act(() => result.current.confirm(ION));
  await pass(0);
  expect(record.mock.calls).toEqual([['ion', 'Ion', 'nfc']]);
});

test('a manager who ends the kiosk reads who is still present, and may leave it open', async () => {
  const back = jest.mocked(router.back);
  jest.spyOn(kioskService, 'confirmPin').mockResolvedValue({ success: true, worker: ION });
  const sessions = [{ workerName: 'Dan' }, { workerName: 'Eva' }] as KioskSession[];
  const listPresent = jest.spyOn(kioskService, 'getActiveSessions').mockReturnValue(sessions);
  const view = { status: kioskService.getStatus(), workers: [{ ...ION, pinLength: 4 }] } as KioskView;
  const { result } = renderHook(() => useTerminal(view, jest.fn()));
  // times is the running total of router.back calls, since the mock is not cleared between the
  // turns: answer 0 keeps the kiosk open, answer 1 goes back.
  for (const [answer, times] of [
    [0, 0],
    [1, 1],
  ] as const) {
    // isLeavingKiosk sends the digits to confirmPin instead of authenticateWithPin, and a success
    // sets no result: the alert comes in its place.
    act(() => result.current.choose({ ...ION, isLeavingKiosk: true }));
    for (const digit of '1234') act(() => result.current.pressKey(digit as '1'));
    await pass(1000);
    expect(alertService.current()?.message).toMatch(/^2 prezenți: Dan, Eva\./);
    await act(async () => alertService.current()!.answer(answer));
    expect([result.current.worker, back.mock.calls.length]).toEqual([null, times]);
  }
  listPresent.mockRestore();
  back.mockClear();
});

test('Back leads nobody from the kiosk into the manager’s account but the manager', async () => {
  const back = jest.mocked(router.back);
  useAuthStore.setState({ user: { id: 'ana', workerId: 'ana', name: 'Ana', companyId: 'firma' } as AuthUser });
  await noteKioskOpened();
  // Her session may have ended since.
  useAuthStore.setState({ user: null });
  const confirm = jest.spyOn(kioskService, 'confirmPin').mockResolvedValue({ success: false, error: 'PIN invalid' });
  const status = kioskService.getStatus();
  const withPin = { id: 'ana', name: 'Ana', hasPin: true, pinLength: 4 };
  const { result, rerender } = renderHook(
    ({ workers }: { workers: object[] }) => useTerminal({ status, workers } as KioskView, jest.fn()),
    { initialProps: { workers: [withPin] } },
  );
  const type = async () => {
    for (const digit of '1234') act(() => result.current.pressKey(digit as '1'));
    await pass(1000);
  };
  // With neither result nor worker on display, Back calls leave, which finds Ana in the list with
  // a PIN and asks for it instead of going back.
  await pressBack();
  expect(result.current.worker).toMatchObject({ id: 'ana', isLeavingKiosk: true });
  await type();
  expect([result.current.result?.error, back.mock.calls]).toEqual(['PIN invalid', []]);
  await pass(3000);

  // Strangers have locked her PIN. Where the phone has no lock either, nobody is signed out for that.
  confirm.mockResolvedValue({ success: false, error: 'Prea multe încercări. Reîncercați în 300 secunde.' });
  // An error other than the wrong PIN makes submit turn to the phone's lock. Only an opened one
  // leads back, so the running total goes 0, 0, 1.
  for (const [lock, times] of [
    ['none', 0],
    ['refused', 0],
    ['opened', 1],
  ] as const) {
    phone.settings.setLock(lock);
    // The first turn needs this: 1234 is still remembered as wrong, and without an erasing key it
    // would be refused before confirmPin is asked.
    act(() => result.current.pressKey('C'));
    await type();
    expect([result.current.isAskedToSignOut, back.mock.calls.length]).toEqual([false, times]);
    await pass(3000);
  }

  confirm.mockResolvedValue({ success: true, worker: { id: 'ana', name: 'Ana' } });
  act(() => result.current.pressKey('C'));
  await type();
  expect(back).toHaveBeenCalledTimes(2);

  // Where the kiosk does not know his PIN, the phone's own lock says that it is he.
  act(() => result.current.choose(null));
  // With Ana gone from the list, leave finds no manager to ask for a PIN and goes to exit.
  rerender({ workers: [] });
  // Android does not ask anew while it asks: the second press says nothing of the lock.
  let answer = (_: LockAnswer) => {};
  const ask = jest.spyOn(phoneSettings, 'askForLock');
  ask.mockReturnValueOnce(new Promise((given) => (answer = given))).mockRejectedValueOnce(new Error('already asked'));
  await pressBack();
  await pressBack();
  expect(result.current.isAskedToSignOut).toBe(false);
  await act(async () => answer('refused'));
  ask.mockRestore();
  phone.settings.setLock('refused');
  await pressBack();
  expect([result.current.isAskedToSignOut, back.mock.calls.length]).toEqual([false, 2]);
  phone.settings.setLock('opened');
  await pressBack();
  await pass(0);
  expect([result.current.isAskedToSignOut, back.mock.calls.length]).toEqual([false, 3]);
  phone.settings.setLock('none');
  // Only here, with no PIN known and no lock on the phone, is signing out offered. In the loop
  // above the same 'none' offered nothing, because the kiosk knew her PIN.
  await pressBack();
  expect(result.current).toMatchObject({ worker: null, isAskedToSignOut: true });
});
