/*
 * Runs the sync engine against a simulated backend and checks what the phone then holds of the
 * official entries and of visits in doubt. The tests sign in, record visits in the phone's own
 * store or on the server, and push the outbox where the visit has to reach the office. The office
 * then acts through the backend's controls, which change the server alone. A pull has to follow
 * before the phone can know of it, so the small helpers inside the tests pull first and read
 * afterwards.
 */
import '@/services/offlineSync/testing/backendAddress';
import { closeEntry, openEntry } from '@simulator/backend/rules/toldVisits';
import { clock } from '#platform/clock';
import { offlineV2Store } from '@/database/offlineV2';
import { convex } from '@/services/foundation/convex';
import { createOfficialAttendanceMirror } from '@/services/hours/officialAttendance';
import { replaceOfflineSyncPartners } from '@/services/offlineSync/partners';
import {
  COMPANY,
  createEngine,
  HOUR,
  ION,
  OTHER_SITE,
  outboxRows,
  recordVisit,
  SITE,
  withSyncEngine,
} from '@/services/offlineSync/testing';
import { useAuthStore } from '@/store/authStore';
import { connectAttendanceRecords } from './attendanceRecords';

const { backend, signIn } = withSyncEngine();
// Connecting does two things: it sets the receipt operation in the offline store, and it returns
// the mirror whose pull the engine is to use.
beforeAll(() => replaceOfflineSyncPartners(connectAttendanceRecords()));

/** By its arrival: the sample entries are of the days before, and at night newer than what a test has recorded. */
const entryOf = (arrival: number) =>
  backend()
    .controls.listEntries({ workerId: ION })
    .find(({ checkIn }) => checkIn === arrival);

/** What a screen shows of the official entries. */
async function shownEntries() {
  // Needs a signed-in user: without one the destructuring throws before anything is followed.
  const { companyId, workerId } = useAuthStore.getState().user!;
  const list = createOfficialAttendanceMirror();
  const stop = list.follow('own', { companyId, workerId });
  // The mirror loads asynchronously, so its state is asked every 5 ms until loading is over.
  // Stopping earlier could leave the page unread; the state can still be read after the stop.
  while (list.stateOf('own').loading) await new Promise((resolve) => setTimeout(resolve, 5));
  stop();
  const { page, error } = list.stateOf('own');
  expect(error).toBeNull();
  return page;
}

test('the phone keeps the official entries under a renewed token and the next sign-in, and up to date after a correction by the office', async () => {
  const engine = createEngine();
  await signIn();
  // Before the first pull the list is empty and says that it is not complete, so that "nothing
  // fetched yet" differs from "no entries".
  expect(await shownEntries()).toMatchObject({ rows: [], complete: false });
  const pulled = await engine.pullOfficialAttendanceChanges();
  expect(pulled.complete).toBe(true);
  expect(pulled.rows).toBeGreaterThan(0);
  const before = await shownEntries();
  expect(before).toMatchObject({ complete: true });

  // Neither a new token nor the sign-in below is followed by a pull, so equal pages show that the
  // stored entries outlive both.
  useAuthStore.setState({ sessionToken: 'renewed' });
  expect(await shownEntries()).toEqual(before);
  await signIn();
  expect(await shownEntries()).toEqual(before);
  const entry = before.rows[0]!;
  // An end one hour after the check-in gives the hoursWorked of 1 expected below. The next pull
  // brings one row on one page, the changed entry, and not the whole list again.
  backend().controls.correctEntry({ entryId: entry._id, checkOut: Number(entry.checkIn) + HOUR });
  expect(await engine.pullOfficialAttendanceChanges()).toMatchObject({ pages: 1, rows: 1, complete: true });
  const after = await shownEntries();
  // The same length as before means that the corrected row took the place of the old one instead
  // of standing beside it.
  expect(after.rows).toHaveLength(before.rows.length);
  expect(after.rows.find(({ _id }) => _id === entry._id)).toMatchObject({ hoursWorked: 1 });
});

test.each([
  [
    'given it an end',
    (entryId: string, checkIn: number) => backend().controls.correctEntry({ entryId, checkOut: checkIn + 8 * HOUR }),
  ],
  ['taken it back', (entryId: string) => backend().controls.withdrawEntry({ entryId })],
])('a forgotten visit waits on the phone until the office has %s', async (_, decide) => {
  await signIn();
  // The visit began 20 hours ago and has no end. An office that corrects it to 8 hours puts the
  // end 12 hours before now.
  const checkIn = clock.now() - 20 * HOUR;
  await recordVisit({ checkIn, checkOut: null });
  const [visit] = await offlineV2Store.listOpenCanonicalSessions(COMPANY, ION);
  const engine = createEngine();
  await engine.updateLocalTimeEntry(visit!.entryId, clock.now());
  await engine.pushOfflineV2Outbox();
  // Pulls before it counts, since the count is taken on the phone and learns of the office's
  // decision through the pull.
  const waiting = async () => {
    await engine.pullOfficialAttendanceChanges();
    return engine.getAttendanceReviewCount();
  };
  expect(await waiting()).toBe(1);
  const entry = entryOf(checkIn);
  expect(entry).toMatchObject({ operationalState: 'interrupted' });
  // Both arguments are passed to either decision; the withdrawal ignores the second.
  decide(entry!._id, checkIn);
  expect(await waiting()).toBe(0);
});

/**
 * Opens and closes the visit in one change of the database. The operation ids contain the two
 * times, so the arrival and the departure have an id each.
 */
function tellByKiosk(came: number, left: number): void {
  backend().change((db) => {
    const [worker, project] = [db.get('workers', ION)!, db.get('projects', SITE)!];
    const entry = openEntry(db, { worker, project, at: came, source: 'kiosk', operationId: `came ${came}` });
    closeEntry(db, entry, { at: left, operationId: `left ${left}` });
  });
}

/**
 * The entry is looked up when the verdict is given, not when the table of cases is built: at that
 * time there is neither a backend nor an entry.
 */
const judge = (verdict: 'approved' | 'rejected') => (came: number) =>
  void backend().controls.judgeEntry({ entryId: entryOf(came)!._id, verdict });

test.each<[string, (came: number, left: number) => void, isToldBefore: boolean]>([
  ['approved them', judge('approved'), false],
  ['rejected them', judge('rejected'), false],
  ['heard the same from the kiosk', tellByKiosk, false],
  ['heard it, and had before', tellByKiosk, true],
])('hours that nothing proves wait on the phone until the office has %s', async (_, settle, isToldBefore) => {
  await signIn();
  // Eight hours of work, from 30 to 22 hours ago.
  const [came, left] = [clock.now() - 30 * HOUR, clock.now() - 22 * HOUR];
  const engine = createEngine();
  const waiting = async () => {
    await engine.pullOfficialAttendanceChanges();
    return engine.getAttendanceReviewCount();
  };
  if (isToldBefore) settle(came, left);
  await recordVisit({ checkIn: came, checkOut: left }, { requiresReview: true });
  // Not pushed yet: the visit counts as waiting because the phone itself recorded it as requiring
  // review.
  expect(await waiting()).toBe(1);
  await engine.pushOfflineV2Outbox();
  // Where the kiosk told of the same hours first, the push is enough and the count falls from 1 to
  // 0. In the other cases it stays at 1 until the office settles it on the next line.
  expect(await waiting()).toBe(isToldBefore ? 0 : 1);
  if (!isToldBefore) settle(came, left);
  expect(await waiting()).toBe(0);
});

test('the phone knows that the office has taken a visit back', async () => {
  await signIn();
  const checkIn = clock.now() - 2 * HOUR;
  await recordVisit({ checkIn, checkOut: clock.now() - HOUR });
  const engine = createEngine();
  await engine.pushOfflineV2Outbox();
  // Gives undefined when the history has no entry, so the expected false below also proves that
  // the visit is there.
  const isWithdrawn = async () => {
    await engine.pullOfficialAttendanceChanges();
    const owner = { companyId: COMPANY, workerId: ION };
    return (await offlineV2Store.getLatestAttendanceHistoryEntry(owner))?.isWithdrawn;
  };
  expect(await isWithdrawn()).toBe(false);
  const entry = entryOf(checkIn);
  backend().controls.withdrawEntry({ entryId: entry!._id });
  expect(await isWithdrawn()).toBe(true);
});

test('what a person decides of a visit settles it on the phone', async () => {
  const sessionToken = await signIn();
  // The same visit is opened on the server first, past the phone's own store and at another site,
  // so that the phone's open visit runs into it.
  const operationId = 'op_checkin_1750000000000_elsewhere';
  await convex.mutation('timeEntries:checkIn', {
    workerId: ION,
    projectId: OTHER_SITE,
    sessionToken,
    source: 'manual',
    checkInTime: clock.now() - 2 * HOUR,
    operationId,
    idempotencyKey: operationId,
  });
  await recordVisit({ checkIn: clock.now() - HOUR, checkOut: null });
  const engine = createEngine();
  await engine.pushOfflineV2Outbox();
  const row = async () => (await outboxRows()).map(({ state, errorCode }) => `${state} ${errorCode}`);
  // The push does not leave the row for another attempt: it ends as a dead letter with the
  // conflict as its reason.
  expect(await row()).toEqual(['dead_letter open_entry_conflict']);

  const look = () => engine.pullAttendanceReviewResolutions('session');
  // Asked twice on purpose: with no decision made, looking settles nothing, however often it is
  // done.
  expect(await look()).toBe(0);
  expect(await look()).toBe(0);
  const [review] = backend().controls.listReviews();
  backend().controls.resolveReview({ receiptId: review!._id, decision: 'adopt_phone' });
  expect(await look()).toBe(1);
  expect(await row()).toEqual(['resolved_by_review open_entry_conflict']);
  // A decision is counted once. The row has left the dead letters, and a later look finds nothing
  // more to settle.
  expect(await look()).toBe(0);
  // By its id the two copies of the visit are one: its hours stood twice in the worker's list.
  const [visit] = await offlineV2Store.listOpenCanonicalSessions(COMPANY, ION);
  const onServer = backend().controls.listEntries({ workerId: ION });
  expect(onServer.map(({ _id }) => _id)).toContain(visit!.serverEntryId);
});
