/*
 * Drives a shared attendance kiosk through whole visits: workers arrive and leave by PIN or card,
 * and the tests check the kiosk's answers, what it has stored and the visits found in the ledger
 * after the outbox is pushed. Tests build on `setUp`, which signs a manager in, initializes a
 * kiosk, sets its project and loads a roster of two. A restart is a further call of `start`: a new
 * service sees what the phone has kept, not what the old one held in memory. Time moves by `pass`,
 * while spies on the clock and the server offset make the displayed time disagree with it. Core
 * failures come from `onBoard.replaced`, storage failures from `phone.storage.setFaults`.
 */
import '@simulator/testing/coreOnBoard';
import { pbkdf2Sync } from 'node:crypto';
import { HOUR, MINUTE, SITE_A, WORKER, workerConfiguration } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import type { NativeManualFallbackCommand } from '#platform/attendanceCore';
import { clock } from '#platform/clock';
import { crypto } from '#platform/crypto';
import { keyValue } from '#platform/keyValue';
import { secureStore } from '#platform/secureStore';
import { onBoard, signIn } from '@/services/attendanceCore/testing';
import { listKioskBacklog } from '@/services/offlineSync/kioskCustody';
import { createEngine, visitsInLedger, withNativeAttendance } from '@/services/offlineSync/nativeRoad/testing';
import { useAuthStore } from '@/store/authStore';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { KIOSK_ERRORS, lockedOutError } from './errors';
import { KioskService } from './kioskService';
import { NFCService } from './nfcService';
import type { KioskRosterWorker } from './types';

const current = withNativeAttendance();
/**
 * The leading zero matters: turned into a number, this PIN would lose a digit. Dan alone has a
 * card here, so tests that show a known card use him.
 */
const DAN = { id: 'dan', name: 'Dan', pin: '0471', nfcCardUid: '04AABBCC' };
/**
 * Six digits against Dan's four, so the tests cover PINs of two lengths; the storage test expects
 * `length: 6` from this one.
 */
const EVA = { id: 'eva', name: 'Eva', pin: '905512' };

/**
 * `signIn` has to run first, because the role is spread over the user it leaves in the store. A
 * different `companyId` is how tests hand the phone to another firm.
 */
function signInAs(role: string, companyId = WORKER.companyId) {
  signIn({ ...WORKER, companyId });
  useAuthStore.setState(({ user }) => ({ user: { ...user!, role } }));
}

/** As after a start of the application. */
async function start() {
  // Both services are built anew, so a test that calls this twice proves that what the second
  // kiosk knows came from storage or from the core, not from memory.
  const kiosk = new KioskService(new NFCService());
  await kiosk.initialize();
  return kiosk;
}

async function setUp() {
  signInAs('manager');
  const kiosk = await start();
  await kiosk.setProject(SITE_A.id, SITE_A.name);
  await kiosk.syncWorkersFromServer([DAN, EVA]);
  return kiosk;
}

async function showCard(kiosk: KioskService, uid: string) {
  // The kiosk of another test may still be letting go of it, and would take it from this one.
  await until(() => expect(phone.nfc.state().isReaderOn).toBe(false));
  // Not awaited here: the read stays pending until a card is held to the phone, which happens on
  // the next line. Awaiting it at once would hang the test. `hold` answers false while no read
  // takes the card, so it is retried until it answers true.
  const answer = kiosk.authenticateWithNfc();
  await until(() => expect(phone.nfc.hold(uid)).toBe(true));
  return answer;
}

/** The core records Dan’s PIN, and the process dies before it hears of that. Answers the kiosk that is started next. */
async function killWhileRecording(kiosk: KioskService) {
  const { module } = current.phone;
  await new Promise<void>((resolve) => {
    // The command goes to the real core first, so the record exists. Then the outer promise is
    // resolved and the kiosk is given a promise that never settles, which leaves it stuck just
    // before it would learn the result.
    const submitManualFallback = async (command: NativeManualFallbackCommand) => {
      await module.submitManualFallback(command);
      resolve();
      return new Promise(() => undefined);
    };
    onBoard.replaced = { submitManualFallback };
    void kiosk.authenticateWithPin('dan', DAN.pin);
  });
  // The real core has to be back before the next kiosk starts, or that one would hang on its first
  // submission as well.
  onBoard.replaced = {};
  return start();
}

const pass = (ms: number) => current.phone.passUntil(current.phone.now + ms);
const present = (kiosk: KioskService) => kiosk.getActiveSessions().map(({ workerId }) => workerId);

// Clears injected faults even when a test fails before its own reset, so that they do not spill
// into the next test.
afterEach(() => phone.storage.setFaults([]));

test('a visit by card and PIN, over a restart, reaches the ledger as its worker’s', async () => {
  const came = current.phone.now;
  // He arrives by card and leaves by PIN on a restarted kiosk, so the open session must be found
  // by worker, whichever way he identifies himself.
  expect(await showCard(await setUp(), DAN.nfcCardUid)).toMatchObject({ success: true, isCheckOut: false });
  pass(7.5 * HOUR);
  const kiosk = await start();
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject({ isCheckOut: true, hoursWorked: 7.5 });
  // The log is newest first, and matching against an array also fixes its length: one departure
  // and one arrival, nothing for the restart. The 7.5 hours are written with two decimals.
  expect(kiosk.getActivityLog()).toMatchObject([{ details: '7.50 ore lucrate' }, { action: 'check_in' }]);

  const engine = createEngine();
  // Neither another role nor a manager of another company pushes the two records. They have to
  // stay queued rather than be dropped, because the right manager pushes both afterwards.
  signInAs('muncitor');
  expect(await engine.pushAttendanceCoreOutbox()).toMatchObject({ pushed: 0 });
  signInAs('manager', 'firma-2');
  expect(await engine.pushAttendanceCoreOutbox()).toMatchObject({ pushed: 0 });
  signInAs('manager');
  expect(await engine.pushAttendanceCoreOutbox()).toMatchObject({ pushed: 2, errors: [] });
  expect(await visitsInLedger()).toMatchObject([{ workerId: 'dan', checkIn: came, checkOut: came + 7.5 * HOUR }]);
  expect(await listKioskBacklog(engine)).toEqual([{ workerId: 'dan', count: 2 }]);
});

// The first column completes the test's title, the second names the offset method to be faked. The
// same hours must come out whichever of the two the kiosk relies on.
test.each([
  ['', 'currentOffsetMs'],
  [', also after a start without a network', 'likelyOffsetMs'],
] as const)('a kiosk whose clock is set in the meantime tells the hours that were worked%s', async (_, knownBy) => {
  const kiosk = await setUp();
  const offset = jest.spyOn(serverTimeOffsetService, knownBy).mockReturnValue(0);
  await kiosk.authenticateWithPin('dan', DAN.pin);
  // From here an offset of minus one hour says that the clock runs an hour ahead. The clock then
  // moves 61 minutes, of which 61 - 60 = 1 was worked, so the kiosk asks instead of checking Dan
  // out. Another 7 h less a minute brings the clock to 8 h after his arrival, and 8 - 1 = 7 hours
  // are reported.
  offset.mockReturnValue(-HOUR);
  pass(HOUR + MINUTE);
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject({
    question: { asks: 'isLeaving', since: current.phone.now - MINUTE },
  });
  pass(7 * HOUR - MINUTE);
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject({ isCheckOut: true, hoursWorked: 7 });
  offset.mockRestore();
});

test('a core that takes a minute to answer moves nobody’s arrival or departure', async () => {
  const kiosk = await setUp();
  const submitManualFallback = async (command: NativeManualFallbackCommand) => {
    const answer = await current.phone.module.submitManualFallback(command);
    // Time moves on inside the call, after the core has recorded the command but before the kiosk
    // hears of it. The logged times must therefore be those taken when Dan typed his PIN, not when
    // the answer came.
    pass(MINUTE);
    return answer;
  };
  onBoard.replaced = { submitManualFallback };
  const cameAt = current.phone.now;
  await kiosk.authenticateWithPin('dan', DAN.pin);
  pass(8 * HOUR);
  const leftAt = current.phone.now;
  await kiosk.authenticateWithPin('dan', DAN.pin);
  onBoard.replaced = {};
  expect(kiosk.getActivityLog().map(({ timestamp }) => timestamp)).toEqual([leftAt, cameAt]);
});

test('whoever shows himself again to be sure is asked whether he leaves, and stays present until he says so', async () => {
  const kiosk = await setUp();
  const cameAt = current.phone.now;
  await kiosk.authenticateWithPin('dan', DAN.pin);
  pass(MINUTE);
  // A question with `success: false` means that nothing was booked. `toEqual` also rules out
  // further defined fields, such as `isCheckOut`, which a caller could take for a departure.
  const asked = { success: false, worker: { id: 'dan', name: 'Dan' }, question: { asks: 'isLeaving', since: cameAt } };
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toEqual(asked);
  expect(await showCard(kiosk, DAN.nfcCardUid)).toEqual(asked);
  expect(present(kiosk)).toEqual(['dan']);
  // This is how a worker's "yes" reaches the kiosk: the call books without asking again, and
  // whether it is an arrival or a departure follows from the session that is open.
  expect(await kiosk.processCheckInOut('dan', 'Dan', 'pin')).toMatchObject({ success: true, isCheckOut: true });
});

test('whoever shows himself again when he has left is asked whether he is back, and nothing runs on until he says so', async () => {
  let kiosk = await setUp();
  await kiosk.authenticateWithPin('dan', DAN.pin);
  pass(8 * HOUR);
  const leftAt = current.phone.now;
  await kiosk.authenticateWithPin('dan', DAN.pin);
  pass(MINUTE);
  // The restart between departure and question shows that the time of leaving is kept in storage:
  // `since` must still be `leftAt`, although the new kiosk never saw him leave.
  kiosk = await start();
  const asked = { success: false, worker: { id: 'dan', name: 'Dan' }, question: { asks: 'isBack', since: leftAt } };
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toEqual(asked);
  expect(await showCard(kiosk, DAN.nfcCardUid)).toEqual(asked);
  expect(present(kiosk)).toEqual([]);
  expect(await kiosk.processCheckInOut('dan', 'Dan', 'pin')).toMatchObject({ success: true, isCheckOut: false });
});

test.each([HOUR, -HOUR])('who has left is asked also where the clock has been set by %d meanwhile', async (setByMs) => {
  const kiosk = await setUp();
  const { phone: clocks } = current;
  const offset = jest.spyOn(serverTimeOffsetService, 'likelyOffsetMs').mockReturnValue(0);
  await kiosk.authenticateWithPin('dan', DAN.pin);
  pass(8 * HOUR);
  const leftAt = clocks.now;
  await kiosk.authenticateWithPin('dan', DAN.pin);
  // The clock is changed after the departure was recorded. With plus one hour the display reads 61
  // minutes after it, with minus one hour 59 minutes before it, yet in truth one minute has
  // passed, so he must be asked in both cases. `since` is expected as the clock now shows it,
  // `leftAt + setByMs`.
  jest.spyOn(clock, 'now').mockImplementation(() => clocks.now + setByMs);
  offset.mockReturnValue(-setByMs);
  pass(MINUTE);
  const question = { asks: 'isBack', since: leftAt + setByMs };
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject({ question });
  offset.mockRestore();
});

test.each([
  ['is told when he did', true, {}],
  [
    'is told no time that the ledger cannot tell',
    false,
    { listPendingAttendanceOutbox: () => Promise.reject(new Error()) },
  ],
])('who left by a kiosk that was killed and tries again has not come, and %s', async (_, isTimeKnown, replaced) => {
  let kiosk = await setUp();
  await kiosk.authenticateWithPin('dan', DAN.pin);
  pass(8 * HOUR);
  // Where the outbox cannot be listed, the kiosk has no time to give and must not invent one.
  // `toEqual` treats an undefined `since` like an absent one, so both rows share one assertion.
  const since = isTimeKnown ? current.phone.now : undefined;
  // The core has the departure, but the kiosk died before it was told. The next one must not trust
  // a session that may still look open, nor take the worker's second try for a new arrival.
  kiosk = await killWhileRecording(kiosk);
  onBoard.replaced = replaced;
  // Two tries, 4 and 8 minutes after he left, show that asking changes nothing: the second gets
  // the same question, and he does not become present in between.
  for (let tries = 0; tries < 2; tries += 1) {
    pass(4 * MINUTE);
    const { question } = await kiosk.authenticateWithPin('dan', DAN.pin);
    expect(question).toEqual({ asks: 'isBack', since });
    expect(present(kiosk)).toEqual([]);
  }
  onBoard.replaced = {};
  expect(await kiosk.processCheckInOut('dan', 'Dan', 'pin')).toMatchObject({ success: true, isCheckOut: false });
});

test('who left by a kiosk that was killed has come the next morning, and is told of no forgotten shift', async () => {
  let kiosk = await setUp();
  await kiosk.authenticateWithPin('dan', DAN.pin);
  pass(8 * HOUR);
  kiosk = await killWhileRecording(kiosk);
  // Sixteen hours after the unheard departure there is no doubt left to settle. The exact match
  // demands a plain arrival, with neither a question nor `isLastLeftToOffice`, since he did check
  // out the evening before.
  pass(16 * HOUR);
  const arrival = { success: true, worker: { id: 'dan', name: 'Dan' }, isCheckOut: false };
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toEqual(arrival);
  expect(present(kiosk)).toEqual(['dan']);
});

// Visits are given in hours after the first arrival. Fifteen hours later his PIN closes the visit
// at once and asks about another day; saying yes opens a second one at hour 15, closed at 15 + 9 =
// 24. If he walks on, the departure stands and one visit remains.
test.each([
  ['has come to another day’s work when he says so', true, [{ checkOut: 15 }, { checkIn: 15, checkOut: 24 }]],
  ['has left, though he walks on when he is asked whether he is back', false, [{ checkOut: 15 }]],
])('who shows himself fifteen hours after his arrival %s', async (_, isNextDay, visits) => {
  const kiosk = await setUp();
  const cameAt = current.phone.now;
  await kiosk.authenticateWithPin('dan', DAN.pin);
  pass(15 * HOUR);
  const left = { success: true, isCheckOut: true, hoursWorked: 15, question: { asks: 'isNextDay', since: cameAt } };
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject(left);
  if (isNextDay) expect(await kiosk.processCheckInOut('dan', 'Dan', 'pin')).toMatchObject({ isCheckOut: false });
  expect(present(kiosk)).toEqual(isNextDay ? ['dan'] : []);
  pass(9 * HOUR);
  if (isNextDay) expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject({ hoursWorked: 9 });

  await createEngine().pushAttendanceCoreOutbox();
  // An open visit has a null `checkOut`, which counts as 0 in the subtraction and so gives a
  // figure that no row expects. A visit left open by mistake therefore fails the match.
  const hour = (time: number | null) => (time! - cameAt) / HOUR;
  const found = (await visitsInLedger()).map(({ checkIn, checkOut }) => ({
    checkIn: hour(checkIn),
    checkOut: hour(checkOut),
  }));
  expect(found).toMatchObject(visits);
});

test('whose visit began where the kiosk stood before is asked whether he has come to its new site', async () => {
  const kiosk = await setUp();
  const since = current.phone.now;
  await kiosk.authenticateWithPin('dan', DAN.pin);
  pass(2 * HOUR);
  // Two hours after his arrival the same PIN would concern the old site. The kiosk first closes
  // that visit, then asks, and opens one at `p-new` once he confirms. Without the question he
  // would be checked out while standing at the new site.
  await kiosk.setProject('p-new', 'Bloc Nou');
  const left = { success: true, isCheckOut: true, question: { asks: 'isNextDay', since } };
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject(left);
  await kiosk.processCheckInOut('dan', 'Dan', 'pin');
  expect(kiosk.getActiveSessions()).toMatchObject([{ workerId: 'dan', projectId: 'p-new' }]);
});

test('who came just before the kiosk’s site was put right has come to the new one when he shows himself again', async () => {
  const kiosk = await setUp();
  await kiosk.authenticateWithPin('dan', DAN.pin);
  pass(4 * MINUTE);
  await kiosk.setProject('p-new', 'Bloc Nou');
  const arrival = { success: true, worker: { id: 'dan', name: 'Dan' }, isCheckOut: false };
  // Four minutes after his arrival a single PIN moves him: the old visit ends and the new one
  // begins at the same instant, with no gap or overlap in the ledger. The exact match shows that
  // no question is put, unlike at eight minutes in the next test.
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toEqual(arrival);
  await createEngine().pushAttendanceCoreOutbox();
  expect(await visitsInLedger()).toMatchObject([
    { projectId: SITE_A.id, checkOut: current.phone.now },
    { projectId: 'p-new', checkIn: current.phone.now, checkOut: null },
  ]);
  // Put to a wrong one, it takes nobody from his site whom it does not expect there.
  await kiosk.setProject('p-wrong', 'Altul');
  // With an empty roster Dan is not expected at this project. His PIN still works because his
  // visit is open, but he is asked whether he leaves instead of being moved.
  await kiosk.syncWorkersFromServer([]);
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject({ question: { asks: 'isLeaving' } });
});

test('who types his PIN again once the kiosk’s site was put right works there all day, though he walks on when he is asked', async () => {
  const kiosk = await setUp();
  const since = current.phone.now;
  await kiosk.authenticateWithPin('dan', DAN.pin);
  await kiosk.authenticateWithPin('eva', EVA.pin);
  pass(8 * MINUTE);
  const putRightAt = current.phone.now;
  await kiosk.setProject('p-new', 'Bloc Nou');
  await kiosk.syncWorkersFromServer([DAN]);
  // Eight minutes after the first arrival he is moved and also asked whether he meant to leave,
  // with `since` still naming that first arrival. He is booked before he answers, so walking on
  // costs him nothing.
  const arrival = { success: true, isCheckOut: false, question: { asks: 'isLeaving', since } };
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject(arrival);
  // The site does not expect her: she has left first, as before.
  const departure = { isCheckOut: true, question: { asks: 'isNextDay', since } };
  expect(await kiosk.authenticateWithPin('eva', EVA.pin)).toMatchObject(departure);
  pass(9 * HOUR);
  // The nine hours count from `putRightAt`, not from the first arrival eight minutes earlier.
  // Those eight minutes belong to the visit at the old site.
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject({ isCheckOut: true, hoursWorked: 9 });
  await createEngine().pushAttendanceCoreOutbox();
  expect((await visitsInLedger()).filter(({ workerId }) => workerId === 'dan')).toMatchObject([
    { projectId: SITE_A.id, checkIn: since, checkOut: putRightAt },
    { projectId: 'p-new', checkIn: putRightAt, checkOut: current.phone.now },
  ]);
});

test('an arrival of which a killed kiosk has not heard is no second one when its worker leaves', async () => {
  let kiosk = await setUp();
  const cameAt = current.phone.now;
  kiosk = await killWhileRecording(kiosk);
  // The arrival is sent before Dan returns, so the kiosk must recognise his visit even when it is
  // no longer waiting in the outbox. Otherwise his evening PIN would book a second arrival.
  await createEngine().pushAttendanceCoreOutbox();
  pass(8 * HOUR);
  const question = { asks: 'isLeaving', since: cameAt };
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject({ question });
  expect(await kiosk.processCheckInOut('dan', 'Dan', 'pin')).toMatchObject({ isCheckOut: true, hoursWorked: 8 });
});

test('a visit that the core has cut off is recorded as interrupted, and the next tap of its worker is an arrival', async () => {
  const kiosk = await setUp();
  await kiosk.authenticateWithPin('eva', EVA.pin);
  pass(30 * HOUR);
  // After thirty hours one PIN does two things: the old visit is left to the office, and a new one
  // starts now. That is why `since` is the present time and not yesterday's, and why the answer is
  // a success despite its question.
  expect(await kiosk.authenticateWithPin('eva', EVA.pin)).toMatchObject({
    success: true,
    isCheckOut: false,
    question: { asks: 'isLeaving', since: current.phone.now },
    isLastLeftToOffice: true,
  });

  const engine = createEngine();
  await engine.pushAttendanceCoreOutbox();
  expect(await visitsInLedger()).toMatchObject([
    { workerId: 'eva', state: 'interrupted' },
    { workerId: 'eva', state: null },
  ]);
  // Three records stand behind two visits, one more than the two arrivals alone would account for.
  expect(await listKioskBacklog(engine)).toEqual([{ workerId: 'eva', count: 3 }]);
});

test('who forgot to leave has come back the next morning also where the kiosk’s clock was a day ahead', async () => {
  const kiosk = await setUp();
  const { phone: clocks } = current;
  // Eva's arrival is stamped 24 h ahead, with an offset that says so. Once the clock is right and
  // 24 h have passed, it shows exactly the stamped time, so a plain subtraction gives 0 hours.
  // Only a kiosk that corrects by the offset of that day finds 24 h and sees yesterday's forgotten
  // visit.
  const now = jest.spyOn(clock, 'now').mockImplementation(() => clocks.now + 24 * HOUR);
  const offset = jest.spyOn(serverTimeOffsetService, 'likelyOffsetMs').mockReturnValue(-24 * HOUR);
  await kiosk.authenticateWithPin('eva', EVA.pin);
  now.mockImplementation(() => clocks.now);
  offset.mockReturnValue(0);
  pass(24 * HOUR);
  expect(await kiosk.authenticateWithPin('eva', EVA.pin)).toMatchObject({ success: true, isLastLeftToOffice: true });
  offset.mockRestore();
});

test('a start checks nobody out, however long he has been there; a refused check-out keeps the session', async () => {
  const kiosk = await setUp();
  await kiosk.authenticateWithPin('dan', DAN.pin);
  pass(9 * HOUR);
  // When the core refuses, the kiosk must report an error and leave the session open. Had it
  // closed the session anyway, the restarted kiosk could not report the nine hours below.
  onBoard.replaced = { submitManualFallback: async () => ({ accepted: false, reason: 'restore_hold' }) };
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject({ error: KIOSK_ERRORS.handOff });
  onBoard.replaced = {};
  expect(await (await start()).authenticateWithPin('dan', DAN.pin)).toMatchObject({ isCheckOut: true, hoursWorked: 9 });
});

test('five wrong PINs lock, over a restart, and the next five for twice as long', async () => {
  let kiosk = await setUp();
  // The fifth wrong PIN is still answered as wrong; the lock shows at the next try, which is
  // refused even with the right PIN. That refusal does not reset the count, so the second round
  // locks for 600 s after 300 s.
  for (const lockMs of [5 * MINUTE, 10 * MINUTE]) {
    for (let tries = 0; tries < 5; tries += 1) {
      expect((await kiosk.authenticateWithPin('dan', '9999')).error).toBe(KIOSK_ERRORS.wrongPin);
    }
    kiosk = await start();
    expect((await kiosk.authenticateWithPin('dan', DAN.pin)).error).toBe(lockedOutError(lockMs / 1000));
    pass(lockMs);
  }
  expect((await kiosk.authenticateWithPin('dan', DAN.pin)).success).toBe(true);
  // A correct PIN after the lock has run out also clears the stored record, so later mistakes do
  // not inherit the doubled lock.
  expect(await keyValue.getItem('@kiosk_pin_lockouts')).toBe('[]');
});

test('a lock lasts as long as it lasts, however somebody sets the clock; a phone that is off only holds it up', async () => {
  const { phone: clocks } = current;
  let kiosk = await setUp();
  const lockedFor = async () => (await kiosk.authenticateWithPin('dan', DAN.pin)).error;
  for (let tries = 0; tries < 5; tries += 1) await kiosk.authenticateWithPin('dan', '9999');
  // No time passes in this loop, the clock is merely set two days ahead and then two days back. A
  // lock that compared clock times would be over in the first case and last for days in the
  // second; here 300 s remain in both.
  for (const error of [48 * HOUR, -48 * HOUR]) {
    jest.spyOn(clock, 'now').mockImplementation(() => clocks.now + error);
    expect(await lockedFor()).toBe(lockedOutError(300));
    kiosk = await start();
    expect(await lockedFor()).toBe(lockedOutError(300));
  }
  pass(4 * MINUTE);
  kiosk = await start();
  // Four of the five minutes have run, so 300 - 240 = 60 s remain. The hour spent switched off
  // must not count towards them, and a further minute with the phone on ends the lock.
  clocks.switchOffAndOn(HOUR);
  kiosk = await start();
  expect(await lockedFor()).toBe(lockedOutError(60));
  pass(MINUTE);
  expect((await kiosk.authenticateWithPin('dan', DAN.pin)).success).toBe(true);
});

test('nobody guesses a PIN whose tries are not counted: on a full phone, or with another firm’s kiosk in between', async () => {
  const kiosk = await setUp();
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: 'lockouts', effect: 'full' }]);
  // The right PIN gets the same answer as the wrong one when the try cannot be stored. Any
  // difference would allow unlimited guessing on a full phone.
  for (const pin of ['1111', DAN.pin]) {
    expect(await kiosk.authenticateWithPin('dan', pin)).toEqual({ success: false, error: KIOSK_ERRORS.noRoom });
  }
  phone.storage.setFaults([]);
  for (let tries = 0; tries < 5; tries += 1) await kiosk.authenticateWithPin('dan', '1111');
  signInAs('manager', 'firma-2');
  await kiosk.setProject('p-z', 'Hala Z');
  // `setUp` signs the first company in again and reloads its project and roster. The lock must
  // survive both the other firm's use of the phone and this reload, or changing kiosks would give
  // five new tries.
  expect((await (await setUp()).authenticateWithPin('dan', DAN.pin)).error).toBe(lockedOutError(300));
});

test('a PIN is stored as its salted hash and its length', async () => {
  const kiosk = await setUp();
  // The stored value is an array of pairs, each holding an id and a record. The pattern skips the
  // first pair and the second one's id, which leaves Eva's record.
  const [, [, record]] = JSON.parse((await keyValue.getItem('@kiosk_worker_pins'))!);
  const salt = `${record.salt}quillmarstone_depot_mixr_v19990817_5e8b2c0d7f1a9346`;
  // The hash is recomputed independently, so this fixes the stored format: the record's salt plus
  // a constant suffix, 10,000 rounds, 32 bytes, SHA-256, in hex. A change to any of these in the
  // service alone fails here.
  expect(record).toMatchObject({ pin: pbkdf2Sync(EVA.pin, salt, 10_000, 32, 'sha256').toString('hex'), length: 6 });
  // Too short, too long, a letter, an inner space and a trailing line break: a PIN must be digits
  // only, and is refused rather than trimmed into shape.
  for (const pin of ['123', '1234567', '12a4', '12 34', '1234\n']) {
    expect((await kiosk.registerPin('ilie', 'Ilie', pin)).error).toBe(KIOSK_ERRORS.pinForm);
  }
});

test('only a PIN that is new or changed is hashed, and nothing tells that without the phone’s keystore', async () => {
  await setUp();
  const hashed = jest.spyOn(crypto, 'pbkdf2Sha256');
  const hashesFor = async (roster: KioskRosterWorker[]) => {
    const kiosk = await start();
    // Cleared after the start, so that the count covers this roster alone.
    hashed.mockClear();
    await kiosk.syncWorkersFromServer(roster);
    return hashed.mock.calls.length;
  };
  const known = { ...DAN, name: 'Dan Pop' };
  const changed = { ...EVA, pin: '7777' };
  expect(await hashesFor([known, EVA])).toBe(0);
  // Ana is new and Eva's PIN has changed, which makes two hashes. Dan differs from the first
  // roster by name alone, so his PIN is not hashed again, though his new name must be stored.
  expect(await hashesFor([{ id: 'ana', name: 'Ana', pin: '1234' }, known, changed])).toBe(2);
  const kiosk = await start();
  expect(kiosk.getWorkerList().map(({ name }) => name)).toEqual(['Dan Pop', 'Ana', 'Eva']);
  expect(await kiosk.authenticateWithPin('eva', EVA.pin)).toMatchObject({ error: KIOSK_ERRORS.wrongPin });
  expect(await kiosk.authenticateWithPin('eva', changed.pin)).toMatchObject({ success: true });

  const stored = (await keyValue.getItem('@kiosk_worker_pins'))!;
  // The quotes are part of the search: the bare digits could occur by chance inside a hex hash,
  // while a PIN stored as a JSON string would stand between quotes.
  for (const pin of [DAN.pin, changed.pin]) expect(stored).not.toContain(`"${pin}"`);
  await secureStore.deleteItem('kiosk_pin_key');
  // Both PINs are the same as those stored, yet both are hashed. Without the key the kiosk cannot
  // tell that they are unchanged, so it has to make them anew.
  expect(await hashesFor([known, changed])).toBe(2);
  hashed.mockRestore();
});

test('all names are there before their PINs are hashed, and whoever types his waits for his own alone', async () => {
  const kiosk = await setUp();
  const hash = crypto.pbkdf2Sha256;
  const hashed = jest.spyOn(crypto, 'pbkdf2Sha256');
  // Hashes of 1111 never finish, others run as usual. The sync is therefore not awaited: Ana's and
  // Eva's PINs stay pending for good while the list and Ion's PIN must already work.
  hashed.mockImplementation((input) => (input.password === '1111' ? new Promise(() => undefined) : hash(input)));
  void kiosk.syncWorkersFromServer([
    { id: 'ana', name: 'Ana', pin: '1111' },
    { ...EVA, pin: '1111' },
    { id: 'ion', name: 'Ion', pin: '2222' },
  ]);
  const all = ['Ana', 'Eva', 'Ion'].map((name) => ({ name, hasPin: true, pinLength: 4 }));
  await until(() => expect(kiosk.getWorkerList()).toMatchObject(all));
  expect(await kiosk.authenticateWithPin('ion', '2222')).toMatchObject({ success: true });
  // Killed meanwhile, and without a network, it goes by what it knew before.
  const restarted = await start();
  // Ana's hash was never made, so the new kiosk does not know her. Eva is still there with her old
  // PIN, because her new one never replaced it, and Dan is gone since the roster left him out.
  expect(restarted.getWorkerList().map(({ name }) => name)).toEqual(['Eva', 'Ion']);
  expect(await restarted.authenticateWithPin('eva', EVA.pin)).toMatchObject({ success: true });
  hashed.mockRestore();
});

test('whoever types his PIN while it is hashed waits for the one in force, also when the manager leaves the phone', async () => {
  const kiosk = await setUp();
  await kiosk.authenticateWithPin('dan', DAN.pin);
  pass(8 * HOUR);
  const hash = crypto.pbkdf2Sha256;
  const finish: (() => void)[] = [];
  const hashed = jest.spyOn(crypto, 'pbkdf2Sha256').mockImplementation(async (input) => {
    const made = await hash(input);
    // The hash is ready but held back until the test calls the collected function, which lets it
    // choose what happens while a PIN is being changed.
    await new Promise<void>((finished) => finish.push(finished));
    return made;
  });
  const change = async (pin: string) => {
    const before = finish.length;
    void kiosk.syncWorkersFromServer([{ ...DAN, pin }]);
    await until(() => expect(finish).toHaveLength(before + 1));
  };
  await change('1111');
  // Typed while 1111 is the PIN being hashed, so it would be wrong against that one. It becomes
  // right when the roster changes to 2222, and must be judged by that newer PIN.
  const leaving = kiosk.authenticateWithPin('dan', '2222');
  await new Promise(setImmediate);
  await change('2222');
  await kiosk.forgetRoster();
  // Restored before the held hashes are released, so that a hash made from now on runs to its end
  // instead of waiting for a release that never comes. The older one, for 1111, is let go first
  // and must not decide the waiting try.
  hashed.mockRestore();
  for (const finished of finish) {
    finished();
    await new Promise(setImmediate);
  }
  expect(await leaving).toMatchObject({ success: true, isCheckOut: true });
});

test('a slow roster does not bring back a PIN that a newer one withdrew', async () => {
  const kiosk = await setUp();
  const hash = crypto.pbkdf2Sha256;
  jest.spyOn(crypto, 'pbkdf2Sha256').mockImplementation(async (input) => (await hash(input)) && hash(input));
  // Both run at once, the older roster naming two workers and the newer none. The last one called
  // must win whatever the order in which they finish, and a new kiosk is asked because it shows
  // what was stored.
  await Promise.all([kiosk.syncWorkersFromServer([DAN, EVA]), kiosk.syncWorkersFromServer([])]);
  expect((await start()).getWorkerList()).toEqual([]);
});

test('whoever came by the kiosk also leaves by it, though the office has taken him off the roster, but does not come back', async () => {
  const kiosk = await setUp();
  await showCard(kiosk, DAN.nfcCardUid);
  await kiosk.authenticateWithPin('eva', EVA.pin);
  await kiosk.syncWorkersFromServer([]);
  pass(8 * HOUR);
  const restarted = await start();
  // The empty roster arrives twice, once while both are present and once after the restart.
  // Neither may remove the card or PIN of somebody whose visit is open; once both have left, the
  // lists of the running and of a new kiosk are empty.
  await restarted.syncWorkersFromServer([]);
  expect(await showCard(restarted, DAN.nfcCardUid)).toMatchObject({ isCheckOut: true, hoursWorked: 8 });
  expect(await restarted.authenticateWithPin('eva', EVA.pin)).toMatchObject({ isCheckOut: true, hoursWorked: 8 });
  expect([restarted.getWorkerList(), (await start()).getWorkerList()]).toEqual([[], []]);
});

test('who skipped the PIN on his last evening is not present for good, and leaves neither name nor PIN behind', async () => {
  const kiosk = await setUp();
  await kiosk.authenticateWithPin('dan', DAN.pin);
  await kiosk.authenticateWithPin('eva', EVA.pin);
  await kiosk.syncWorkersFromServer([EVA]);
  pass(15 * HOUR);
  await kiosk.syncWorkersFromServer([EVA]);
  // After 15 hours both still count as present, after 17 neither does, so an open session lapses
  // in between. Until then Dan's data is kept, although the roster no longer names him.
  expect(present(kiosk)).toEqual(['dan', 'eva']);
  pass(2 * HOUR);
  expect(present(kiosk)).toEqual([]);
  // This sync comes after his session has lapsed, so nothing holds his entry any longer and it can
  // be cleared from the list and from the stored sessions.
  await kiosk.syncWorkersFromServer([EVA]);
  expect(kiosk.getWorkerList()).toMatchObject([{ id: 'eva', isCheckedIn: false }]);
  expect(await keyValue.getItem('@kiosk_active_sessions')).not.toContain('Dan');
});

test('whoever comes to another day’s work after he was taken off the roster can still leave in the evening', async () => {
  const kiosk = await setUp();
  await kiosk.authenticateWithPin('dan', DAN.pin);
  await kiosk.syncWorkersFromServer([]);
  pass(15 * HOUR);
  await kiosk.authenticateWithPin('dan', DAN.pin);
  // The PIN above closed yesterday's visit, and this confirms a new one though he is off the
  // roster. His PIN must outlive the moment between the two, or he could not check out in the
  // evening.
  expect(await kiosk.processCheckInOut('dan', 'Dan', 'pin')).toMatchObject({ isCheckOut: false });
  pass(8 * HOUR);
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject({ isCheckOut: true, hoursWorked: 8 });
});

test('another company finds nothing, books nothing, and begins empty', async () => {
  const first = await setUp();
  await first.authenticateWithPin('dan', DAN.pin);
  signInAs('manager', 'firma-2');
  const known = (kiosk: KioskService) => [...kiosk.getWorkerList(), ...present(kiosk), ...kiosk.getActivityLog()];
  // The kiosk object is the one set up for the first company. It must notice that somebody else is
  // signed in and show nothing, without being restarted.
  expect([first.isConfigured(), known(first)]).toEqual([false, []]);
  expect((await first.authenticateWithPin('eva', EVA.pin)).error).toBe(KIOSK_ERRORS.noProject);

  // The change of company fails halfway, at the card mappings. A kiosk started after that must
  // count as not configured rather than mix the data of two firms, and a second attempt must still
  // succeed.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: 'nfc_card', effect: 'fail' }]);
  await expect(first.setProject('p-z', 'Hala Z')).rejects.toThrow();
  phone.storage.setFaults([]);
  expect((await start()).isConfigured()).toBe(false);
  await first.setProject('p-z', 'Hala Z');
  const second = await start();
  expect([second.isConfigured(), known(first), known(second)]).toEqual([true, [], []]);
});

test('a kiosk whose manager’s session has ended takes colleagues down, and they are sent once she is back', async () => {
  const kiosk = await setUp();
  // Nobody is signed in from here on, yet arrival, restart and departure all work. The records
  // wait and are pushed in one go once a manager is back.
  useAuthStore.setState({ isAuthenticated: false, user: null, workerId: null, sessionToken: null });
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject({ success: true, isCheckOut: false });
  pass(HOUR);
  expect(await (await start()).authenticateWithPin('dan', DAN.pin)).toMatchObject({ isCheckOut: true, hoursWorked: 1 });
  const engine = createEngine();
  signInAs('manager');
  expect(await engine.pushAttendanceCoreOutbox()).toMatchObject({ pushed: 2, errors: [] });
  expect(await listKioskBacklog(engine)).toEqual([{ workerId: 'dan', count: 2 }]);
});

test.each([
  '@kiosk_config',
  '@kiosk_worker_pins',
  '@kiosk_active_sessions',
  '@kiosk_pin_lockouts',
  '@nfc_card_mappings',
])('while %s cannot be read, nothing is decided or written', async (matching) => {
  // Dan's visit is opened before the fault is set, so there is something to lose: a kiosk that
  // took an unreadable store for an empty one could overwrite it.
  await (await setUp()).authenticateWithPin('dan', DAN.pin);
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', matching, effect: 'fail' }]);
  const kiosk = await start();
  expect(await kiosk.initialize()).toBe(false);
  expect((await kiosk.authenticateWithPin('dan', DAN.pin)).success).toBe(false);
  await expect(kiosk.syncWorkersFromServer([])).rejects.toThrow();
  await expect(kiosk.setProject('p-b', 'Bloc B')).rejects.toThrow();

  phone.storage.setFaults([]);
  pass(HOUR);
  // The same kiosk object recovers once reading works, without a new start. That Dan is checked
  // out by card shows that his session and card outlived the refused roster and project changes.
  expect(await showCard(kiosk, DAN.nfcCardUid)).toMatchObject({ success: true, isCheckOut: true });
});

test('a session that cannot be stored is no success, and the second try books no second visit', async () => {
  const kiosk = await setUp();
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', matching: 'sessions', times: 2, effect: 'full' }]);
  expect((await kiosk.authenticateWithPin('dan', DAN.pin)).error).toBe(KIOSK_ERRORS.sessionStore);
  expect(await kiosk.authenticateWithPin('dan', DAN.pin)).toMatchObject({ success: true, isCheckOut: false });
  // The first try failed after the core had recorded the arrival. The second must take up that
  // record, so one entry is expected, not two.
  expect(await current.phone.module.listUnresolvedAttendanceOutbox(100, 'dan')).toHaveLength(1);
});

test('a cancelled read leaves no trace and takes no later card; an unknown card is logged', async () => {
  const kiosk = await setUp();
  // The read is cancelled at two moments: right after it was asked for, and once the reader waits
  // for a card. In both the promise must settle as cancelled, and a card held up afterwards must
  // find no reader.
  for (const isWaiting of [false, true]) {
    const answer = kiosk.authenticateWithNfc();
    if (isWaiting) await until(() => expect(phone.nfc.state().isWaiting).toBe(true));
    await kiosk.stopReading();
    expect(await answer).toMatchObject({ cancelled: true });
    expect(phone.nfc.hold(DAN.nfcCardUid)).toBe(false);
  }
  const { error } = await showCard(kiosk, '04000000');
  expect(error).toBe('Card neînregistrat. Contactează administratorul.');
  // The exact length of the log also proves that the two cancelled reads left no entry.
  expect(kiosk.getActivityLog()).toMatchObject([{ workerId: 'unknown', action: 'failed_auth', details: error }]);
});

test('a colleague at the kiosk does not end the manager’s duty stop', async () => {
  const kiosk = await setUp();
  const { module } = current.phone;
  await module.configure({ ...workerConfiguration([]), privacyDutyStop: { invalid: true } }, [SITE_A]);
  await kiosk.authenticateWithPin('dan', DAN.pin);
  // This command names no worker and stands for an automatic check-in on the phone itself. It must
  // still be refused as `duty_stopped` after Dan's arrival, which was booked for a colleague and
  // may not lift the stop.
  const command = { action: 'checkin', projectId: SITE_A.id, reasonCode: 'auto_checkin' } as const;
  expect(await module.submitManualFallback(command)).toMatchObject({ reason: 'duty_stopped' });
});
