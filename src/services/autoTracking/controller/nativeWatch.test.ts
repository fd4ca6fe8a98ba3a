/*
 * Drives a real NativeWatch through the snapshot coordinator, with the core's answers replaced,
 * and checks what is reported, when the open visit is read again and when onChange is called. Each
 * look() asks for one refresh, which takes in ledger rows and hands the core's health and
 * projection to the watch. The tests share the variables below, so each sets the rows and the
 * core's answers before it looks.
 */
import '@simulator/testing/coreOnBoard';
import { HOUR, SITE_A, WORKER, workingPhone } from '@simulator/testing/attendanceCore';
import { until } from '@simulator/testing/until';
import { attendanceCoreSnapshotCoordinator, HEALTH_TIMEOUT } from '@/services/attendanceCore/snapshotCoordinator';
import { onBoard, publishedPolicy, sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { type ActiveSession, timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { replaceTimeTrackingPartners } from '@/services/timeTracking/timeTrackingService/partners';
import { Sensors } from '@/services/timeTracking/timeTrackingService/testing';
import { phoneTime } from '@/utils/time';
import { NativeWatch } from './nativeWatch';

const CHECK_IN = 1_781_492_400_000;
const health = { captureScope: null, outboxDepth: 0 };
const onChange = jest.fn();
const told: unknown[] = [];
let watch: NativeWatch;
let stop: () => void;
let rows: number;
let reload: jest.SpyInstance;
let reconcile: jest.SpyInstance;

const look = () => attendanceCoreSnapshotCoordinator.requestRefresh('test');
/**
 * Sets what the core answers from the next look on. The health given is laid over an empty outbox,
 * and without a second argument no visit is open.
 */
const coreSays = (more: object, activeSession: object | null = null) => {
  onBoard.replaced = {
    getHealthSnapshot: async () => ({ ...health, ...more }),
    getUiProjection: async () => ({ activeSession }),
  };
};
/**
 * Puts an open visit straight into the application, without a check-in. The cast is needed because
 * only these four fields are filled.
 */
const hold = (checkInTime: number) => {
  const session = { workerId: WORKER.workerId, projectId: SITE_A.id, projectName: 'Bloc A', checkInTime };
  timeTrackingService.activeSession = session as ActiveSession;
};

beforeAll(sessionStoreStarted);
beforeEach(async () => {
  onBoard.phone = await workingPhone();
  signIn();
  rows = 0;
  told.length = 0;
  coreSays({});
  // Reads rows at each call, so a test may change the number after this set-up.
  const taken = async () => ({ pushed: rows }) as never;
  jest.spyOn(offlineSyncService, 'materializeAttendanceCoreOutboxToLocal').mockImplementation(taken);
  jest.spyOn(releaseRuntimeEvidenceService, 'append').mockImplementation(async ({ event }) => void told.push(event));
  reload = jest.spyOn(timeTrackingService, 'refreshActiveSessionFromStorage').mockResolvedValue(null as never);
  reconcile = jest.spyOn(timeTrackingService, 'reconcileAfterNativeAuthorityCheckout').mockResolvedValue(true);
  watch = new NativeWatch('test', onChange);
  stop = watch.start();
  await look();
  // The first look already changed the shadow from nothing to a healthy snapshot; only what the
  // test itself causes is to be counted.
  onChange.mockClear();
});
afterEach(() => {
  stop();
  // The service outlives the test, and a visit left in it would look like a held one to the next.
  timeTrackingService.activeSession = null;
  jest.restoreAllMocks();
});

test('each trouble is told once, and again after it had gone', async () => {
  const full = { outboxDepth: 3, oldestOutboxAgeMs: 900_000 };
  // The first stale answer is told, the second is not, the healthy one clears the flag, and the
  // fourth is told again: two reports from four looks.
  for (const state of [full, full, {}, full]) {
    coreSays(state);
    await look();
  }
  expect(told).toEqual(['native_outbox_stale', 'native_outbox_stale']);

  onBoard.replaced = { getHealthSnapshot: () => Promise.reject(new Error('dead object')) };
  await look();
  await look();
  // Losing the health empties the whole shadow, the projection included.
  expect([watch.isHealthUnavailable, watch.shadow]).toEqual([true, { health: null, projection: null }]);
  coreSays({});
  await look();
  expect(watch.isHealthUnavailable).toBe(false);
  // The first two entries are the outbox reports from above; two failed looks in a row have added
  // just one.
  expect(told.slice(2)).toEqual(['native_health_snapshot_unavailable']);
});

test('a question that the core leaves unanswered is no news for the office, a long silence is', async () => {
  let now = 0;
  jest.spyOn(phoneTime, 'monotonic').mockImplementation(() => now);
  onBoard.replaced = { getHealthSnapshot: () => Promise.reject(new Error(HEALTH_TIMEOUT)) };
  // The silence begins at 3600 s. At 3719 s it has lasted 119 s and is not told, at 3720 s it
  // reaches the limit of 120 s and is told, and at 3725 s it is not told again.
  for (const seconds of [3600, 3605, 3719, 3720, 3725]) {
    now = seconds * 1000;
    await look();
    expect([watch.isHealthUnavailable, told.length]).toEqual([true, seconds < 3720 ? 0 : 1]);
  }
});

// The columns are the case, the milliseconds by which the core's check-in is later, its site, the
// rows taken in and the expected reloads. 900 ms is within the tolerance and 1500 ms beyond it; in
// the last case the row alone brings the reload.
test.each([
  ['the same visit', 900, SITE_A.id, 0, 0],
  ['another visit at the same site', 1500, SITE_A.id, 0, 1],
  ['a visit elsewhere', 0, 'p-b', 0, 1],
  ['the same visit, which has just been taken into the ledger', 0, SITE_A.id, 1, 1],
])('the open visit is read again when the core shows %s', async (_name, later, projectId, materialised, reloads) => {
  hold(CHECK_IN);
  rows = materialised;
  coreSays({}, { projectId, checkInTs: CHECK_IN + later });
  await look();
  expect(reload).toHaveBeenCalledTimes(reloads);
});

test.each([
  ['the sensors', (sensors: Sensors) => jest.spyOn(sensors.services.sensorFusionService, 'start')],
  [
    'the recognition core',
    (sensors: Sensors) => jest.spyOn(sensors.services.activityRecognitionCoreService, 'startSession'),
  ],
])('a visit that somebody else took over is sensed, also when %s could not be started at first', async (_, start) => {
  const sensors = new Sensors();
  replaceTimeTrackingPartners({ activitySensing: sensors.services });
  // Only the first start fails, so the visit is sensed only if a later look tries again.
  start(sensors).mockRejectedValueOnce(new Error('startRecognitionSession_timeout'));
  await pontajModeService.setConfig({ privacyPolicy: publishedPolicy([{ from: CHECK_IN, to: CHECK_IN + HOUR }]) });
  hold(CHECK_IN);
  const activeSession = { projectId: SITE_A.id, checkInTs: CHECK_IN };
  onBoard.replaced = {
    getPrivacyClockNow: () => CHECK_IN,
    getUiProjection: async () => ({ activeSession, privacySensingPermission: {} }),
  };
  // The watch does not wait for the sensors to start, so the looks are repeated until they run.
  await until(async () => {
    await look();
    expect(sensors.sensingAt).toBe(SITE_A.id);
  });
  // The visit is the same and no row came in, so the sensors must be started without reading the
  // visit again.
  expect(reload).not.toHaveBeenCalled();
});

test('a check-out by the core is taken over when it comes into the ledger', async () => {
  hold(CHECK_IN);
  await look();
  // A core that has never shown this visit does not prove a check-out by showing none; the row
  // that follows does.
  expect(reconcile).not.toHaveBeenCalled();
  rows = 1;
  await look();
  expect(reconcile).toHaveBeenCalledWith({ workerId: WORKER.workerId, nativeProjectionCleared: true });
});

test('a visit that the core has ended is let go, whoever took the check-out into the ledger', async () => {
  hold(CHECK_IN);
  coreSays({}, { projectId: SITE_A.id, checkInTs: CHECK_IN });
  await look();
  coreSays({});
  await look();
  await look();
  // The second look ends the visit and forgets that one was shown, so the third finds nothing to
  // end.
  expect(reconcile).toHaveBeenCalledTimes(1);
});

test('a check-out counts although the core cannot tell how it fares', async () => {
  hold(CHECK_IN);
  rows = 1;
  // Only the health fails here; the answer about the open visit stays as it was set.
  Object.assign(onBoard.replaced, { getHealthSnapshot: () => Promise.reject(new Error('dead object')) });
  await look();
  expect(reconcile).toHaveBeenCalledTimes(1);
});

test('time that passes is no news', async () => {
  coreSays({ lastLocationAgeMs: 5000 });
  await look();
  // The age is kept in the shadow although nobody was called for it.
  expect([watch.shadow.health?.lastLocationAgeMs, onChange.mock.calls.length]).toEqual([5000, 0]);
  coreSays({ reasonCodes: ['consent_missing'] });
  await look();
  expect(onChange).toHaveBeenCalledTimes(1);
});
