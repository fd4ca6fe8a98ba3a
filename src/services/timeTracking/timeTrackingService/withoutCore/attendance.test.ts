/*
 * Drives a TimeTrackingService through check-ins, check-outs, changes of site, server reports and
 * restarts, with a clock that the tests set by hand and sensors that only remember what was
 * started. Before each test the stores are emptied and the service and sensors are built anew. An
 * outcome is judged by the answer, by the session the service holds, by the sensors and by what
 * the ledger recorded. Part of the work goes on after a check-in has answered, so tests poll with
 * `until` or wait with `settled` before they read or disturb that state.
 */
import '@simulator/testing/coreOnBoard';
import { HOUR, MINUTE, MORNING, SITE_A, SITE_B, WORKER } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { keyValue } from '#platform/keyValue';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { publishedPolicy, sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { visitsInLedger } from '@/services/offlineSync/nativeRoad/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { registerStateRecoveryPartners, stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import { useAuthStore } from '@/store/authStore';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { TimeTrackingService } from '..';
import { replaceTimeTrackingPartners } from '../partners';
import { Sensors } from '../testing';
import type { CheckInOptions } from '../types';

const { companyId, workerId } = WORKER;
/** 23:30 in Bucharest. */
const LATE = MORNING - 6.5 * HOUR;

/**
 * Has no intensity, since the test that uses it gives each sample its own.
 */
const WALKING = {
  activity: 'walking',
  confidence: 0.9,
  metrics: { magnitude: 1, variance: 1, frequency: 2, isRepetitive: true },
  fusedData: {
    accel: { verticalMovement: 1 },
    gyro: { rotationRate: 1, rollVariance: 1, pitchVariance: 1, yawVariance: 1 },
    baro: { altitudeChange: 0 },
  },
};

/**
 * The time that `Date.now` answers with. The mock reads this variable at every call, so `now +=
 * HOUR` moves the clock at once for all code, while real timers such as those in `settled` run on
 * unaffected.
 */
let now: number;
let service: TimeTrackingService;
let sensors: Sensors;

beforeAll(sessionStoreStarted);
beforeEach(async () => {
  now = MORNING + HOUR;
  jest.spyOn(Date, 'now').mockImplementation(() => now);
  signIn();
  await offlineV2Store.clearAllData();
  await keyValue.multiRemove(await keyValue.getAllKeys());
  // Sensing is allowed from 22:30 to 18:00, which takes in both the usual start at 07:00 and the
  // late check-in at 23:30. The duty stop starts out as null because several tests tell by it
  // whether a check-out ended the duty.
  await pontajModeService.setConfig({
    privacyPolicy: publishedPolicy([{ from: LATE - HOUR, to: MORNING + 12 * HOUR }]),
    privacyDutyStop: null,
  });
  phone.permissions.set('locationForeground', 'granted');
  phone.position.place({ latitude: 44.43, longitude: 26.1 });
  sensors = new Sensors();
  replaceTimeTrackingPartners({ offlineSyncService, activitySensing: sensors.services });
  service = new TimeTrackingService();
});
afterEach(async () => {
  // Work still running has to end under this test's clock and mocks. Restored first, they would
  // leave it to finish with the real time, in the middle of the next test's set-up.
  await settled();
  await stateRecoveryService.discardRecovery();
  jest.restoreAllMocks();
});
afterAll(() => offlineV2SqliteClient.destroy());

/** What was started beside a check-in or check-out has ended. */
async function settled(): Promise<void> {
  // In turns, since a busy machine can sleep through one pause.
  for (let turn = 0; turn < 20; turn += 1) await new Promise((next) => setTimeout(next, 5));
}

/**
 * Reads `service` when called, so it also works after a test has replaced the service to imitate a
 * restart.
 */
const checkIn = (options: CheckInOptions = {}, site = SITE_A) =>
  service.checkIn(site.id, site.name, workerId, undefined, options);

test('a visit is recorded whole, and its sensing ends before its check-out is', async () => {
  expect(await checkIn()).toMatchObject({
    success: true,
    replicationStatus: 'queued_for_sync',
    entry: { projectId: SITE_A.id, checkIn: new Date(now).toISOString(), location: { latitude: 44.43 } },
  });
  // Sensors and pointer are polled, since the check-in may answer before they have followed.
  await until(async () => {
    expect(sensors.sensingAt).toBe(SITE_A.id);
    expect((await activeSessionPointer.read()).session).toMatchObject({ projectId: SITE_A.id, checkInTime: now });
  });

  now += 30 * MINUTE;
  expect(await service.checkOut('gata')).toMatchObject({ success: true, hoursWorked: 0.5, entry: { notes: 'gata' } });
  // Read at once and not polled: sensing must already be off when the check-out answers. The
  // pointer on the next line may lag behind.
  expect(sensors.sensingAt).toBeNull();
  await until(async () => expect((await activeSessionPointer.read()).session).toBeNull());
  expect(stateRecoveryService.hasActiveSession()).toBe(false);
  const checkOut = now;
  expect(await visitsInLedger()).toMatchObject([
    { checkIn: checkOut - 30 * MINUTE, checkOut, state: 'closed', operations: 'checkin_create,checkout_update' },
  ]);
});

test('a visit begins with the tap, however long its position takes', async () => {
  const tapped = now;
  // The search for a position moves the clock from 07:00 to 07:02 and then finds nothing. The
  // entry must still say 07:00, so the time has to be taken before the position is asked for.
  jest.spyOn(service, 'getCurrentLocation').mockImplementation(async () => {
    now += 2 * MINUTE;
    return null;
  });
  expect(await checkIn()).toMatchObject({ success: true, entry: { checkIn: new Date(tapped).toISOString() } });
});

test('an automatic check-out ends the duty only where the worker has finished', async () => {
  await checkIn();
  // Without `endsDuty` an automatic check-out closes the visit but leaves the duty open, so that
  // the phone may check the worker in again later.
  expect(await service.checkOut(null, { automatic: true })).toMatchObject({ success: true });
  expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();
  now += HOUR;
  await checkIn();
  expect(await service.checkOut(null, { automatic: true, endsDuty: true })).toMatchObject({ success: true });
  expect(pontajModeService.getConfig().privacyDutyStop).toMatchObject({ workerId: WORKER.workerId });
});

test('a check-out by hand that is refused leaves the duty standing, and the worker is seen as before', async () => {
  await checkIn();
  await until(() => expect(sensors.sensingAt).toBe(SITE_A.id));
  // Read-only storage makes the check-out fail. The duty stop must then be null again, or the
  // worker would count as off duty while his visit is still open.
  const isReadOnly = jest.spyOn(offlineDb, 'getReadOnlyMode').mockReturnValue(true);
  expect(await service.checkOut()).toMatchObject({ success: false });
  expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();
  await service.refreshActiveSessionFromStorage();
  await until(() => expect(sensors.sensingAt).toBe(SITE_A.id));
  isReadOnly.mockReturnValue(false);
  expect(await service.checkOut()).toMatchObject({ success: true });
  expect(pontajModeService.getConfig().privacyDutyStop).not.toBeNull();
});

test.each([true, false])('two taps end the duty only where the phone records one: %j', async (isRecorded) => {
  await checkIn();
  now += HOUR;
  await until(() => expect(sensors.sensingAt).toBe(SITE_A.id));
  jest.spyOn(offlineDb, 'getReadOnlyMode').mockReturnValue(!isRecorded);
  const first = service.checkOut();
  // The first check-out is already under way when the clock moves, so the second tap comes a
  // minute later and overlaps it. Whichever tap is refused must not undo the duty stop of the one
  // that was recorded, nor leave a stop behind when neither was.
  now += MINUTE;
  const answers = await Promise.all([first, service.checkOut()]);
  expect(answers.some(({ success }) => success)).toBe(isRecorded);
  expect(pontajModeService.getConfig().privacyDutyStop !== null).toBe(isRecorded);
});

test('a check-out by hand that Android cuts off leaves the duty standing, and the worker is seen as before', async () => {
  await checkIn();
  now += HOUR;
  // A promise that never settles imitates a process killed in mid check-out: the duty stop is
  // already stored, but the visit was not closed.
  const cutOff = jest.spyOn(service, 'legacyCheckOut').mockReturnValue(new Promise(() => undefined));
  void service.checkOut();
  await until(() => expect(cutOff).toHaveBeenCalled());
  expect(pontajModeService.getConfig().privacyDutyStop).not.toBeNull();
  // Fresh sensors have nothing running, so the site seen at the end can only come from the new
  // service's start. `initialize` has to notice that the visit is still open and withdraw the duty
  // stop.
  sensors = new Sensors();
  replaceTimeTrackingPartners({ offlineSyncService, activitySensing: sensors.services });
  service = new TimeTrackingService();
  await service.initialize();
  expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();
  await until(() => expect(sensors.sensingAt).toBe(SITE_A.id));
});

test('a refused check-out by hand is answered also when the phone never says that the duty is stored', async () => {
  await checkIn();
  jest.spyOn(offlineDb, 'getReadOnlyMode').mockReturnValue(true);
  // Taken before the spy is set, since calling the spied method from its own mock would never end.
  const { setConfig } = pontajModeService;
  jest.spyOn(pontajModeService, 'setConfig').mockImplementation(async (change) => {
    await setConfig.call(pontajModeService, change);
    // The change itself is made, but its promise stays open. A check-out that waited for the duty
    // stop to be withdrawn would hang here instead of giving its refusal.
    if (change.privacyDutyStop === null) await new Promise(() => undefined);
  });
  expect(await service.checkOut()).toMatchObject({ success: false });
  expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();
});

test('a visit that was forgotten over night is left to the office, and the next one begins', async () => {
  await checkIn();
  // After 24 hours the visit still blocks a new check-in. The check-out answers with a failure,
  // yet it ends the visit as interrupted, without an end time, and that makes room for the next.
  // The second visit lasts 16 hours and is still paid in full.
  now += 24 * HOUR;
  expect(await checkIn()).toMatchObject({ errorCode: 'already_checked_in' });
  expect(await service.checkOut()).toMatchObject({
    success: false,
    error: expect.stringContaining('Firma completează'),
  });
  expect(await checkIn()).toMatchObject({ success: true });
  now += 16 * HOUR;
  expect(await service.checkOut()).toMatchObject({ success: true, hoursWorked: 16 });
  expect(await visitsInLedger()).toMatchObject([
    { checkOut: null, state: 'interrupted', operations: 'checkin_create,session_interrupted' },
    { checkOut: now, state: 'closed' },
  ]);
});

test('a visit that the schedule knows to be forgotten is left to the office before it is longer than any shift', async () => {
  await checkIn();
  // Thirteen hours would still be paid by an ordinary check-out, as the 16 hours above are. Only
  // `leavesEndToOffice` turns this one into an interruption. `success` is false here although the
  // visit is over, as the next check-in shows.
  now += 13 * HOUR;
  expect(await service.checkOut(undefined, { automatic: true, leavesEndToOffice: true })).toMatchObject({
    success: false,
  });
  expect(await checkIn()).toMatchObject({ success: true });
  expect(await visitsInLedger()).toMatchObject([{ checkOut: null, state: 'interrupted' }, { checkIn: now }]);
});

test('a visit that began under a clock a day ahead is left to the office once that is set right', async () => {
  now += 24 * HOUR;
  await checkIn();
  // The visit began at 07:00 tomorrow by the wrong clock, and it is now 11:00 today. Its start
  // lies 20 hours ahead, so no length can be worked out from it.
  now -= 20 * HOUR;
  expect(await service.checkOut()).toMatchObject({
    success: false,
    error: expect.stringContaining('Firma completează'),
  });
  expect(await checkIn()).toMatchObject({ success: true });
  now += 4 * HOUR;
  expect(await service.checkOut()).toMatchObject({ success: true, hoursWorked: 4 });
});

// `aheadHours` is the error of the phone's clock at check-in, and `hours` the time that really
// passes. An undefined `hoursWorked` means that the office must fill it in: in the third row
// because 25 hours are too long, in the last although only two hours went by, since the clock was
// 13 hours off.
test.each([
  { aheadHours: 10, hours: 8, hoursWorked: 8 },
  { aheadHours: -10, hours: 8, hoursWorked: 8 },
  { aheadHours: 24, hours: 25, hoursWorked: undefined },
  { aheadHours: -13, hours: 2, hoursWorked: undefined },
])(
  'a clock that is set right in mid-shift adds no hour and takes none: %j',
  async ({ aheadHours, hours, hoursWorked }) => {
    const offset = jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(-aheadHours * HOUR);
    now += aheadHours * HOUR;
    await checkIn();
    offset.mockReturnValue(0);
    // In the first row the phone shows 17:00 at check-in, with an offset of minus ten hours. Eight
    // hours later it is right and shows 15:00, so `now` moves by 8 - 10 = -2 hours. Subtracting
    // the raw times would give -2; the elapsed time must be 8 hours, or 28800 seconds.
    now += (hours - aheadHours) * HOUR;
    expect(service.getElapsedSeconds()).toBe(hours * 3600);
    const isPaid = hoursWorked !== undefined;
    expect(await service.checkOut()).toMatchObject(isPaid ? { success: true, hoursWorked } : { success: false });
    expect(await visitsInLedger()).toMatchObject([{ state: isPaid ? 'closed' : 'interrupted' }]);
  },
);

test('on a full disk the worker is still checked in, and is told why he cannot check out until there is room', async () => {
  await checkIn();
  // The writes that follow a check-in must be through before the disk fills up, or the faults
  // would strike the check-in instead of the check-out.
  await settled();
  phone.storage.setFaults([
    { store: 'keyValue', operation: 'write', effect: 'full' },
    { store: 'databases', operation: 'write', effect: 'full' },
  ]);
  now += HOUR;
  try {
    expect(await service.refreshActiveSessionFromStorage()).toMatchObject({ projectId: SITE_A.id });
    expect(await service.checkOut()).toMatchObject({ success: false, errorCode: 'not_saved_storage_full' });
  } finally {
    // Done in `finally`, so that a failed expectation does not leave the disk full for the
    // clean-up and the tests that follow.
    phone.storage.setFaults([]);
  }
  expect(await service.checkOut()).toMatchObject({ success: true, hoursWorked: 1 });
});

test('a check-in decided before midnight belongs to that day', async () => {
  now = LATE + HOUR;
  // The clock shows 00:30, the decision was made at 23:30. Both the day and the start follow the
  // decision, and the fraction of a millisecond is dropped.
  const { entry } = await checkIn({ decisionTimestampMs: LATE + 0.4 });
  expect(entry).toMatchObject({ date: '2026-06-14', checkIn: new Date(LATE).toISOString() });
  expect(await service.refreshActiveSessionFromStorage()).toMatchObject({ date: '2026-06-14', checkInTime: LATE });
});

test('taps that overlap make one visit and one check-out', async () => {
  // The calls start in this order before any of them has finished. The first check-in holds the
  // others off, so the check-out is turned away as well and does not close a visit that is just
  // being made.
  const answers = await Promise.all([checkIn(), checkIn(), service.checkOut()]);
  expect(answers.map(({ success, error }) => error ?? success)).toEqual([
    true,
    'Check-in în curs de procesare',
    'Checkout în curs...',
  ]);
  expect(await checkIn()).toMatchObject({ error: 'Ești deja pontat. Fă check-out mai întâi.' });
  const ends = await Promise.all([service.checkOut(), service.checkOut()]);
  expect(ends.map(({ success }) => success)).toEqual([true, false]);
  expect(await visitsInLedger()).toHaveLength(1);
});

test('a reload that began before the check-in does not take it back', async () => {
  const list = offlineV2Store.listOpenCanonicalSessions;
  // The list is read while it is still empty, then the check-in runs to its end, and only then
  // does the reload get its outdated answer. Mocked once, so any later call reads the real list.
  jest.spyOn(offlineV2Store, 'listOpenCanonicalSessions').mockImplementationOnce(async (...args) => {
    const before = await list(...args);
    await checkIn();
    return before;
  });
  expect(await service.refreshActiveSessionFromStorage()).toMatchObject({ projectId: SITE_A.id });
  expect((await activeSessionPointer.read()).session).not.toBeNull();
});

/**
 * Carries the code by which a full disk is told from other failures; the message alone would not
 * do.
 */
const storageFull = () => Object.assign(new Error('full'), { code: 'not_saved_storage_full' });

// Attempts are functions because the table is built when the file loads, before `beforeEach` has
// made a service.
test.each<[string, () => unknown, object]>([
  ['without a worker', () => service.checkIn(SITE_A.id, 'A', ''), { error: 'Worker ID lipsă' }],
  [
    'for a colleague',
    () => service.checkIn(SITE_A.id, 'A', 'dan'),
    { error: expect.stringContaining('nu corespunde pontajului local') },
  ],
  [
    'at a site of another kind of id',
    () => service.checkIn('17', 'A', workerId),
    { error: 'Format ID proiect invalid: "17". Se așteaptă un ID Convex valid.' },
  ],
  ['at a site without a name', () => service.checkIn('p-a', ' ', workerId), { error: 'Numele proiectului lipsește' }],
  [
    'with an application that is too old',
    () => {
      useAuthStore.setState({ upgradeRequired: true, minimumVersion: '9.0' });
      // The auth store is no mock, so `restoreAllMocks` would not reset it. `finally` does so even
      // when the check-in throws.
      return checkIn().finally(() => useAuthStore.setState({ upgradeRequired: false }));
    },
    { error: expect.stringContaining('9.0') },
  ],
  [
    'while storage is protected',
    () => {
      jest.spyOn(offlineDb, 'getReadOnlyMode').mockReturnValue(true);
      return checkIn();
    },
    { error: expect.stringContaining('mod protejat'), replicationStatus: 'local_saved_not_replicated' },
  ],
  [
    'on a full phone',
    () => {
      jest.spyOn(offlineV2Store, 'commitCheckIn').mockRejectedValue(storageFull());
      return checkIn();
    },
    { error: expect.stringContaining('spațiul de stocare este plin'), errorCode: 'not_saved_storage_full' },
  ],
])('a check-in %s is refused and leaves nothing', async (_, attempt, refusal) => {
  expect(await attempt()).toMatchObject({ success: false, ...refusal });
  expect(service.isCheckedIn()).toBe(false);
  expect(await visitsInLedger()).toEqual([]);
});

test('what the motion sensors see keeps the crash record alive, only while the worker may be sensed', async () => {
  await checkIn();
  await settled();
  // Answers with the step count in the crash record and whether the record carries the present
  // time. A sample of high intensity gives 1, the medium one after it 0.
  const stepsAfter = async (intensity: 'medium' | 'high') => {
    now += MINUTE;
    service.onSensorClassification({ ...WALKING, intensity });
    await settled();
    const { cumulativeSteps, lastKnownTime } = stateRecoveryService.getCurrentSession()!;
    return [cumulativeSteps, lastKnownTime === now];
  };
  expect(await stepsAfter('high')).toEqual([1, true]);
  expect(await stepsAfter('medium')).toEqual([0, true]);
  // With consent withdrawn the record must stay as it was: the count remains 0 despite high
  // intensity, and its time is a minute old.
  useAuthStore.setState({ trackingConsentAccepted: false });
  expect(await stepsAfter('high')).toEqual([0, false]);
});

test.each([
  ['by the phone', true, SITE_A.id],
  ['by hand', false, null],
])('a check-out %s that could not be saved can be tried again', async (_, automatic, sensingAt) => {
  await checkIn();
  await settled();
  // Only the first attempt fails, so the second shows that the failure left the visit open and
  // nothing locked. In between, sensing goes on after an automatic check-out but stays off after
  // one by hand.
  jest.spyOn(offlineV2Store, 'commitCheckOut').mockRejectedValueOnce(storageFull());
  expect(await service.checkOut(null, { automatic })).toMatchObject({ errorCode: 'not_saved_storage_full' });
  expect(service.isCheckedIn()).toBe(true);
  expect(sensors.sensingAt).toBe(sensingAt);
  expect(await service.checkOut(null, { automatic })).toMatchObject({ success: true });
});

// The phone has permission and a position here, yet the location must be null: `manualSource`
// alone decides it and brings the other flags with it.
test('a check-in by hand without GPS goes to the supervisor without a place', async () => {
  const commit = jest.spyOn(offlineV2Store, 'commitCheckIn');
  await checkIn({ manualSource: 'manual_no_gps' });
  expect(commit.mock.calls[0]![0].payload).toMatchObject({
    company_id: companyId,
    source: 'manual_no_gps',
    location: null,
    missing_gps: true,
    manual_override: true,
    supervisor_review_required: true,
    location_unavailable_reason: 'gps_accuracy_too_low',
  });
});

describe('a change of site', () => {
  const move = () => service.transitionToProject(SITE_B.id, SITE_B.name, workerId);
  // Lets the next `times` check-ins fail when they are written, after which the ledger works
  // again. One refusal hits the new site, a second one the return to the old.
  const refuseCheckIns = (times: number) => {
    const commit = jest.spyOn(offlineV2Store, 'commitCheckIn');
    for (let time = 0; time < times; time += 1) commit.mockRejectedValueOnce(new Error('busy'));
  };
  beforeEach(async () => {
    await checkIn();
    await settled();
    now += HOUR;
  });

  test('closes one visit and opens the next', async () => {
    // The second move is refused because the first sets its flag before it waits for anything.
    const answers = await Promise.all([move(), move()]);
    expect(answers).toMatchObject([
      { success: true },
      { success: false, error: 'Tranziție în curs. Reîncearcă în câteva secunde.' },
    ]);
    expect(await move()).toMatchObject({ error: 'Ești deja pontat pe acest punct de lucru.' });
    await until(() => expect(sensors.sensingAt).toBe(SITE_B.id));
    expect(await visitsInLedger()).toMatchObject([
      { projectId: SITE_A.id, checkOut: now },
      { projectId: SITE_B.id, checkIn: now, checkOut: null },
    ]);
  });

  test('that the new site refuses leaves the worker checked in where he was', async () => {
    refuseCheckIns(1);
    expect(await move()).toMatchObject({
      success: false,
      fallbackReason: 'transition_compensated_to_previous_site',
    });
    // The return is a new visit: it starts at 08:00, the time of the move, and not at 07:00 when
    // the first one began.
    expect(service.getActiveSession()).toMatchObject({ projectId: SITE_A.id, checkInTime: now });
  });

  test('ends a visit that its worker forgot, and leaves its hours to the office', async () => {
    now += 24 * HOUR;
    // The check-out inside the move reports a failure, but no session is held afterwards, and the
    // move takes that as having left. Otherwise a forgotten visit would tie the worker to the old
    // site.
    expect(await move()).toMatchObject({ success: true });
    expect((await visitsInLedger()).map(({ projectId, state }) => [projectId, state])).toEqual([
      [SITE_A.id, 'interrupted'],
      [SITE_B.id, null],
    ]);
  });

  test('that the new site refuses brings nobody back to where he forgot to end his visit', async () => {
    now += 24 * HOUR;
    // Only one check-in is refused, so a return to the old site would succeed. That he is checked
    // in nowhere proves that none was tried.
    refuseCheckIns(1);
    expect(await move()).toMatchObject({ success: false });
    expect(service.isCheckedIn()).toBe(false);
  });

  test('that finds no room for a forgotten visit has the worker free some', async () => {
    now += 24 * HOUR;
    // The interruption cannot be written, so the old visit stays held. The move must stop there,
    // with the check-out's own error, and not open a second visit beside it.
    jest.spyOn(offlineV2Store, 'commitSessionInterruption').mockRejectedValueOnce(storageFull());
    expect(await move()).toMatchObject({ error: expect.stringContaining('Eliberează spațiu') });
    expect(service.getActiveSession()).toMatchObject({ projectId: SITE_A.id });
  });

  test('that fails altogether says so, and holds no visit that is closed', async () => {
    // The first refusal meets the new site, the second the attempt to go back.
    refuseCheckIns(2);
    expect(await move()).toMatchObject({ success: false, fallbackReason: 'transition_compensation_failed' });
    expect(service.isCheckedIn()).toBe(false);
  });
});

describe('the server reports', () => {
  const entry = { _id: 'server-1', workerId, projectId: SITE_B.id, projectName: SITE_B.name, checkIn: MORNING };

  test('an open visit, which a phone that knows of none takes over', async () => {
    await service.reconcileWithServer(entry);
    expect(service.getActiveSession()).toMatchObject({ projectId: SITE_B.id, checkInTime: MORNING });
    expect(service.getAuthoritySnapshot()).toMatchObject({ source: 'server_bootstrap', bootstrappedFromServer: true });
  });

  test('a finished visit, which nobody takes over', async () => {
    await service.reconcileWithServer({ ...entry, checkOut: now });
    expect(service.isCheckedIn()).toBe(false);
  });

  test('an open visit, which was over here before the office booked it', async () => {
    await checkIn();
    now += 4 * HOUR;
    await service.checkOut();
    await settled();
    const { id, name } = SITE_B;
    // The booked visit starts at 07:00, the same moment as the one already closed here, though at
    // another site. Taking it over would check in a worker who has finished, so the call throws
    // and the ledger keeps its single visit.
    const booked = { serverEntryId: 'server-9', checkInTs: now - 4 * HOUR };
    await expect(service.setActiveSessionFromServer(id, name, workerId, booked)).rejects.toThrow('visit_not_active');
    expect(service.isCheckedIn()).toBe(false);
    expect(await visitsInLedger()).toHaveLength(1);
  });

  test('none, which does not end a visit that the ledger has open', async () => {
    await checkIn();
    // Null means that the server knows of no open visit. That can simply be because this one has
    // not reached it yet, so the ledger's word counts.
    await service.reconcileWithServer(null);
    expect(service.isCheckedIn()).toBe(true);
  });
});

describe('the next start of the application', () => {
  // Only the objects in memory are replaced; the stores stay, as they do when an application is
  // closed and opened.
  const restart = async () => {
    stateRecoveryService.destroy();
    service = new TimeTrackingService();
    await service.initialize();
    return service.getActiveSession();
  };
  beforeEach(async () => {
    registerStateRecoveryPartners(() => ({ offlineSyncService }));
    await checkIn();
    await settled();
  });

  test('takes the open visit up again, sensing included', async () => {
    now += HOUR;
    // Just one of the three sensors is stopped. `sensingAt` throws on such a mix, so the test
    // passes only if the start brings collection back beside the other two.
    sensors.collecting = null;
    expect(await restart()).toMatchObject({ projectId: SITE_A.id, checkInTime: now - HOUR });
    expect(sensors.sensingAt).toBe(SITE_A.id);
  });

  // The limit itself still counts: at exactly 16 hours the visit is held, one millisecond later
  // the start no longer takes it up.
  test.each([
    [16 * HOUR, true],
    [16 * HOUR + 1, false],
  ])('after %d ms holds the visit: %p', async (age, isHeld) => {
    now += age;
    expect((await restart()) !== null).toBe(isHeld);
    // Nobody has checked the worker out.
    expect(await service.refreshActiveSessionFromStorage()).toMatchObject({ projectId: SITE_A.id });
  });

  test('keeps the visit of which only the crash record knows, until the ledger was asked again', async () => {
    // The snapshot is read before everything is cleared and put back last, so that no clearing
    // step can take it along. The crash record is then the only trace of the visit, and `none`
    // says that no authority vouches for it.
    const snapshot = await keyValue.getItem('@active_work_session');
    await offlineV2Store.clearAllData();
    await stateRecoveryService.discardRecovery();
    await activeSessionPointer.remove();
    await keyValue.setItem('@active_work_session', snapshot!);
    expect(await restart()).toMatchObject({ projectId: SITE_A.id });
    expect(service.getAuthoritySnapshot().source).toBe('none');
  });
});
