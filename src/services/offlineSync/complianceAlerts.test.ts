/*
 * Tests how alerts travel from the engine to a screen and how a worker hears that attendance is
 * held for review. The first test drives one engine through emitting, a failing screen and a
 * working one. The middle tests go through `tell`, which sends one notice and reports the toasts,
 * the notices heard and those left in the tray. Who is signed in, whether a kiosk is open and
 * whether the application is in front are set on shared state before that call. The last table
 * checks which payload field dates an event.
 */
import { phone } from '@simulator/testing/phone';
import { sessionStoreStarted } from '@/services/attendanceCore/testing';
import { toastService } from '@/services/feedback/toastService';
import { pushNotificationService } from '@/services/notifications/pushNotificationService';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { OfflineSyncService } from './offlineSyncService';
import { heldAttendanceNotice, reviewEventAt } from './reviewNotice';

const alert = (message: string, changes: object = {}) => ({
  type: 'outside_schedule',
  severity: 'warning',
  title: 'Program',
  message,
  blockCheckIn: false,
  ...changes,
});

test('alerts wait for a screen: the last eight, each once', () => {
  const engine = new OfflineSyncService();
  // Ten numbered alerts go in, each beside one with a blank message. The blank ones are dropped,
  // and the limit of eight pushes out 0 and 1.
  for (let n = 0; n < 10; n += 1) engine.emitComplianceAlertsForUi([alert(`${n}`), alert(' ')]);
  // The new 5 differs only in `blockCheckIn`, which is not part of an alert's key, so it replaces
  // the old 5 in its place. The 6 with a number for a title is dropped and leaves the earlier 6
  // alone.
  engine.emitComplianceAlertsForUi([alert('5', { blockCheckIn: true }), alert('6', { title: 7 })]);
  expect(() =>
    engine.setOnComplianceAlerts(() => {
      throw new Error('broken screen');
    }),
  ).not.toThrow();

  const show = jest.fn();
  engine.setOnComplianceAlerts(show);
  const waiting = ['2', '3', '4', '5', '6', '7', '8', '9'].map((n) => alert(n, { blockCheckIn: n === '5' }));
  expect(show.mock.calls).toEqual([[waiting]]);
  engine.emitComplianceAlertsForUi([alert('now')]);
  expect(show).toHaveBeenLastCalledWith([alert('now')]);
  // Nothing waits any more, so registering again calls nobody: the count stays at two, one call
  // for the waiting list and one for "now".
  engine.setOnComplianceAlerts(show);
  expect(show).toHaveBeenCalledTimes(2);
});

const held = { recordId: 'entry', outboxId: 'outbox', operationId: 'op', reasonCode: 'multiple_open_entries' };

/** Answers the toasts, and how many notices are heard and stay. */
async function tell(owner?: typeof BOGDAN) {
  phone.permissions.set('notifications', 'granted');
  const toasts: string[] = [];
  toastService.reset();
  toastService.subscribe(({ message }) => toasts.push(message));
  // Notices heard are counted from here, whereas `kept` is whatever the tray holds afterwards.
  const before = phone.notifications.heard().length;
  await new OfflineSyncService().notifyOfflineV2NeedsReview({ ...held, owner });
  return { toasts, heard: phone.notifications.heard().length - before, kept: phone.notifications.state().shown.length };
}

beforeAll(sessionStoreStarted);

test('of held attendance nobody else hears', async () => {
  phone.application.setState('background');
  signInAs(CARMEN);
  expect(await tell(BOGDAN)).toEqual({ toasts: [], heard: 0, kept: 0 });
});

test('what concerns the manager of an open kiosk waits in the tray: somebody else stands before it', async () => {
  signInAs(BOGDAN);
  await noteKioskOpened();
  await pushNotificationService.initialize(async () => undefined);
  phone.application.setState('active');
  expect(await tell(BOGDAN)).toEqual({ toasts: [], heard: 0, kept: 1 });
  // Leaves the kiosk again, so that the tests below do not run with one open.
  await noteKioskLeft();
});

test('the worker hears of held attendance inside the application and outside', async () => {
  phone.application.setState('background');
  signInAs(BOGDAN);
  const { toasts } = await tell(BOGDAN);
  const { title, body, toast } = heldAttendanceNotice(held.reasonCode);
  expect(body).toContain('Firma are deja o tură a ta fără ora plecării.');
  expect(heldAttendanceNotice('max_retries_exceeded').body).toContain('Firma îl verifică');
  expect(toasts).toEqual([toast]);
  expect(phone.notifications.state().shown).toMatchObject([
    { content: { title, body, data: { type: 'attendance_needs_review', ...held } } },
  ]);
});

test('of what names nobody whoever is there hears', async () => {
  expect(await tell()).toMatchObject({ toasts: [heldAttendanceNotice(held.reasonCode).toast], heard: 1 });
});

// Each kind of event is dated by its own field. A check-out with `check_out` 0 answers null and
// does not fall back to its `check_in` of 5.
test.each([
  ['checkin_create', { check_in: 5 }, 5],
  ['checkout_update', { check_in: 5, check_out: 0 }, null],
  ['session_interrupted', { interruptedAt: 7 }, 7],
  ['another', { check_in: 5 }, null],
  ['checkin_create', null, null],
])('%s with %j happened at %s', (eventType, payload, eventAt) => {
  expect(reviewEventAt(eventType, payload)).toBe(eventAt);
});
