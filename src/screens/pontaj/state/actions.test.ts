/*
 * Drives PontajActions through the handlers behind the buttons and checks three outcomes: the
 * commands sent to the core, the alerts shown, and the store that holds picker, receipt and busy
 * flag. Check-in and check-out are mocks, while permissions, camera and time come from the
 * simulated phone. The actions read the facts through a getter, so a test can change the world
 * while a press is still waiting. Each test gets new facts, a new instance and a new alert list;
 * the nested setups run after the shared one and build on it.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { permissions } from '#platform/permissions';
import { sessionStoreStarted } from '@/services/attendanceCore/testing';
import { type PontajConfigView, pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { type AlertRequest, alertService } from '@/services/feedback/alertService';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { offlineSyncService, type SyncStatus } from '@/services/offlineSync/offlineSyncService';
import type { SyncResult } from '@/services/offlineSync/syncResult';
import { manualCheckInService } from '@/services/timeTracking/manualCheckInService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import type { CheckOutResult } from '@/services/timeTracking/timeTrackingService/types';
import { captureSession } from '@/store/signedIn';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { formatWorkerTime } from '@/utils/workerDate';
import { type ActionFacts, PontajActions } from './actions';
import { countNotedPresses } from './testing';

/**
 * The arrival is a fixed moment, so the lengths in the receipts depend on the departure alone.
 */
const SESSION = {
  workerId: 'bogdan',
  projectId: 'casa',
  projectName: 'Casa',
  checkInTime: 1_700_000_000_000,
  date: '',
};
/**
 * Reports success, but the reason says that nobody knows how it went. The tests expect it to be
 * told as pending, never as a finished check-in or check-out.
 */
const UNANSWERED = { success: true, fallbackReason: 'progress_unknown:native_manual_checkin_timeout' };
/**
 * Latitude 44 is the middle of the only site, and 45 lies far outside its radius of 100. The
 * accuracy of 150 comes back in the photo tests.
 */
const fixAt = (latitude: number) => ({ latitude, longitude: 26, ageMs: 0, at: clock.now(), accuracyM: 150 });

const checkIn = jest.fn<Promise<CheckOutResult>, unknown[]>();
const checkOut = jest.fn<Promise<CheckOutResult>, []>();
const forceReset = jest.fn(async () => undefined);
/**
 * Tests either replace this object or change it in place, and the getter given to the actions sees
 * both.
 */
let facts: ActionFacts;
let actions: PontajActions;
let config: Partial<PontajConfigView>;
let alerts: AlertRequest[];
/** What the worker does while an alert stands, and which button he presses. */
let answer: () => number;

/**
 * Counts the departure from the arrival in SESSION: 8.5 hours are 30,600,000 ms, which a receipt
 * shows as 8h 30m.
 */
const leaveAfter = (hours: number) => {
  const left = new Date(SESSION.checkInTime + hours * 3_600_000).toISOString();
  checkOut.mockResolvedValue({ success: true, entry: { checkOut: left } as CheckOutResult['entry'] });
};
const titles = () => alerts.map(({ title }) => title);
/**
 * Waits until the promise callbacks already queued have run, for cases where the answer to an
 * alert is acted on after the handler has returned.
 */
const answered = () => new Promise(setImmediate);

beforeAll(sessionStoreStarted);
beforeEach(() => {
  jest.restoreAllMocks();
  jest.clearAllMocks();
  // Has to come before the facts are built, because the assignment scope takes the generation of
  // the session that is open at that moment.
  signInAs(BOGDAN);
  // By default the first button is pressed, which in the question before a check-out is
  // "Anulează". A test that wants to confirm answers 1.
  [alerts, answer, config] = [[], () => 0, { mode: 'manual' }];
  // Reads the variable at each call, so a test may put other rules in place after this setup.
  jest.spyOn(pontajModeService, 'getConfig').mockImplementation(() => config as PontajConfigView);
  // push returns the new length, which is never 0 here, so the alert resolves to the index that
  // answer() gives. The alert is recorded first, so answer() can look at it.
  jest.spyOn(alertService, 'show').mockImplementation(async (alert) => alerts.push(alert) && answer());
  checkIn.mockResolvedValue({ success: true, operationId: 'op_1' });
  leaveAfter(8.5);
  facts = {
    owner: BOGDAN,
    tracking: { activeSession: null, hasHydratedSession: true, checkIn, checkOut, forceReset },
    isCheckedIn: false,
    runningSince: null,
    hasFinished: false,
    recordsAlone: true,
    isLookedFor: false,
    lacksPermission: false,
    isHistoryReady: true,
    isReadOnly: false,
    candidates: [{ _id: 'casa', name: 'Casa', companyId: 'firma-1', location: { lat: 44, lng: 26, radius: 100 } }],
    assignmentScope: {
      ...BOGDAN,
      sessionGeneration: captureSession().sessionGeneration!,
      source: 'authenticated_worker_snapshot',
      kind: 'assigned',
      projectIds: ['casa'],
    },
    readFix: () => fixAt(44),
    askCore: async () => undefined,
  };
  // Passing the object itself would freeze the facts as they were when the instance was made, and
  // the tests that change them in mid-press would prove nothing.
  actions = new PontajActions(() => facts);
});

describe('the start button', () => {
  // Success alone does not decide the title: a review, a pending write or an unanswered core each
  // change it. A refusal and a thrown error are told apart as well.
  test.each<[CheckOutResult | Error, string]>([
    [{ success: true }, 'Check-in reușit!'],
    [{ success: true, needsReview: true }, 'Pontaj salvat cu verificare'],
    [{ success: true, localMaterializationState: 'pending' }, 'Acțiune în așteptare'],
    [UNANSWERED, 'Acțiune în așteptare'],
    [{ success: false, error: 'restore_hold' }, 'Eroare'],
    [new Error('broken'), 'Eroare pontaj'],
  ])('sends one command for two presses, and tells %j as "%s"', async (result, title) => {
    checkIn.mockImplementation(() => (result instanceof Error ? Promise.reject(result) : Promise.resolve(result)));
    // Both presses start before either has finished, so the second meets the first still at work.
    // One command and one alert show that it was dropped.
    await Promise.all([actions.handleCheckIn(), actions.handleCheckIn()]);
    expect([checkIn.mock.calls, titles()]).toEqual([[['casa', 'Casa']], [title]]);
    // Checked after the thrown error too: a flag left standing would keep the button dead.
    expect(actions.store.getState().isCheckingIn).toBe(false);
  });

  test('waits for no note of the press: the phone may be slow to write one', async () => {
    // This promise never settles, so a handler that waited for the write would hang until the test
    // timed out.
    jest.spyOn(keyValue, 'setItem').mockReturnValue(new Promise(() => undefined));
    await actions.handleCheckIn();
    expect(titles()).toEqual(['Check-in reușit!']);
  });

  // The first three presses are dropped without a word. The others are answered with an alert, but
  // none of the six reaches the core.
  test.each<[Partial<ActionFacts>, Partial<PontajConfigView>, string[]]>([
    [{ isReadOnly: true }, {}, []],
    [{ isHistoryReady: false }, {}, []],
    [{ isCheckedIn: true }, {}, []],
    [{}, { canSelfClock: false }, ['Pontaj blocat']],
    [{ readFix: () => fixAt(45) }, {}, ['Eroare localizare']],
    [{ readFix: () => null }, { requirePhoto: true }, ['Pontaj manual']],
  ])('sends nothing with %j and the rules %j', async (change, rules, told) => {
    // Both are replaced before the press, since the handler reads them when it starts.
    [facts, config] = [{ ...facts, ...change }, rules];
    await actions.handleCheckIn();
    expect([checkIn.mock.calls, titles()]).toEqual([[], told]);
  });

  // Three things decide the outcome: whether he may clock himself, whether a position comes, and
  // whether the phone records by itself. Where it does, he is told that he is back at work; where
  // it does not, he picks his site or is refused.
  test.each<[string, Partial<PontajConfigView>, boolean, boolean, unknown[], string[]]>([
    ['checks him in as soon as he is seen', {}, true, true, [['casa', 'Casa']], ['Check-in reușit!']],
    ['leaves that to the phone where he may not', { canSelfClock: false }, true, true, [], ['Ai reluat munca.']],
    ['leaves that to the phone while it does not see him', {}, false, true, [], ['Ai reluat munca.']],
    ['lets him name his site where the phone cannot do it', {}, false, false, [], []],
    ['sends him to his chief where nobody else can', { canSelfClock: false }, false, false, [], ['Pontaj blocat']],
  ])('of who has ended his duty, and is back, %s', async (_, rules, isSeen, recordsAlone, sent, told) => {
    let hasStopped = true;
    // Clearing the stop is what lets a position appear in readFix below, so an order that looked
    // first and cleared later would find nothing.
    jest.spyOn(timeTrackingService, 'clearExplicitDutyStop').mockImplementation(async () => {
      hasStopped = false;
    });
    // Every wait ends on the next turn of the event loop, so the search for a position runs to its
    // end without real time passing.
    jest.spyOn(clock, 'setTimeout').mockImplementation((run) => setImmediate(run) as never);
    facts = {
      ...facts,
      hasFinished: true,
      isLookedFor: true,
      recordsAlone,
      readFix: () => (hasStopped || !isSeen ? null : fixAt(44)),
    };
    config = rules;
    await actions.handleCheckIn();
    expect([checkIn.mock.calls, titles()]).toEqual([sent, told]);
    // In this table the picker opens exactly where no alert was shown: he gets a message or a
    // choice, never both.
    expect(actions.store.getState().isPickerOpen).toBe(told.length === 0);
  });

  // A sync that succeeded with one entry still waiting proves nothing about this check-in, so only
  // success together with an empty queue may name the supervisor.
  test.each([
    [true, 0, 'Pontaj trimis pentru aprobare'],
    [true, 1, 'Pontaj salvat cu verificare'],
    [false, 0, 'Pontaj salvat cu verificare'],
  ])('says that the supervisor was sent it only once it was: %s, %s', async (success, pendingCount, title) => {
    config = { mode: 'supervisor_approval', requiresSupervisorApproval: true };
    jest.spyOn(offlineSyncService, 'startAndForceSync').mockResolvedValue({ success } as SyncResult);
    jest.spyOn(offlineSyncService, 'getStatus').mockReturnValue({ pendingCount } as SyncStatus);
    await actions.handleCheckIn();
    expect(titles()).toEqual([title]);
  });

  // The reset is offered only with no dead letters. With one, the alert has just its "OK", and
  // nothing can be reset from it.
  test.each([
    [0, ['OK', 'Resetează starea'], 1],
    [1, ['OK'], 0],
  ])(
    'with %d dead letters offers %j against a visit that seems open, and the way out stands out',
    async (offlineV2DeadLetterCount, buttons, resets) => {
      jest.spyOn(offlineSyncService, 'getStatus').mockReturnValue({ offlineV2DeadLetterCount } as SyncStatus);
      checkIn.mockResolvedValue({ success: false, error: 'Ești pontat.', errorCode: 'already_checked_in' });
      // Presses the last button: of two that is index 1, the reset; of one it is index 0, the
      // plain "OK".
      answer = () => (alerts.at(-1)!.buttons ?? ['OK']).length - 1;
      await actions.handleCheckIn();
      // The reset follows the answer to the alert, which the handler need not have waited for.
      await answered();
      expect(alerts[0]).toMatchObject({ buttons, destructive: true });
      expect(forceReset).toHaveBeenCalledTimes(resets);
    },
  );
});

const HELD = expect.stringContaining('închei recuperarea');

// Codes are translated and an unknown one gives a general sentence, while a refusal that already
// is a sentence for the worker passes unchanged.
test.each([
  ['restore_hold', HELD],
  ['session_already_open', expect.stringContaining('altă parte')],
  ['No worker ID available', expect.stringContaining('contul s-a schimbat')],
  ['worker_scope_missing', 'Nu s-a putut înregistra pontajul'],
  ['Acest muncitor poate fi pontat doar din kiosk', 'Acest muncitor poate fi pontat doar din kiosk'],
])('a check-in that is refused with "%s" is explained in words', async (error, message) => {
  checkIn.mockResolvedValue({ success: false, error });
  await actions.handleCheckIn();
  // The same refusal also goes through the pick without GPS, which has a title of its own.
  await actions.handleManualNoGpsPick('casa');
  expect(alerts).toMatchObject([{ message }, { title: 'Pontaj neconfirmat' }]);
  // An underscore would betray a raw code in the text.
  expect(alerts[1]!.message).not.toMatch(/_/);
});

test('a core that broke off may have recorded the visit, and its own words say nothing to a worker', async () => {
  const message = expect.stringContaining('Verifică istoricul');
  // The error text is meant for a log. The code beside it says that the outcome is unknown, which
  // is why the worker is sent to his history and not told that it failed.
  const BROKEN = { success: false, error: 'check-out: binder died', errorCode: 'native_core_failed' } as const;
  checkIn.mockResolvedValue(BROKEN);
  checkOut.mockResolvedValue(BROKEN);
  await actions.handleCheckIn();
  await actions.handleManualNoGpsPick('casa');
  // Added only now, because the stop needs an open visit and the two check-ins before it must not
  // find one.
  Object.assign(facts.tracking, { activeSession: SESSION });
  await actions.handleCheckOut({ skipConfirmation: true });
  expect(alerts).toMatchObject([{ message }, { message }, { message }]);
});

describe('a press before the phone sees him', () => {
  // Stands in for readFix as a mock, so a test can line up the looks one by one and count them.
  const look = jest.fn<ReturnType<ActionFacts['readFix']>, []>();
  beforeEach(() => {
    look.mockReset().mockReturnValue(null);
    facts = { ...facts, isLookedFor: true, readFix: look };
    jest.spyOn(clock, 'setTimeout').mockImplementation((run) => setImmediate(run) as never);
  });

  test('waits for his position, and another one changes nothing', async () => {
    // Five looks find nothing and the sixth finds him: the values given once are used up before
    // the lasting one applies.
    for (let looks = 0; looks < 5; looks += 1) look.mockReturnValueOnce(null);
    look.mockReturnValue(fixAt(44));
    await Promise.all([actions.handleCheckIn(), actions.handleCheckIn()]);
    expect([checkIn.mock.calls, titles()]).toEqual([[['casa', 'Casa']], ['Check-in reușit!']]);
  });

  test('is forgotten where the phone has recorded him meanwhile', async () => {
    // Not awaited on purpose. The handler runs up to its first wait, and the next line changes the
    // facts under it.
    const pressed = actions.handleCheckIn();
    facts = { ...facts, isCheckedIn: true };
    await pressed;
    expect([checkIn.mock.calls, titles(), actions.store.getState().isPickerOpen]).toEqual([[], [], false]);
  });

  // The limit is an accuracy of 100: a fix on the site with 20 is taken, one with 101 is not, and
  // he names the site himself.
  test.each([
    ['waits for a better position than one that names the wrong site', 20, [['casa', 'Casa']], ['Check-in reușit!']],
    ['lets him name his site where there is none', 101, [], []],
  ])('of whom the phone should have recorded %s', async (_, accuracyM, sent, told) => {
    // These fixes are precise in form but lie outside the site; answering them at once would tell
    // him that he is in the wrong place.
    for (let looks = 0; looks < 5; looks += 1) look.mockReturnValueOnce(fixAt(45));
    look.mockReturnValue({ ...fixAt(44), accuracyM });
    await actions.handleCheckIn({ weakestM: 100 });
    expect([checkIn.mock.calls, titles()]).toEqual([sent, told]);
    expect(actions.store.getState().isPickerOpen).toBe(told.length === 0);
  });

  test.each([
    ['granted', [['casa', 'Casa']]],
    ['denied', []],
  ] as const)(
    'asks once for the permission that Android has taken back, and goes on when it is %s',
    async (answer, sent) => {
      phone.permissions.takeBack('locationForeground');
      phone.permissions.answerRequestsWith(answer);
      const ask = jest.spyOn(permissions, 'request');
      // He is not being looked for at first, and only the core's answer after the grant changes
      // that.
      facts = { ...facts, isLookedFor: false, lacksPermission: true };
      // What the page shows comes from the core, and it need not answer at once.
      facts.askCore = async () => {
        // When the request is denied, the core never reports a change, so the handler ends with
        // the picker open.
        if (phone.permissions.state().statuses.locationForeground !== 'granted') return;
        facts = { ...facts, isLookedFor: true, lacksPermission: false };
        // Holds the position back until more than three looks have been made, so one look right
        // after the grant would not be enough.
        if (look.mock.calls.length > 3) look.mockReturnValue(fixAt(44));
      };
      await actions.handleCheckIn();
      expect([checkIn.mock.calls, actions.store.getState().isPickerOpen]).toEqual([sent, sent.length === 0]);
      // One request in all, whichever way he answered: a refusal must not bring the same question
      // again.
      expect(ask.mock.calls).toEqual([['locationForeground']]);
      // The simulated phone outlives the test, so its answer is put back for those that follow.
      phone.permissions.answerRequestsWith('granted');
    },
  );

  test('tells the next worker nothing', async () => {
    const pressed = actions.handleCheckIn();
    // The press belongs to the worker who made it. Once another one has signed in, it may not
    // send, show an alert or open the picker.
    signInAs(CARMEN);
    await pressed;
    expect([checkIn.mock.calls, titles(), actions.store.getState().isPickerOpen]).toEqual([[], [], false]);
  });

  test('lets him name his site when none came, and is no question for the next start', async () => {
    const noted: number[] = [];
    // Writes down how many presses are on record each time the core is asked, that is, while the
    // handler is still waiting.
    facts.askCore = async () => void noted.push(await countNotedPresses());
    await actions.handleCheckIn();
    expect([checkIn.mock.calls, titles(), actions.store.getState().isPickerOpen]).toEqual([[], [], true]);
    // The press was on record during the wait, and the next step shows that it is gone afterwards,
    // so a restart has nothing to take up.
    expect(noted).toContain(1);
    // The handler may return before the note is removed, so this polls instead of checking once.
    await until(async () => expect(await countNotedPresses()).toBe(0));
  });

  test.each<[string, Partial<ActionFacts>, Partial<PontajConfigView>, string[]]>([
    ['has refused his location', { isLookedFor: false }, {}, []],
    ['may not record himself', {}, { canSelfClock: false }, ['Pontaj blocat']],
  ])('is answered at once to whoever %s', async (_, change, rules, told) => {
    [facts, config] = [{ ...facts, ...change }, rules];
    await actions.handleCheckIn();
    // No timer at all was set: where waiting cannot help him, he is answered without it.
    expect([jest.mocked(clock.setTimeout).mock.calls.length, titles()]).toEqual([0, told]);
  });
});

describe('without a position', () => {
  beforeEach(async () => {
    // Has to be in place before the press, since it is the missing position that opens the picker.
    facts.readFix = () => null;
    await actions.handleCheckIn();
  });

  test('the worker picks his site, and the check-in is marked for a review', async () => {
    expect(actions.store.getState().isPickerOpen).toBe(true);
    // Two picks at once, like two presses of the button, make one check-in.
    await Promise.all([actions.handleManualNoGpsPick('casa'), actions.handleManualNoGpsPick('casa')]);
    expect(checkIn.mock.calls).toEqual([
      ['casa', 'Casa', expect.objectContaining({ missingGps: true, supervisorReviewRequired: true })],
    ]);
    expect([titles(), actions.store.getState().isPickerOpen]).toEqual([['Pontaj salvat pentru verificare'], false]);
  });

  // Both changes come after the picker was opened, so the pick has to check again and not rely on
  // what held at the press. A read-only store leaves only the way to close; under another worker a
  // review can still be asked for.
  test.each([
    ['the store has turned read-only', () => Object.assign(facts, { isReadOnly: true }), ['Închide']],
    ['another worker has signed in', () => signInAs(CARMEN), ['Închide', 'Cere verificare']],
  ])('the pick is refused when %s', async (_, meanwhile, buttons) => {
    meanwhile();
    await actions.handleManualNoGpsPick('casa');
    expect(checkIn).not.toHaveBeenCalled();
    expect(alerts).toMatchObject([{ message: expect.stringContaining('contul s-a schimbat'), buttons }]);
  });
});

describe('with a photo', () => {
  beforeEach(async () => {
    jest.spyOn(console, 'log').mockImplementation();
    jest.spyOn(console, 'error').mockImplementation();
    phone.permissions.set('camera', 'granted');
    phone.camera.setUsed(true);
    // The core tells it by the server's time, whatever the phone's clock shows.
    facts.readFix = () => ({ ...fixAt(44), at: clock.now() - 7_200_000 });
    // This press fails on purpose. It leaves behind the position that handlePhotoCheckIn goes on
    // with, and the calls and alerts that it made are cleared so that each test counts only its
    // own.
    checkIn.mockResolvedValueOnce({ success: false });
    await actions.handleCheckIn();
    checkIn.mockClear();
    alerts.length = 0;
  });

  test('a check-in that breaks off is explained in words, and its cause stays in the log', async () => {
    const cause = new Error('binder died');
    checkIn.mockRejectedValue(cause);
    await actions.handlePhotoCheckIn();
    expect(alerts).toMatchObject([{ message: expect.stringContaining('Verifică istoricul') }]);
    // The worker reads a plain sentence, and the original error travels along as the cause, so the
    // log still shows what broke.
    expect(console.error).toHaveBeenCalledWith(expect.any(String), expect.objectContaining({ cause }));
  });

  test('a camera that he has refused for good is named, and one press leads to the settings', async () => {
    jest.spyOn(console, 'warn').mockImplementation();
    // Undetermined lets the first press bring up the system's question, which he refuses. The
    // second press finds the refusal and offers the settings.
    phone.permissions.set('camera', 'undetermined');
    phone.permissions.answerRequestsWith('denied');
    // Index 1 is the button that leads to the settings. The first alert gets the same answer, and
    // the check between the presses shows that it opens nothing.
    answer = () => 1;
    await actions.handlePhotoCheckIn();
    expect(phone.settings.page()).toBeNull();
    await actions.handlePhotoCheckIn();
    expect(titles()).toEqual(['Foto necesara', 'Camera nu este permisă']);
    expect(phone.settings.page()).toMatchObject({ action: 'android.settings.APPLICATION_DETAILS_SETTINGS' });
    phone.settings.leave();
    phone.permissions.answerRequestsWith('granted');
  });

  // Only a confirmed check-in enters the manual history. The unanswered one also says success, yet
  // it leaves no entry and is told as pending.
  test.each([
    [{ success: false, error: 'restore_hold' }, ['Eroare'], 0],
    [UNANSWERED, ['Acțiune în așteptare'], 0],
    [{ success: true, operationId: 'op_1' }, [], 1],
  ])('%j is told as %j', async (result, told, recorded) => {
    checkIn.mockResolvedValue(result);
    await actions.handlePhotoCheckIn();
    // The third argument carries the details of the check-in: the photo as a local file, and the
    // accuracy of 150 from fixAt.
    expect(checkIn.mock.calls[0]![2]).toMatchObject({
      manualPhotoUri: expect.stringMatching(/^file:/),
      gpsAccuracyAtCheckin: 150,
    });
    expect([titles(), (await manualCheckInService.getHistory()).length]).toEqual([told, recorded]);
    expect(alerts.map(({ message }) => message).join()).not.toContain('_');
  });

  test('a worker whose session has ended reads so in his language', async () => {
    // Changed after the setup, so the position is there and only the missing identity can refuse
    // him.
    facts.owner = { companyId: null, workerId: null };
    await actions.handlePhotoCheckIn();
    expect(alerts).toMatchObject([{ message: expect.stringContaining('contul s-a schimbat') }]);
  });

  test('a position of more than five minutes ago names no site', async () => {
    // One second over five minutes. readFix would still give a new position, so the refusal shows
    // that the photo goes by the one from the earlier press. That one was stamped two hours behind
    // the phone's clock and yet is accepted in the tests above, so its age is not the plain
    // difference between the two.
    await phone.time.advance(301_000);
    await actions.handlePhotoCheckIn();
    expect(titles()).toEqual(['GPS necesar']);
  });
});

test('both buttons name the minute at which they were pressed, however long the core takes', async () => {
  const afterMinute = async () => {
    // The core takes a whole minute to answer, so a time read after the answer would name the next
    // minute.
    await phone.time.advance(60_000);
    return { success: true };
  };
  checkIn.mockImplementation(afterMinute);
  checkOut.mockImplementation(afterMinute);
  const came = formatWorkerTime(clock.now());
  await actions.handleCheckIn();
  expect(alerts[0]!.message).toBe(`Ai fost pontat la ${came}`);

  facts.tracking.activeSession = SESSION;
  // Read again just before the second press, because the check-in has moved the clock on.
  const left = formatWorkerTime(clock.now());
  await actions.handleCheckOut({ skipConfirmation: true });
  expect(actions.store.getState().receipt?.line).toContain(`–${left} · `);
});

describe('the stop', () => {
  beforeEach(() => {
    facts.tracking.activeSession = SESSION;
  });

  test('asks first, and can be tried again after "Anulează"', async () => {
    await actions.handleCheckOut();
    expect(checkOut).not.toHaveBeenCalled();
    answer = () => 1;
    // Confirmed twice at once, and still closed once. The cancelled attempt before it has left
    // nothing that blocks a new one.
    await Promise.all([actions.handleCheckOut(), actions.handleCheckOut()]);
    expect(checkOut).toHaveBeenCalledTimes(1);
    // The clock times depend on the time zone of the machine, so only their form is checked; the
    // length is exact.
    expect(actions.store.getState().receipt?.line).toMatch(/^\d\d:\d\d–\d\d:\d\d · 8h 30m la Casa$/);
  });

  // With +1 the phone's clock was put an hour ahead during the visit. The arrival shown moves by
  // that hour and the departure moves with it, so the length stays 8h 30m; without the correction
  // the receipt would be an hour off.
  test.each([1, -10])('counts no hour by which the clock was set in mid-shift: %s', async (setByHours) => {
    const setByMs = setByHours * 3_600_000;
    // A clock set forward lowers the offset to the server's time by the same amount, hence the
    // minus.
    jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(-setByMs);
    facts.tracking.activeSession = { ...SESSION, clockOffsetMs: 0 };
    facts.runningSince = SESSION.checkInTime + setByMs;
    // Both ends of a visit are told by the clock of its arrival.
    leaveAfter(8.5);
    await actions.handleCheckOut({ skipConfirmation: true });
    const [came, left] = [0, 8.5].map((hours) => formatWorkerTime(facts.runningSince! + hours * 3_600_000));
    expect(actions.store.getState().receipt?.line).toBe(`${came}–${left} · 8h 30m la Casa`);

    // The core has seen him leave, long before he says so.
    checkOut.mockResolvedValue({ success: true, leftAt: SESSION.checkInTime + 4 * 3_600_000 });
    await actions.handleCheckOut({ skipConfirmation: true });
    expect(actions.store.getState().receipt?.line).toMatch(/ · 4h( 0m)? la Casa$/);
  });

  // What he confirmed was one particular visit. The last row keeps the session and changes only
  // the worker, so comparing sessions would not be enough.
  test.each([
    ['has ended', () => Object.assign(facts.tracking, { activeSession: null })],
    ['is another', () => Object.assign(facts.tracking, { activeSession: { ...SESSION, checkInTime: 1 } })],
    ['is no longer the signed-in worker’s', () => signInAs(CARMEN)],
  ])('closes no shift that %s by the time of the answer', async (_, meanwhile) => {
    // Runs while the question stands: the world changes first, and then he confirms.
    answer = () => {
      meanwhile();
      return 1;
    };
    await actions.handleCheckOut();
    // Two alerts, the question and the news that the visit has changed, and no command to the
    // core.
    expect([checkOut.mock.calls, titles()]).toEqual([[], ['Confirmare Check-out', 'Pontaj schimbat']]);
  });

  // The first row reports success without a known outcome. A receipt would promise him a departure
  // that nobody has confirmed.
  test.each([
    [UNANSWERED, 'Acțiune în așteptare'],
    [{ success: false }, 'Eroare'],
    [{ success: false, error: 'restore_hold' }, 'Eroare'],
  ])('gives no receipt for %j', async (result, title) => {
    checkOut.mockResolvedValue(result);
    await actions.handleCheckOut({ skipConfirmation: true });
    expect(alerts[0]!.message).not.toContain('_');
    // Stays null beside the alert, so the screen cannot show a finished visit and a failure
    // together.
    expect([titles(), actions.store.getState().receipt]).toEqual([[title], null]);
  });
});
