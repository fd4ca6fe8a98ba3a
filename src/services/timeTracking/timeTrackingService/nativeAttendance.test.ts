/*
 * Runs the service against a simulated phone whose native core records attendance, with a real
 * ledger between the two. A check-in or check-out goes to the core, its outbox is then carried
 * into the ledger, and only after that does the service take up or let go of the visit; lookAtCore
 * plays this second half. Many tests make the core silent, slow or failing and then look at three
 * things: the visits in the ledger, the session held, and the end of duty that is stored in the
 * configuration. The sensors are fakes that tell for which site they run.
 */
import '@simulator/testing/coreOnBoard';
import { FAR_AWAY, HOUR, MINUTE, MORNING, SITE_A, SITE_B, WORKER } from '@simulator/testing/attendanceCore';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { hasEndedVisit } from '@/services/attendanceCore/authoritySubmit';
import { publishedPolicy, signIn, signOut } from '@/services/attendanceCore/testing';
import { MobileConfigService, mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { rememberReminders } from '@/services/notifications/attendanceDutyReminders/earlyRinging';
import {
  CAME,
  copyOfficialEntry,
  DAN,
  goTo,
  visitsInLedger,
  withNativeAttendance,
} from '@/services/offlineSync/nativeRoad/testing';
import { offlineSyncService, replaceOfflineSyncPartners } from '@/services/offlineSync/offlineSyncService';
import { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import { useAuthStore } from '@/store/authStore';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { activityPlacementService } from '../activityPlacementService';
import { TimeTrackingService } from '.';
import { endDutyWith } from './dutyStop';
import { replaceTimeTrackingPartners } from './partners';
import { Sensors } from './testing';

/**
 * Taken before the spy is set: the mock passes its calls on to this one and would otherwise call
 * itself without end.
 */
const setTimer = clock.setTimeout;
const current = withNativeAttendance();
const { workerId } = WORKER;

let service: TimeTrackingService;
let sensors: Sensors;

beforeEach(async () => {
  Object.assign(offlineSyncService, { updatePendingCounts: async () => undefined });
  // Neither a silent core nor a slow sensor is waited for.
  const isLimit = (delayMs: number) => delayMs === 12_000 || delayMs === 3000;
  // Waits of 12,000 and 3000 ms shrink to 100 ms, those of up to 250 ms to 0, and others stay as
  // they are. A wait of 200 ms thus ends at once, while one of 5000 ms keeps its length.
  jest
    .spyOn(clock, 'setTimeout')
    .mockImplementation((run, delayMs) => setTimer(run, isLimit(delayMs) ? 100 : delayMs <= 250 ? 0 : delayMs));
  await pontajModeService.setConfig({
    privacyPolicy: publishedPolicy([{ from: MORNING, to: MORNING + 12 * HOUR }]),
    privacyDutyStop: null,
    canSelfClock: true,
  });
  // New sensors and a new service for each test. The partners are shared by the whole module, so
  // they have to be replaced along with them.
  sensors = new Sensors();
  replaceTimeTrackingPartners({ offlineSyncService, activitySensing: sensors.services });
  service = new TimeTrackingService();
  current.phone.passUntil(CAME);
});

// The recovery service is shared between tests, unlike the time tracking service, and an active
// record would be taken up by the next test that calls initialize.
afterEach(() => stateRecoveryService.discardRecovery());

/** What the automatic tracking does every few seconds. */
async function lookAtCore(): Promise<void> {
  // The outbox has to be emptied first: a reload does not do it by itself, and would judge by a
  // ledger that knows nothing yet of what the core recorded.
  await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
  const { activeSession } = await attendanceCoreModule.getUiProjection();
  if (activeSession) await service.refreshActiveSessionFromStorage();
  else await service.reconcileAfterNativeAuthorityCheckout({ workerId, nativeProjectionCleared: true });
  // Nobody waits for the sensors.
  await new Promise(setImmediate);
}

const checkIn = ({ id, name } = SITE_A) => service.checkIn(id, name, workerId);
/**
 * A state of null is a visit that is still open in the ledger, and 'closed' is one that has ended.
 */
const states = async () => (await visitsInLedger()).map(({ projectId, state }) => [projectId, state]);

/**
 * The common start of many tests: one visit that core, ledger and service agree on, with sensing
 * under way. The check-in time is CAME because the clock was moved there before each test.
 */
async function atWork(): Promise<void> {
  await checkIn();
  await lookAtCore();
  expect(service.getActiveSession()).toMatchObject({ workerId, projectId: SITE_A.id, checkInTime: CAME });
  expect(sensors.sensingAt).toBe(SITE_A.id);
}

/**
 * What a caller gets when the core has not answered in time. It counts as a success, and the
 * reason says that the outcome is still open.
 */
const OPEN_OUTCOME = { success: true, fallbackReason: expect.stringContaining('progress_unknown:') };

test('a phone that waits for a restore refuses a check-in', async () => {
  const hold = { companyId: WORKER.companyId, workerId, installKeyId: 'key', restoreId: 'restore' };
  await attendanceCoreModule.acquireRecoveryRestoreHold({ ...hold, candidateHash: 'a'.repeat(64) });
  expect(await checkIn()).toMatchObject({ success: false, error: 'restore_hold' });
});

test('a check-in is held once the ledger has it, and a check-out ends the visit and its sensing', async () => {
  const held: (string | undefined)[] = [];
  service.subscribe((session) => held.push(session?.projectId));
  expect(await checkIn()).toMatchObject({ success: true, replicationStatus: 'queued_for_sync' });
  // The core has accepted, but the service holds nothing before the ledger has the visit. The one
  // undefined in the list is the call that each listener gets on subscribing.
  expect(service.isCheckedIn()).toBe(false);
  expect(held).toStrictEqual([undefined]);
  await lookAtCore();
  expect(held).toEqual([undefined, SITE_A.id]);

  current.phone.pass(90 * MINUTE);
  // The 90 minutes that have passed are 1.5 hours.
  expect(await service.checkOut()).toMatchObject({ success: true, hoursWorked: 1.5 });
  expect(service.isCheckedIn()).toBe(false);
  // Whoever lets the session go does not wait for the sensors, so they are given a turn to go
  // down.
  await Promise.resolve();
  expect(sensors.sensingAt).toBeNull();
  await lookAtCore();
  expect(service.isCheckedIn()).toBe(false);
  expect(await states()).toEqual([[SITE_A.id, 'closed']]);
});

test('who has finished is not at work any more on his phone, whatever waits there from a day without a network', async () => {
  const { phone } = current;
  await offlineDb.initialize();
  replaceOfflineSyncPartners({ offlineDb });
  await atWork();
  goTo(phone, SITE_A, CAME + 8 * HOUR);
  const samplesInLedger = async () => {
    const ledger = await offlineV2SqliteClient.getDb();
    return (await ledger.all('SELECT sample_id FROM location_activity_samples_v2')).length;
  };
  // Deliberately not awaited: the check-out has to come while the samples are still being carried
  // over.
  const evidence = offlineSyncService.materializeNativeLocationProofSamples();
  // Waits for the first sample in the ledger, so that the transfer has certainly begun before the
  // check-out.
  await until(async () => expect(await samplesInLedger()).toBeGreaterThan(0));
  expect(await service.checkOut()).toMatchObject({ success: true, hoursWorked: 8 });
  await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
  expect(await states()).toEqual([[SITE_A.id, 'closed']]);
  const before = await samplesInLedger();
  const { synced } = await evidence;
  expect(synced).toBeGreaterThan(400);
  // Less than half of the samples were in when the visit was already closed, which shows that the
  // check-out did not wait behind them. The bound of 400 above keeps the backlog large enough for
  // this to mean something.
  expect(before).toBeLessThan(synced / 2);
});

test('the core ends a visit when it is told to: it knows no departure that is dated back', async () => {
  await checkIn();
  await lookAtCore();
  current.phone.pass(6 * HOUR);
  // The caller dates the departure two hours after the arrival, but six have passed when the core
  // is told. The core's own time counts, so the answer is 6 hours and not 2.
  const result = await service.checkOut(undefined, { automatic: true, decisionTimestampMs: CAME + 2 * HOUR });
  expect(result).toMatchObject({ success: true, hoursWorked: 6 });
  await lookAtCore();
  expect(await visitsInLedger()).toMatchObject([{ checkIn: CAME, checkOut: CAME + 6 * HOUR, state: 'closed' }]);
});

describe('one tap is one visit', () => {
  // A silent core gives no answer, which says nothing of whether it has recorded the visit. Null
  // takes the misbehaviour away again.
  const silence = (isSilent: boolean) =>
    current.phone.core.misbehave('submitManualFallback', isSilent ? { silent: true } : null);

  test.each<[string, () => Promise<unknown>]>([
    [
      'the core never answers',
      async () => {
        silence(true);
        expect(await checkIn()).toMatchObject(OPEN_OUTCOME);
      },
    ],
    [
      'the worker taps again after no answer came',
      async () => {
        silence(true);
        await checkIn();
        silence(false);
        expect(await checkIn()).toMatchObject({ success: true });
      },
    ],
    [
      'two taps at once',
      async () => {
        // Both calls start before either has ended. Each may succeed, but together they must leave
        // one visit.
        expect(await Promise.all([checkIn(), checkIn()])).toMatchObject([{ success: true }, { success: true }]);
      },
    ],
    [
      'the core dies after it has recorded',
      async () => {
        silence(true);
        await checkIn();
        silence(false);
        current.phone.killCore();
      },
    ],
  ])('when %s', async (_, tap) => {
    await tap();
    await lookAtCore();
    // A second row here would be a second visit made from the same tap. The time has to be that of
    // the first tap, too.
    expect(await states()).toEqual([[SITE_A.id, null]]);
    expect(service.getActiveSession()).toMatchObject({ projectId: SITE_A.id, checkInTime: CAME });
  });

  test('and a check-out that the core answers late still ends the held visit', async () => {
    await atWork();
    current.phone.core.misbehave('submitManualFallback', { delayMs: 20_000 });
    expect(await service.checkOut()).toMatchObject(OPEN_OUTCOME);
    expect(service.isCheckedIn()).toBe(true);
    // The answer was held back for 20 seconds, so passing a minute lets it arrive. No look at the
    // core follows: the late answer alone has to end the visit.
    current.phone.pass(MINUTE);
    await new Promise(setImmediate);
    expect(service.isCheckedIn()).toBe(false);
    expect(sensors.sensingAt).toBeNull();
  });
});

// A refusal is a definite answer, unlike silence: nothing has ended, so session and sensing both
// have to stay as they were.
test('a refused check-out leaves the visit held', async () => {
  await atWork();
  current.phone.core.misbehave('submitManualFallback', { answers: { accepted: false, reason: '' } });
  const answer = await service.checkOut(null, { automatic: true });
  expect(answer).toMatchObject({ success: false, error: 'native_authority_checkout_rejected' });
  expect(service.isCheckedIn()).toBe(true);
  expect(sensors.sensingAt).toBe(SITE_A.id);
});

test.each([
  ['hours too early is checked in again, and may then mean it', 5 * HOUR, true],
  ['some minutes before it was time means it', 10 * MINUTE, false],
])('who has finished because the phone asked him %s', async (_, earlyMs, isBackAtWork) => {
  await atWork();
  // The reminder is due one hour after arrival plus the given lead. At the check-out one hour
  // after arrival it is thus 5 hours or 10 minutes too early.
  const data = { dueAt: CAME + HOUR + earlyMs };
  const trigger = { type: 'date', at: CAME } as const;
  await rememberReminders([{ identifier: 'end', trigger, content: { title: '', body: '', data } }]);
  goTo(current.phone, SITE_A, CAME + HOUR);
  // What the core refuses was no end yet.
  current.phone.core.misbehave('submitManualFallback', { answers: { accepted: false, reason: 'busy' } });
  // Refused on purpose. If this attempt already counted as the early end, the next one would pass
  // for a repeated wish, and the worker would not be checked in again.
  await service.checkOut();
  current.phone.core.misbehave('submitManualFallback', null);
  await service.checkOut();
  goTo(current.phone, SITE_A, CAME + 2 * HOUR);
  await lookAtCore();
  // Still on the site an hour later, he is back at work only in the case of the 5 hours. The
  // check-out after this one holds in both cases.
  expect(service.isCheckedIn()).toBe(isBackAtWork);
  await service.checkOut();
  goTo(current.phone, SITE_A, CAME + 3 * HOUR);
  await lookAtCore();
  expect(service.isCheckedIn()).toBe(false);
});

test('who has finished leaves, though the phone’s storage does not answer', async () => {
  await atWork();
  // Each read from storage now hangs for good, so a check-out that waited for one would never
  // reach the core.
  const hanging = jest.spyOn(keyValue, 'getItem').mockReturnValue(new Promise(() => undefined));
  await service.checkOut();
  // The core is asked directly, since the service could not yet have learned of the end from the
  // ledger.
  await until(async () => expect((await attendanceCoreModule.getUiProjection()).activeSession).toBeNull());
  hanging.mockRestore();
  await lookAtCore();
  expect(await states()).toEqual([[SITE_A.id, 'closed']]);
});

test('a check-out that fails in the core leaves the duty standing, and the worker is seen to leave', async () => {
  // Nobody taps here: being at the site is enough for the core to open the visit.
  goTo(current.phone, SITE_A, CAME + HOUR);
  await lookAtCore();
  current.phone.core.misbehave('submitManualFallback', { fails: 'disk I/O error' });
  await expect(service.checkOut()).rejects.toThrow('disk I/O error');
  // The end of duty has to be gone again after the failure. While it stood, the core would not
  // look for the worker and would miss the departure below.
  expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();
  await until(() => expect(sensors.sensingAt).toBe(SITE_A.id));
  goTo(current.phone, FAR_AWAY, CAME + 2 * HOUR);
  await lookAtCore();
  expect(await states()).toEqual([[SITE_A.id, 'closed']]);
});

test('two check-outs that the core refuses leave the duty standing as well', async () => {
  await atWork();
  current.phone.core.misbehave('submitManualFallback', { answers: { accepted: false, reason: 'busy' } });
  const first = service.checkOut();
  current.phone.pass(MINUTE);
  // The first is still under way when the second begins. The duty may stand again only when both
  // have been refused, and neither may leave its end behind for the other to clear.
  expect(await Promise.all([first, service.checkOut()])).toMatchObject([{ success: false }, { success: false }]);
  expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();
});

test.each([
  ['refused, too, and the worker is still on duty', false],
  ['accepted, and ends the duty', true],
])('a check-out does not wait for one that the core leaves unanswered, and is %s', async (_, accepted) => {
  await atWork();
  // Gives a check-out whose answer the test decides. The answer function exists only once submit
  // has been called, which is why each tap is followed by a wait for that call.
  const tap = () => {
    let answer: (value: { accepted: boolean }) => void = () => undefined;
    const submit = jest.fn(() => new Promise<{ accepted: boolean }>((given) => (answer = given)));
    const ended = endDutyWith(service, submit, hasEndedVisit);
    return { submit, ended, answer: (isAccepted: boolean) => answer({ accepted: isAccepted }) };
  };
  const first = tap();
  await until(() => expect(first.submit).toHaveBeenCalled());
  current.phone.pass(MINUTE);
  const second = tap();
  await until(() => expect(second.submit).toHaveBeenCalled());
  // The first is refused while the second is still open. This must settle nothing for the second,
  // whose own answer decides in the end whether the duty is over.
  first.answer(false);
  await first.ended;
  second.answer(accepted);
  await second.ended;
  await until(() => expect(pontajModeService.getConfig().privacyDutyStop !== null).toBe(accepted));
});

test('an end of duty of which the core could not tell what became is settled at the next look at it', async () => {
  await atWork();
  const { core } = current.phone;
  core.misbehave('submitManualFallback', { fails: 'disk I/O error' });
  // With the projection failing as well, nobody can find out whether the visit has ended. The end
  // of duty therefore stays for now, unlike after a failure where the core can still be asked.
  core.misbehave('getUiProjection', { fails: 'disk I/O error' });
  await expect(service.checkOut()).rejects.toThrow('disk I/O error');
  expect(pontajModeService.getConfig().privacyDutyStop).not.toBeNull();
  core.misbehave('getUiProjection', null);
  // The core can be read again and shows the visit as open, so the end of duty is taken back and
  // sensing goes on.
  await lookAtCore();
  await until(() => expect(sensors.sensingAt).toBe(SITE_A.id));
  expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();
});

test.each([
  ['', 0],
  [', also where the clock was set back in mid-visit', 24 * HOUR],
])('the attendance screen does not undo an end of duty that is still on its way to the core%s', async (_, behindMs) => {
  await atWork();
  // In the second case the application's clock now reads a day earlier than the check-in.
  // Comparing the two times would put the end of duty before the visit it belongs to.
  jest.spyOn(clock, 'now').mockImplementation(() => current.phone.now - behindMs);
  let answer: (value: { accepted: boolean }) => void = () => undefined;
  const submit = jest.fn(() => new Promise<{ accepted: boolean }>((given) => (answer = given)));
  const ended = endDutyWith(service, submit, hasEndedVisit);
  await until(() => expect(submit).toHaveBeenCalled());
  // Starting up finds the visit still open, since the core has not answered yet, and looks after
  // its sensing. That look must leave the pending end of duty alone.
  await service.initialize();
  answer({ accepted: true });
  await ended;
  // Sensing is started without being awaited, so whatever it still has to do gets a turn before
  // the last check.
  await new Promise(setImmediate);
  expect(pontajModeService.getConfig().privacyDutyStop).not.toBeNull();
});

/**
 * Goes straight to the core, past the service, which therefore learns of the end only from the
 * ledger or the projection.
 */
const endInCore = () =>
  attendanceCoreModule.submitManualFallback({ action: 'checkout', workerId, projectId: SITE_A.id });

test.each([
  ['stands where the core has ended the visit, though the ledger does not know', true],
  ['is taken back where the core never heard of it, and the worker is seen to leave', false],
])('an end of duty over which the process has died %s', async (_, isHeard) => {
  await atWork();
  jest.spyOn(clock, 'now').mockImplementation(() => current.phone.now - 24 * HOUR);
  // In one case the core really ends the visit; in the other the request never settles and the
  // core hears nothing.
  const submit = jest.fn(() => (isHeard ? endInCore() : new Promise<never>(() => undefined)));
  void endDutyWith(service, submit, hasEndedVisit);
  await until(() => expect(submit).toHaveBeenCalled());
  // A new service stands for the restarted process. It has no memory of a check-out under way, so
  // only what is stored and what the core shows can settle the matter.
  service = new TimeTrackingService();
  await service.initialize();
  await lookAtCore();
  goTo(current.phone, SITE_A, CAME + 2 * HOUR);
  await lookAtCore();
  // He is still at the site. Where the core had ended the visit this must not check him in again,
  // and where it had not, the old visit is simply still open.
  expect(service.isCheckedIn()).toBe(!isHeard);
  goTo(current.phone, FAR_AWAY, CAME + 3 * HOUR);
  await lookAtCore();
  expect(await states()).toEqual([[SITE_A.id, 'closed']]);
  expect(pontajModeService.getConfig().privacyDutyStop !== null).toBe(isHeard);
});

test('who has finished, and is back by the kiosk, is seen to leave though he never opens the application', async () => {
  await atWork();
  await service.checkOut();
  await lookAtCore();
  const { id: projectId, name: projectName } = SITE_A;
  goTo(current.phone, SITE_A, CAME + 2 * HOUR);
  // The server reports an open visit that was not made on this phone. Taking it over has to lift
  // the earlier end of duty, or the core would not watch for the departure.
  await service.reconcileWithServer({ _id: 'kiosk', workerId, projectId, projectName, checkIn: CAME + 2 * HOUR });
  await until(() => expect(pontajModeService.getConfig().privacyDutyStop).toBeNull());
  goTo(current.phone, SITE_A, CAME + 4 * HOUR);
  goTo(current.phone, FAR_AWAY, CAME + 5 * HOUR);
  await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
  // He was last seen at the site after 4 hours and is found away after 5. The visit ends with the
  // last sight of him, so the departure is the fourth hour.
  expect(await visitsInLedger()).toMatchObject([{}, { checkIn: CAME + 2 * HOUR, checkOut: CAME + 4 * HOUR }]);
});

test('what the core showed before the worker had finished does not take his end of duty back', async () => {
  await atWork();
  const before = await attendanceCoreModule.getUiProjection();
  let show: (projection: typeof before) => void = () => undefined;
  await endDutyWith(
    service,
    () => {
      const slow = new Promise<typeof before>((shown) => (show = shown));
      // Only the next reading is held back; later ones reach the core as usual. The reading
      // belongs to the sensing that is started below and is still open when the visit ends.
      jest.spyOn(attendanceCoreModule, 'getUiProjection').mockReturnValueOnce(slow);
      void service.ensureTrackingRuntimeForSession(service.getActiveSession());
      return endInCore();
    },
    hasEndedVisit,
  );
  // The old picture, with the visit still open, arrives after the end. It must not be taken for
  // news that the worker is on duty.
  show(before);
  await new Promise(setImmediate);
  expect(pontajModeService.getConfig().privacyDutyStop).not.toBeNull();
});

test('who has finished stays so when the core is looked at before it has heard of it, and its answer is lost', async () => {
  await atWork();
  goTo(current.phone, SITE_A, CAME + HOUR);
  const submit = async () => {
    // This look comes after the end of duty was noted but before the core has the check-out, so it
    // still shows an open visit. It is awaited in full and must not count as a refusal.
    await service.ensureTrackingRuntimeForSession(service.getActiveSession());
    await endInCore();
    // The core has recorded the end, and only its answer is lost. The caller still gets the error,
    // while the end of duty stays.
    throw new Error('dead object');
  };
  await expect(endDutyWith(service, submit, hasEndedVisit)).rejects.toThrow('dead object');
  // Still at the site an hour later: without the end of duty the core would open a new visit here.
  goTo(current.phone, SITE_A, CAME + 2 * HOUR);
  await lookAtCore();
  expect(service.isCheckedIn()).toBe(false);
});

test.each<[string, () => unknown]>([
  [
    'a check-out',
    () => attendanceCoreModule.submitManualFallback({ action: 'checkout', workerId, projectId: SITE_A.id }),
  ],
  ['an interruption', () => current.phone.pass(20 * HOUR)],
])('a look at the ledger before it has %s does not open the visit again', async (_, end) => {
  await atWork();
  await end();
  // The ledger still has the visit as open at this moment, because the outbox was not carried
  // over. A reload must not hand that older state back to the core.
  await service.refreshActiveSessionFromStorage();
  expect((await attendanceCoreModule.getUiProjection()).activeSession ?? null).toBeNull();
  // The end is still waiting in the outbox, so the reload has neither consumed nor replaced it.
  expect(await attendanceCoreModule.listUnresolvedAttendanceOutbox(100, workerId)).toHaveLength(1);
  await lookAtCore();
  expect(service.isCheckedIn()).toBe(false);
});

test('a start in mid-shift after the clock was set right by ten hours leaves the worker at work', async () => {
  const { phone } = current;
  // Sets the simulated phone's wall clock and the application's clock together, so that both are
  // wrong by the same amount.
  const setWrongBy = (ms: number) => {
    phone.wallError = ms;
    jest.spyOn(clock, 'now').mockImplementation(() => phone.now + ms);
  };
  setWrongBy(-10 * HOUR);
  // The server's time makes the error known before the check-in, so the visit can carry the offset
  // of the clock it was recorded with.
  serverTimeOffsetService.setServerTime(phone.now);
  await checkIn();
  await lookAtCore();
  phone.pass(7 * HOUR);
  setWrongBy(0);
  service = new TimeTrackingService();
  await service.initialize();
  expect(service.isCheckedIn()).toBe(true);
  // The raw clock readings lie 17 hours apart: 10 from the correction and 7 of work. Only the 7
  // may count.
  expect(await service.checkOut()).toMatchObject({ success: true, hoursWorked: 7 });
  // The offset is shared by all tests and would shift the times of the next one.
  serverTimeOffsetService.reset();
});

test('a forgotten visit that the office has ended is over in the core too, and nothing is sent for it', async () => {
  await atWork();
  const database = await offlineV2SqliteClient.getDb();
  // The visit is made to look as if the server already had it, under the id of the official entry
  // that is copied in below.
  await database.run("UPDATE time_entries_v2 SET server_entry_id = 'official', sync_state = 'synced'");
  const official = { checkIn: CAME, checkOut: CAME + 2 * HOUR, hoursWorked: 2, approvedAt: CAME + 5 * HOUR };
  await copyOfficialEntry('official', official);
  current.phone.pass(5 * HOUR);
  // The answer 'office' says that the visit ended by the official entry. This changes the ledger;
  // the core hears of it with the refresh that follows.
  expect(await offlineV2Store.endVisitAsOfficial({ ...WORKER, recordsByHand: true })).toBe('office');
  await service.refreshActiveSessionFromStorage();
  expect(service.isCheckedIn()).toBe(false);
  expect((await attendanceCoreModule.getUiProjection()).activeSession ?? null).toBeNull();
  // An entry here would be sent as a second end of a visit that the office has already closed.
  expect(await attendanceCoreModule.listUnresolvedAttendanceOutbox(100, workerId)).toEqual([]);
  expect(await checkIn()).toMatchObject({ success: true });
  await lookAtCore();
  expect(await states()).toEqual([
    [SITE_A.id, 'closed'],
    [SITE_A.id, null],
  ]);
});

test('whoever may not clock himself is refused, also by the phone', async () => {
  await pontajModeService.setConfig({ canSelfClock: false });
  const error = 'Acest muncitor poate fi pontat doar din kiosk sau de pe dispozitivul supervizorului';
  // The automatic check-in is refused with the same words as one by hand, so the permission is not
  // a matter of who asks.
  expect(await service.checkIn(SITE_A.id, SITE_A.name, workerId, null, { automatic: true })).toEqual({
    success: false,
    error,
  });
});

test('the sensors are told where the site lies, and where the phone is carried', async () => {
  const polygon = [
    { lat: 44.1, lng: 26 },
    { lat: 44.2, lng: 26 },
    { lat: 44.2, lng: 26.1 },
  ];
  const worksite = { ...SITE_A, candidateId: SITE_A.id, geofenceType: 'polygon', polygon };
  const parking = { ...SITE_A, candidateId: 'parking', targetProjectId: SITE_A.id, role: 'parking_anchor' } as const;
  // Both entries carry the id of the site, and the parking comes first. Only the worksite has the
  // polygon, so the expected value below shows which of the two was chosen.
  await pontajModeService.setConfig({ siteSnapshot: [parking, worksite] });
  await activityPlacementService.setDeclaredPlacement('belt');
  await atWork();
  const { latitude: lat, longitude: lng, radius } = SITE_A;
  const site = { lat, lng, radius, geofenceType: 'polygon', polygon };
  expect(sensors.told).toEqual({ site, placement: 'belt' });
});

test('a check-out that the core decides ends sensing too', async () => {
  goTo(current.phone, SITE_A, CAME + HOUR);
  await lookAtCore();
  expect(sensors.sensingAt).toBe(SITE_A.id);
  goTo(current.phone, FAR_AWAY, CAME + 2 * HOUR);
  await lookAtCore();
  expect(service.isCheckedIn()).toBe(false);
  // Nobody called checkOut: sensing ends because the look at the core finds the visit closed and
  // the session is let go.
  expect(sensors.sensingAt).toBeNull();
});

test('a visit that ends while the application is closed is over for whatever reminds him, and waits for nothing', async () => {
  goTo(current.phone, SITE_A, CAME + HOUR);
  await lookAtCore();
  // While the visit is open in the ledger, pointer and ledger agree, so this call has to leave the
  // pointer alone.
  await service.letGoOfEndedVisit();
  expect((await activeSessionPointer.read()).session).not.toBeNull();
  goTo(current.phone, FAR_AWAY, CAME + 2 * HOUR);
  await offlineSyncService.materializeAttendanceCoreOutboxToLocal();
  const waits = async () => (await offlineSyncService.getActiveSessionMirrorConsistency()).critical;
  // The ledger has closed the visit but the pointer still names it. That disagreement is what
  // makes letGoOfEndedVisit load the session anew and so remove the pointer.
  expect(await waits()).toBe(true);
  await service.letGoOfEndedVisit();
  expect([await waits(), (await activeSessionPointer.read()).session]).toEqual([false, null]);
});

test('a sensor that comes up after the check-out goes down again', async () => {
  let comeUp: () => void = () => undefined;
  const { sensorFusionService } = sensors.services;
  // The start stays pending until the test calls comeUp, which puts the check-out between the
  // request to start and the sensor's actual start.
  sensorFusionService.start = () =>
    new Promise((up) => {
      comeUp = () => {
        sensors.isFusing = true;
        up(undefined);
      };
    });
  await checkIn();
  await lookAtCore();
  await service.checkOut();
  // Only now does the sensor run, for a visit that is already over. A stop made earlier could not
  // reach it, so the pending start has to clear up after itself.
  comeUp();
  await new Promise(setImmediate);
  expect(sensors.sensingAt).toBeNull();
});

test('a recognition whose start had no answer ends too, although nobody knows of its visit any more', async () => {
  // The recognition does start, but its caller sees an error. Whether one runs is then unknown,
  // and this is not the same as knowing that none does.
  sensors.services.activityRecognitionCoreService.startSession = async ({ localEntryId }) => {
    sensors.recognising = localEntryId;
    throw new Error('no answer');
  };
  await checkIn();
  await lookAtCore();
  await until(() => expect(sensors).toMatchObject({ recognising: expect.any(String), isFusing: true }));
  // Taken away directly, without holdSession, so that nothing has stopped the sensing on the way.
  // The call below has to do it without any session to go by.
  service.activeSession = null;
  await service.ensureTrackingRuntimeForSession(null);
  expect(sensors.recognising).toBeNull();
});

describe('a native check-out', () => {
  // By default the notice names the worker and the site of the open visit; each test changes only
  // what makes its case.
  const about = (changes: object = {}) =>
    service.reconcileAfterNativeAuthorityCheckoutDetailed({ workerId, projectId: SITE_A.id, ...changes });

  test('of another site leaves the open visit held', async () => {
    await atWork();
    // The notice belongs to another site than the held visit, so it is put aside, and nothing is
    // cleared.
    expect(await about({ projectId: SITE_B.id })).toMatchObject({ outcome: 'stale_callback_ignored', cleared: false });
    expect(service.getActiveSession()).toMatchObject({ projectId: SITE_A.id });
  });

  test('that the core only announced leaves the visit open', async () => {
    await atWork();
    // The core has said that a visit ended, but the ledger still has it open. The ledger decides,
    // so session and sensing stay.
    expect(await about()).toMatchObject({ outcome: 'canonical_session_still_open', cleared: false });
    expect(sensors.sensingAt).toBe(SITE_A.id);
  });

  test('that the ledger has lets the visit go', async () => {
    await atWork();
    const { projectId, projectName } = service.getActiveSession()!;
    current.phone.pass(HOUR);
    // Here the check-out is really recorded, so the ledger can confirm the notice. With that the
    // session goes, and its source is set back to 'none'.
    await attendanceCoreModule.submitManualFallback({ action: 'checkout', workerId, projectId, projectName });
    expect(await about({ nativeProjectionCleared: true })).toMatchObject({
      outcome: 'checkout_committed',
      cleared: true,
      canonicalSession: null,
    });
    expect(service.getAuthoritySnapshot().source).toBe('none');
  });

  test('with nothing held and nothing named touches no open visit', async () => {
    await checkIn();
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
    // Neither the service nor the notice names a visit. The answer says cleared because nothing is
    // held, yet the open visit in the ledger stays, as the refresh below shows.
    expect(await about({ projectId: null })).toMatchObject({ outcome: 'no_session_context', cleared: true });
    expect(await service.refreshActiveSessionFromStorage()).toMatchObject({ projectId: SITE_A.id });
    service.activeSession = null;
    // Again nothing is held, but this time the notice names the site. That is enough to find the
    // visit in the ledger.
    expect(await about()).toMatchObject({ outcome: 'canonical_session_still_open' });
  });
});

test('leaving after the planned hours ends that duty and no later one', async () => {
  await atWork();
  // One minute after the 12 planned hours. The end of duty still has to name the duty that was
  // just worked, although none is running at that moment.
  current.phone.passUntil(MORNING + 12 * HOUR + MINUTE);
  await service.checkOut();
  const { privacyDutyStop } = pontajModeService.getConfig();
  expect(privacyDutyStop).toMatchObject({ ...{ companyId: WORKER.companyId, workerId }, dutyId: 'duty-0' });

  // Another worker's id does not match the stored end of duty, so the call changes nothing. The
  // worker's own next check-in does lift it.
  await service.clearExplicitDutyStop(WORKER.companyId, DAN.workerId);
  expect(pontajModeService.getConfig().privacyDutyStop).not.toBeNull();
  await checkIn();
  expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();
});

test('whoever is signed out while he works is still seen to leave, whatever the server said meanwhile', async () => {
  await atWork();
  signOut();
  await service.reconcileWithServer(null);
  // Neither the lost sign-in nor the server's null may end the visit in the core, or the departure
  // would never be recorded.
  expect((await attendanceCoreModule.getUiProjection()).activeSession).toMatchObject({ checkInTs: CAME });
});

test('whoever has withdrawn his agreement in mid-visit ends only that: his phone records no other, and may place him', async () => {
  await atWork();
  // The agreement is withdrawn before the check-out. The visit can still be ended, but no end of
  // duty is stored with it.
  useAuthStore.setState({ hasTrackingConsent: false, trackingConsentAccepted: null });
  await service.checkOut();
  useAuthStore.setState({ hasTrackingConsent: null });
  expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();
  goTo(current.phone, SITE_A, CAME + 2 * HOUR);
  await lookAtCore();
  // He is at the site again after two hours, and no end of duty stands in the way. There is still
  // just the one visit, since without agreement the core opens no other.
  expect(await states()).toEqual([[SITE_A.id, 'closed']]);
});

test('the next worker on the phone does not see the last one’s visit', async () => {
  await atWork();
  // The listener for a change of worker belongs to the shared instance of the module, not to the
  // service that the tests create, so the session is put there.
  const { timeTrackingService } = jest.requireActual<typeof import('.')>('.');
  timeTrackingService.activeSession = service.activeSession;
  signIn(DAN);
  expect(timeTrackingService.isCheckedIn()).toBe(false);
});

test('a visit that the core ended while the application was dead does not come back at its next start', async () => {
  goTo(current.phone, SITE_A, CAME + HOUR);
  await lookAtCore();
  await service.initialize();
  await until(() => expect(sensors.sensingAt).toBe(SITE_A.id));
  const { recognising } = sensors;
  // Stands for the death of the process: the running recovery service ends, while what it has
  // stored is still there for the next start.
  stateRecoveryService.destroy();
  goTo(current.phone, FAR_AWAY, CAME + 2 * HOUR);
  await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
  expect(await states()).toEqual([[SITE_A.id, 'closed']]);

  sensors = new Sensors();
  // The phone's own recognition outlives the application.
  sensors.recognising = recognising;
  replaceTimeTrackingPartners({ offlineSyncService, activitySensing: sensors.services });
  // The new service does not know whether an earlier process left a recognition running, so it has
  // to end the one carried over here although it never started it.
  service = new TimeTrackingService();
  await service.initialize();
  expect(service.isCheckedIn()).toBe(false);
  // Sensing is looked after without being awaited by initialize, so its end is waited for here.
  await until(() => expect(sensors.sensingAt).toBeNull());
});

test.each([
  ['the phone knows that', { maxShiftDurationMs: 24 * HOUR }],
  ['who has just signed in again', {}],
])(
  'a firm allows 24 hours: the core watches on though the application is only opened in hour 17 (%s)',
  async (_, known) => {
    await mobileConfigService.clearCache();
    // By an earlier process.
    await new MobileConfigService().updateFromServerResponse({}, known);
    const privacyPolicy = publishedPolicy([{ from: MORNING, to: MORNING + 24 * HOUR }]);
    // The core itself is given 24 hours in both cases. Only what the application knows of the
    // limit differs between them.
    await current.phone.module.configure({ maxShiftDurationMs: 24 * HOUR, privacyPolicy }, [SITE_A]);
    goTo(current.phone, SITE_A, CAME + 17 * HOUR);
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
    await service.initialize();
    // At hour 17 the visit is held only where the application knows of the 24 hours.
    expect(service.isCheckedIn()).toBe('maxShiftDurationMs' in known);

    // Android has ended it before it looks again.
    goTo(current.phone, FAR_AWAY, CAME + 18 * HOUR);
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
    // In both cases the visit closes at hour 17, when he was last seen at the site, and not at
    // hour 18, when he is found away.
    expect(await visitsInLedger()).toMatchObject([{ checkOut: CAME + 17 * HOUR, state: 'closed' }]);
    await mobileConfigService.clearCache();
  },
);
