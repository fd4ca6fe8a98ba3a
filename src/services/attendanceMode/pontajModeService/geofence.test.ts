/*
 * Drives the attendance service through a simulated phone and checks what the worker ends up with:
 * the open visit, the notices in the tray and the calls to the mocked time entries. Before each
 * test the clock is faked, the phone stands at site A and a new service is started with both sites
 * and published hours. An event only reports a crossing; where the phone really is gets set
 * separately, and many tests rest on the two disagreeing. Launching again without that setup plays
 * a restart, which shows what the phone's storage carries over.
 */
import '@simulator/testing/coreOnBoard';
import { FAR_AWAY, HOUR, MINUTE, MORNING, SITE_A, SITE_B, WORKER } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { notifications } from '#platform/notifications';
import { replaceAttendanceCorePartners } from '@/services/attendanceCore/partners';
import { publishedPolicy, sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { type PontajConfig, type PontajGeofenceEvent, PontajModeService, registerPontajModePartners } from '.';
import { ClockDriftGuard } from './clockDriftGuard';

const { workerId } = WORKER;
const siteA = { ...SITE_A, candidateId: SITE_A.id };
const siteB = { ...SITE_B, candidateId: SITE_B.id };

/**
 * Stand in for the store of time entries. A visit is opened through the first and closed through
 * the second, so making one of them reject simulates a failed half of a move between sites.
 */
const timeEntries = { createLocalTimeEntry: jest.fn(), updateLocalTimeEntry: jest.fn() };
registerPontajModePartners(() => ({ offlineSyncService: timeEntries }));

let service: PontajModeService;

/**
 * Tests call this alone to play a restart: the former service is not destroyed and the
 * configuration is not set again, so what the new one knows comes from storage.
 */
function launch(): Promise<void> {
  service = new PontajModeService();
  // The rules of sensing ask the application's one service; a restart puts a new one in its place.
  replaceAttendanceCorePartners({ pontajModeService: service });
  return service.initialize(workerId);
}

/**
 * Carries the site's own coordinates, not the phone's. A test that wants a measurement to agree or
 * disagree with the event has to place the phone itself.
 */
const event = (site: typeof siteA, isEntering = true): PontajGeofenceEvent => ({
  projectId: site.id,
  projectName: site.name,
  latitude: site.latitude,
  longitude: site.longitude,
  isEntering,
  timestamp: Date.now(),
});
const arriveAt = (site: typeof siteA) => service.handleGeofenceEntry(event(site));
const leave = (site: typeof siteA) => service.handleGeofenceExit(event(site, false));
/**
 * The async variant also lets promise callbacks run between timers, so pass(0) is enough to finish
 * the work that a tap on a notice sets off.
 */
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);
const tray = () => phone.notifications.state().shown.map(({ content }) => `${content.title} | ${content.body}`);
/**
 * Notices stay on the simulated phone when a service is replaced. Tests compare the whole tray, so
 * leftovers would make them fail.
 */
const clearTray = () =>
  Promise.all(phone.notifications.state().shown.map((one) => phone.notifications.dismiss(one.identifier)));
const atSite = () => service.getCurrentSession()?.projectId ?? null;

/** The worker's application starts on the phone as it is, without a network. */
async function start(config: Partial<PontajConfig> = {}): Promise<void> {
  // The very first test has no service to destroy yet.
  await service?.destroy();
  await launch();
  const privacyPolicy = publishedPolicy([{ from: MORNING, to: MORNING + 14 * HOUR }]);
  // The empty duty stop matters: a new sign-in takes over a stop that names a duty from the
  // worker's last one, and an earlier test may have left such a stop. The overrides come last so
  // that a test can replace the policy too.
  await service.setConfig({ siteSnapshot: [siteA, siteB], privacyPolicy, privacyDutyStop: null, ...config });
}

beforeAll(async () => {
  await sessionStoreStarted();
  phone.network.disconnect();
  phone.permissions.set('notifications', 'granted');
  phone.permissions.set('locationForeground', 'granted');
});

beforeEach(async () => {
  phone.application.setState('background');
  // One hour into the published fourteen, which leaves thirteen for tests that let time pass.
  jest.useFakeTimers({ now: MORNING + HOUR });
  jest.spyOn(console, 'log').mockImplementation();
  signIn();
  phone.position.place(siteA);
  let entries = 0;
  // The reset drops rejections set by an earlier test, and the counter starts over, so the first
  // visit of each test is entry-1.
  timeEntries.createLocalTimeEntry.mockReset().mockImplementation(async () => {
    entries += 1;
    return `entry-${entries}`;
  });
  timeEntries.updateLocalTimeEntry.mockReset().mockResolvedValue(undefined);
  await clearTray();
  await start();
});
afterEach(() => {
  jest.useRealTimers();
  jest.restoreAllMocks();
});

describe('in automatic mode', () => {
  test('an hour begins after a minute on the site, and only there', async () => {
    await arriveAt(siteA);
    // One millisecond short of the dwell time of 60,000 ms; the next pass(1) completes it.
    await pass(MINUTE - 1);
    expect(atSite()).toBeNull();
    await pass(1);
    expect(service.getCurrentSession()).toMatchObject({
      entryId: 'entry-1',
      projectId: siteA.id,
      checkInTime: MORNING + HOUR + MINUTE,
      source: 'auto_geofence',
      status: 'active',
      isLocal: true,
    });
    expect(tray()).toEqual(['Check-in automat | Ai fost pontat automat la proiect.']);
  });

  test('passing by is no arrival; without satellites the arrival itself counts', async () => {
    await arriveAt(siteA);
    // The measurement at the end of the dwell finds site B while the event named site A, so
    // nothing is booked.
    phone.position.place(siteB);
    await pass(MINUTE);
    expect(atSite()).toBeNull();

    await arriveAt(siteA);
    // The phone is still placed at site B, so the visit at A can come only from the fallback to
    // the arrival itself. The minute since the first arrival has outlasted the ten-second
    // debounce.
    phone.permissions.setLocationServices(false);
    await pass(MINUTE);
    phone.permissions.setLocationServices(true);
    expect(atSite()).toBe(siteA.id);
  });

  test('arrivals and departures in quick succession are one, also after the clock was set back', async () => {
    await arriveAt(siteA);
    await pass(5000);
    // Five seconds after the arrival this falls within the debounce and is dropped. Had it
    // counted, it would have cancelled the dwell and no visit would begin.
    await leave(siteA);
    await pass(MINUTE);
    expect(atSite()).toBe(siteA.id);

    // The visit just opened now begins almost three hours in the future, and such a visit is not
    // taken up again, so the second expectation needs a new check-in. The new time lies before
    // MORNING, hence the earlier hours in the policy.
    jest.setSystemTime(Date.now() - 3 * HOUR);
    await start({ privacyPolicy: publishedPolicy([{ from: MORNING - 5 * HOUR, to: MORNING + HOUR }]) });
    await arriveAt(siteA);
    await pass(MINUTE);
    expect(atSite()).toBe(siteA.id);
  });

  test('a worker is checked out after three readings outside every site, over departures and restarts', async () => {
    await arriveAt(siteA);
    await pass(MINUTE);
    // Gives one reading: the grace period ends within the five minutes, and under the default
    // authority no further one starts by itself.
    const departure = async (place: typeof FAR_AWAY) => {
      phone.position.place(place);
      await leave(siteA);
      await pass(5 * MINUTE);
    };
    await departure(FAR_AWAY);
    // Standing inside site B sets the count back. The readings run 1, 0, 1, then 2 after the
    // restart, so the visit is still open; the departure after the long wait makes it 3.
    await departure(siteB);
    await departure(FAR_AWAY);
    await launch();
    await departure(FAR_AWAY);
    expect(atSite()).toBe(siteA.id);
    await clearTray();
    await pass(7 * HOUR + 5 * MINUTE);
    await departure(FAR_AWAY);
    expect(atSite()).toBeNull();
    expect(timeEntries.updateLocalTimeEntry).toHaveBeenCalledWith('entry-1', Date.now(), '44.43,26.1', undefined);
    // Counted from the check-in: four departures of 5 minutes, then 7 h 5 min, then a last 5
    // minutes give 7 h 30 min.
    expect(tray()).toEqual(['Check-out automat | Ai terminat ziua. Ore lucrate: 7h 30m']);
  });

  test('coming back to the site within the grace period keeps the visit open', async () => {
    await start({ autoCheckoutGracePeriodMs: MINUTE });
    // Has to follow start, which makes a new service with the default authority. Under this one
    // the readings repeat without a new departure.
    service.setAutomationAuthority('pontaj_mode');
    await arriveAt(siteA);
    await pass(MINUTE);
    phone.position.place(FAR_AWAY);
    await leave(siteA);
    // Readings fall at one and two minutes; the third, due at three, would check the worker out.
    // The arrival must cancel that pending timer although its site is already the visit's own.
    await pass(2 * MINUTE + 1);
    phone.position.place(siteA);
    await arriveAt(siteA);
    await pass(10 * MINUTE);
    expect(atSite()).toBe(siteA.id);
  });
});

describe('a change of site', () => {
  beforeEach(async () => {
    await arriveAt(siteA);
    await pass(MINUTE);
    await clearTray();
    phone.position.place(siteB);
  });

  test('closes one visit and opens the next', async () => {
    await arriveAt(siteB);
    await pass(MINUTE);
    expect(atSite()).toBe(siteB.id);
    expect(tray()).toContain('Tranziție automată | De la proiect la Bloc B');
  });

  // A move closes the old visit before it opens the new one, so the place of the failure decides
  // what remains: a failed closing or a refused check-in leaves the worker at site A, a failed
  // opening leaves no visit at all.
  test.each<[string, () => unknown, string | null]>([
    [
      'the visit could not be closed',
      () => timeEntries.updateLocalTimeEntry.mockRejectedValue(new Error('busy')),
      siteA.id,
    ],
    [
      'the phone’s clock is wrong',
      () => jest.spyOn(ClockDriftGuard.prototype, 'allowsCheckIn').mockResolvedValue(false),
      siteA.id,
    ],
    ['no new visit could be opened', () => timeEntries.createLocalTimeEntry.mockRejectedValue(new Error('busy')), null],
  ])('is not reported when %s', async (_, fail, stillAt) => {
    fail();
    await arriveAt(siteB);
    await pass(MINUTE);
    expect(atSite()).toBe(stillAt);
    expect(tray().join()).not.toContain('Tranziție');
  });

  test('that the worker is asked about happens once, by the worker’s word', async () => {
    await service.setConfig({ mode: 'semi_auto' });
    await arriveAt(siteB);
    expect(tray()).toEqual(['Alt proiect detectat | Ești acum la Bloc B. Vrei să faci tranziție?']);
    expect(atSite()).toBe(siteA.id);
    phone.notifications.tap('geofence_site_transition', 'confirm');
    // No dwell is waited for: the worker's confirmation moves the visit at once.
    await pass(0);
    expect(atSite()).toBe(siteB.id);
    expect(timeEntries.createLocalTimeEntry).toHaveBeenLastCalledWith(workerId, siteB.id, '44.45,26.1', undefined);
  });
});

test('a notice that waits since another worker had the phone ends nobody else’s visit', async () => {
  await service.setConfig({ mode: 'semi_auto' });
  await service.manualCheckIn(siteA.id);
  await leave(siteA);
  expect(tray()).toEqual(['Ai parasit proiectul | Vrei sa faci check-out acum?']);

  signIn({ ...WORKER, workerId: 'dan' });
  await service.initialize('dan');
  await service.manualCheckIn(siteB.id);
  // The offer was made to the first worker and is still in the tray; confirming it must not end
  // the second worker's visit.
  phone.notifications.tap('geofence_check_out', 'confirm');
  await pass(0);
  expect(atSite()).toBe(siteB.id);
});

test('a notice that names its place in the tray leaves the others of its type theirs', async () => {
  const send = (notificationId?: string) =>
    service.sendNotification('Ora e greșită', '', {
      type: 'clock_drift_block',
      ...(notificationId && { notificationId }),
    });
  // Three notices leave two in the tray: without a name the type serves as identifier, and the
  // second one called later replaces the first.
  for (const name of [undefined, 'later', 'later']) await send(name);
  const places = phone.notifications.state().shown.map(({ identifier, content }) => [identifier, content.data?.type]);
  expect(places).toEqual([
    ['clock_drift_block', 'clock_drift_block'],
    ['later', 'clock_drift_block'],
  ]);
});

describe('a suggested check-in', () => {
  beforeEach(async () => {
    await service.setConfig({ mode: 'semi_auto' });
    await arriveAt(siteA);
  });

  test('waits for the worker’s word, over a restart too', async () => {
    expect(tray()).toEqual(['Ai ajuns la Bloc A! | Apasa pentru check-in automat sau deschide aplicatia.']);
    // The tap comes after the restart, so the suggestion must have been read back from storage.
    await launch();
    expect(atSite()).toBeNull();
    phone.notifications.tap('geofence_check_in', 'confirm');
    await pass(0);
    expect(service.getCurrentSession()).toMatchObject({ projectId: siteA.id, source: 'semi_auto' });
    expect(service.getPendingSuggestion()).toBeNull();
  });

  test('is confirmed by nobody who stands before a kiosk, and waits for its manager', async () => {
    await noteKioskOpened();
    phone.notifications.tap('geofence_check_in', 'confirm');
    await pass(0);
    await launch();
    await pass(0);
    expect(atSite()).toBeNull();
    // No second tap follows. The confirmation given before the restart was kept and takes effect
    // once the kiosk is left.
    await noteKioskLeft();
    await pass(0);
    expect(atSite()).toBe(siteA.id);
  });

  test('is taken up when the worker’s word itself started the application', async () => {
    const notification = phone.notifications.state().shown[0]!;
    const phoneNotices = notifications.service()!;
    const tap = { notification, actionIdentifier: 'confirm' };
    jest.spyOn(phoneNotices, 'launchTap').mockResolvedValue(tap);
    const forget = jest.spyOn(phoneNotices, 'forgetLaunchTap');
    await launch();
    await pass(0);
    expect(atSite()).toBe(siteA.id);
    // A launch tap that was not forgotten could be handed out again at a later start.
    expect(forget).toHaveBeenCalledTimes(1);
  });

  // The limit itself is already too late: 29:59.999 still books the visit, 30:00 does not. Either
  // way nothing is pending after a restart.
  test.each([
    [30 * MINUTE - 1, siteA.id],
    [30 * MINUTE, null],
  ])('confirmed after %i ms books a visit at %s', async (delay, site) => {
    await pass(delay);
    phone.notifications.tap('geofence_check_in', 'confirm');
    await pass(0);
    expect(atSite()).toBe(site);
    await launch();
    expect(service.getPendingSuggestion()).toBeNull();
  });
});

test.each<[PontajConfig['mode'], string[]]>([
  ['manual', ['Ai ajuns la Bloc A | Esti aproape de Bloc A. Fa check-in cand esti gata.']],
  ['scheduled_auto', []],
])('in mode %s an arrival is at most a reminder', async (mode, notices) => {
  await service.setConfig({ mode });
  await arriveAt(siteA);
  // Far longer than the dwell, to show that no check-in was started in the background.
  await pass(10 * MINUTE);
  expect(tray()).toEqual(notices);
  expect(atSite()).toBeNull();
});

test('what the worker does by hand ends and begins the duty, whatever the phone may sense', async () => {
  await service.setConfig({ mode: 'gps_required' });
  // This mode refuses a check-in that brings no position.
  expect(await service.manualCheckIn(siteA.id)).toBeNull();
  await service.setConfig({ mode: 'supervisor_approval' });
  const listener = jest.fn();
  service.onSessionChange(listener);
  expect(await service.manualCheckIn(siteA.id, '44.43,26.1', 'nota')).toBe('entry-1');
  // With a visit open, a further check-in opens nothing and answers with the running entry, even
  // for another site.
  expect(await service.manualCheckIn(siteB.id)).toBe('entry-1');
  expect(service.getCurrentSession()?.status).toBe('pending_approval');

  expect(await service.manualCheckOut('44.43,26.1', null, Date.now())).toBe(true);
  expect(timeEntries.updateLocalTimeEntry).toHaveBeenLastCalledWith('entry-1', Date.now(), '44.43,26.1', null);
  expect(service.getConfig().privacyDutyStop).toEqual({
    companyId: WORKER.companyId,
    workerId,
    dutyId: 'duty-0',
    stoppedAt: Date.now(),
  });
  // Exactly three calls: the repeated check-in at site B told the listener nothing.
  expect(listener.mock.calls.map(([session]) => session?.entryId ?? null)).toEqual([null, 'entry-1', null]);

  // Nothing is sensed after the end of duty, so no position is kept either.
  await service.manualCheckIn(siteA.id, '44.43,26.1');
  // The position was passed but is dropped, because the stop is still in force when the check-in
  // begins; the check-in then lifts it.
  expect(timeEntries.createLocalTimeEntry).toHaveBeenLastCalledWith(workerId, siteA.id, undefined, undefined);
  expect(service.getConfig().privacyDutyStop).toBeNull();
});

// The age may be exactly 48 hours but not a millisecond more, and a start in the future, as after
// a clock set back, is refused.
test.each([
  [48 * HOUR, true],
  [48 * HOUR + 1, false],
  [-1, false],
])('a visit that began %i ms ago is taken up again: %s', async (age, isRestored) => {
  await service.manualCheckIn(siteA.id);
  jest.setSystemTime(Date.now() + age);
  await launch();
  expect(service.isCheckedIn()).toBe(isRestored);
});
