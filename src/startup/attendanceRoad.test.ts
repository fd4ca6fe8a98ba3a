/*
 * Lets a simulated phone lie in a worker's pocket while he comes and goes, and checks that his
 * visits reach the server whole, once and with the right times. An arrival passes from the phone's
 * core to the ledger in the application's database, and from its outbox to the server. The tests
 * break this road at one place or another: no network, killed processes, lost receipts, an
 * unreadable ledger, a wrong clock. Simulated time moves when a test advances it, and background
 * work gets its turn then. The helpers wait for a stage of the road before a test breaks the next
 * one.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { DEMONSTRATION } from '@simulator/backend';
import { readLedger } from '@simulator/panel/ledger';
import { loseEverySecondReceipt } from '@simulator/testing/lostReceipts';
import { type PhoneInPocket, putPhoneIntoPocket } from '@simulator/testing/phoneInPocket';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const { ion: workerId } = DEMONSTRATION.workers;

let folder: string;
let phone: PhoneInPocket['phone'];
let backend: PhoneInPocket['backend'];
let shiftStart: number;
let pocket: PhoneInPocket;
/**
 * Looks the pocket up at each call, because every test gets a new one. As a plain function it can
 * also be handed to passAndDieAt as the event.
 */
const arrive = () => pocket.arrive();
const leave = () => pocket.leave();

beforeEach(async () => {
  pocket = await putPhoneIntoPocket();
  ({ folder, phone, backend, shiftStart } = pocket);
});
afterEach(() => pocket.close());

interface Visit {
  checkIn: number;
  checkOut: number;
  hoursWorked: number;
}

/** The visit that has just ended, as the phone's core saw it. */
async function lastVisit(): Promise<Visit> {
  // To be called once a visit has ended and before the next one does: the core keeps a single
  // recent transition, and without one this throws.
  const { checkInTs, checkOutTs } = (await phone.attendanceCore.projection())!.recentTransition!;
  const [checkIn, checkOut] = [Number(checkInTs), Number(checkOutTs)];
  // Rounded to hundredths of an hour, to compare with the server's figure: 3 hours 20 minutes give
  // 3.33.
  return { checkIn, checkOut, hoursWorked: Math.round(((checkOut - checkIn) / HOUR) * 100) / 100 };
}

/** Ten minutes from the event on, in the first five of which every process dies at its first statement of this kind. */
async function passAndDieAt(statement: string, event: () => void): Promise<void> {
  // The ledger has to be at rest first. Something still on its way from the core would change it
  // and spoil the comparison below.
  await passUntil(isWrittenDown);
  const before = await ledger();
  // A process that still runs answers the event at once, so the fault has to be there first.
  phone.storage.setFaults([{ store: 'databases', operation: 'write', matching: statement, effect: 'die' }]);
  event();
  await phone.time.advance(5 * MINUTE);
  // An unchanged ledger proves that the statement was really hit and that no half of the work was
  // kept. With the fault gone, the second five minutes let a new process do it again.
  expect(await ledger()).toEqual(before);
  phone.storage.setFaults([]);
  await phone.time.advance(5 * MINUTE);
}

/**
 * Read from the phone's folder and not through the application, so it also answers when no process
 * is running.
 */
const ledger = () => readLedger(join(folder, 'phone'));

/**
 * The core empties its own outbox when the application has taken the events over; from then on
 * they stand in the ledger.
 */
const isWrittenDown = async () => (await phone.attendanceCore.outbox())!.length === 0;
/**
 * An empty ledger outbox passes too, so a test lets the event reach the ledger before it relies on
 * this.
 */
const isSent = async () => (await isWrittenDown()) && (await ledger()).outbox.every(({ state }) => state === 'done');

/**
 * Within half a day. It takes minutes, but on a busy machine a process is stopped for taking too long, and another one has
 * to go on with its work.
 */
async function passUntil(isSo: () => Promise<boolean>): Promise<void> {
  // At most 48 quarters of an hour, which is 12 hours. The condition is asked once more
  // afterwards, so a wait that ran out fails the test instead of passing silently.
  for (let quarter = 0; quarter < 48 && !(await isSo()); quarter += 1) await phone.time.advance(15 * MINUTE);
  expect(await isSo()).toBe(true);
}

/**
 * Leaves out the sample entries from before the shift and turns the server's order, newest first,
 * into the order of the day.
 */
const visitsOnServer = () =>
  backend.controls
    .listEntries({ workerId })
    .filter(({ checkIn }) => checkIn > shiftStart)
    .map(({ checkIn, checkOut, hoursWorked }) => ({ checkIn, checkOut, hoursWorked }))
    .reverse();

test('a worker whose application is closed is checked in and out on the server when he comes and goes, whatever the phone’s clock says', async () => {
  phone.time.setWallError(2 * HOUR);
  const arrivedAt = phone.time.now();
  arrive();
  await phone.time.advance(5 * MINUTE);
  await passUntil(isSent);
  const checkIn = Number((await phone.attendanceCore.projection())!.activeSession!.checkInTs);
  // While the clock is off, the server's time need only be a number; the exact check-in is
  // compared between core and ledger. The distance from the true arrival is measured at the end.
  expect(visitsOnServer()).toEqual([{ checkIn: expect.any(Number) }]);
  expect(await ledger()).toMatchObject({
    entries: [{ worker_id: workerId, check_in_ts: checkIn, check_out_ts: null, sync_state: 'synced' }],
    outbox: [{ event_type: 'checkin_create', state: 'done', server_receipt_status: 'applied' }],
  });

  phone.time.setWallError(0);
  await phone.time.advance(2 * HOUR);
  const leftAt = phone.time.now();
  leave();
  await phone.time.advance(10 * MINUTE);
  await passUntil(isSent);
  const [visit, ...others] = visitsOnServer();
  // Both ends may be wrong by less than half a minute, early or late, which is far below the two
  // hours of the clock's error.
  const mistakes = [visit!.checkIn - arrivedAt, visit!.checkOut! - leftAt].map(Math.abs);
  expect(Math.max(...mistakes)).toBeLessThan(MINUTE / 2);
  expect({ visit, others }).toMatchObject({ visit: { hoursWorked: (await lastVisit()).hoursWorked }, others: [] });
});

test('a day without a network, on a phone that keeps killing the application, arrives whole', async () => {
  phone.network.disconnect();
  // The process dies while it writes the arrival into the ledger; further down, while it puts the
  // departure into the outbox.
  await passAndDieAt('INTO time_entries_v2', arrive);
  await phone.time.advance(4 * HOUR);
  await passAndDieAt('INTO outbox_v2', leave);
  // Taken before he comes back, because the afternoon's departure replaces the morning's in the
  // core.
  const morning = await lastVisit();

  await phone.time.advance(30 * MINUTE);
  arrive();
  await phone.time.advance(3 * HOUR);
  leave();
  await phone.time.advance(10 * MINUTE);
  const afternoon = await lastVisit();
  expect(visitsOnServer()).toEqual([]);

  // Set before the network returns, so that the first uploads are already affected: the server has
  // applied a change, and the phone does not hear of it and must send it again without doubling
  // the visit.
  loseEverySecondReceipt(backend.controls);
  // Here the event is the network itself, and processes die as they note in the outbox how the
  // sending went.
  await passAndDieAt('UPDATE outbox_v2', phone.network.connect);
  await passUntil(isSent);
  expect(visitsOnServer()).toEqual([morning, afternoon]);
  const states = (await ledger()).outbox.map(({ event_type, state }) => [event_type, state]).reverse();
  expect(states).toEqual(
    Array(2)
      .fill([
        ['checkin_create', 'done'],
        ['checkout_update', 'done'],
      ])
      .flat(),
  );
});

test('who went home with the location off and without a network has left when the office says so', async () => {
  arrive();
  await phone.time.advance(5 * MINUTE);
  await passUntil(isSent);
  phone.network.disconnect();
  phone.permissions.setLocationServices(false);
  leave();
  const leftAt = phone.time.now();
  await phone.time.advance(3 * HOUR);
  // The first entry listed is the newest, the visit that is still open on the server. The phone
  // cannot hear of the correction before it is connected again.
  backend.controls.correctEntry({ entryId: backend.controls.listEntries({ workerId })[0]!._id, checkOut: leftAt });
  // The core still has his visit open when his hours end.
  await phone.time.advance(8 * HOUR);
  phone.network.connect();
  await phone.time.advance(HOUR);
  // The ledger keeps the end that the office gave, and not the later one at which the core closed
  // the visit by itself.
  expect((await ledger()).entries).toMatchObject([{ check_out_ts: leftAt }]);
});

test.each([
  ['the native core', 'AttendanceCoreSyncTask', {}],
  ['a push message', 'ATTENDANCE_WAKE_BACKGROUND_TASK', { data: { type: 'attendance_wake' } }],
])(
  'a process that %s wakes on a slow network has sent what waited before the phone ends it',
  async (_, task, data) => {
    phone.network.disconnect();
    arrive();
    await phone.time.advance(5 * MINUTE);
    await phone.application.kill();
    // Renewing the session takes two seconds, so a task that did not wait for its sending would
    // answer too early.
    backend.controls.addFault({ target: '/auth/worker/session', fault: { do: 'delay', ms: 2000 } });
    phone.network.connect();

    await phone.application.wake(task, data);
    // The kill comes as soon as the task has answered. Whatever it had left running would be lost
    // and missing below.
    await phone.application.kill();
    expect(visitsOnServer()).toHaveLength(1);
    expect((await ledger()).outbox).toMatchObject([{ state: 'done' }]);
  },
  120_000,
);

/** No page of it can be read any more, and the next process begins a new one. Answers when the worker had come. */
async function tearLedger(): Promise<number> {
  // Read before the damage, as the value that the repaired ledger has to give back. The process is
  // killed next, so that none has the database open while its files are overwritten.
  const { activeSession } = (await phone.attendanceCore.projection())!;
  await phone.application.kill();
  for (const name of readdirSync(folder, { recursive: true }) as string[]) {
    // The write-ahead log is spoiled together with the database: SQLite could otherwise still read
    // recent pages from it.
    if (/offline_v2\.db(-wal)?$/.test(name))
      writeFileSync(join(folder, name), readFileSync(join(folder, name)).fill(0xa5));
  }
  return Number(activeSession!.checkInTs);
}

test.each([
  ['before he leaves', false],
  ['after he has left', true],
])(
  'a ledger that cannot be read at all costs nobody an arrival that was not sent: the network is back %s',
  async (_, leavesFirst) => {
    phone.network.disconnect();
    arrive();
    await phone.time.advance(5 * MINUTE);
    // Makes the case a hard one: the arrival has left the core's outbox and, without a network,
    // has not reached the server, so the ledger about to be torn held its one queued copy.
    await passUntil(isWrittenDown);
    const checkIn = await tearLedger();
    await phone.time.advance(HOUR);
    if (!leavesFirst) {
      phone.network.connect();
      await phone.time.advance(HOUR);
    }
    leave();
    await phone.time.advance(HOUR);
    phone.network.connect();
    await phone.time.advance(HOUR);
    await passUntil(isSent);
    // End and hours come from the core, but the check-in must be the one read before the ledger
    // was torn.
    expect(visitsOnServer()).toEqual([{ ...(await lastVisit()), checkIn }]);
  },
);

test.each([
  ['later', 2 * HOUR, false],
  ['meanwhile', 0, false],
  ['meanwhile, while he is still at work', 0, true],
])('nor does a clock that was ahead, and is set right %s, move such an arrival', async (_, wallError, isBackBefore) => {
  // The arrival is recorded with the clock two hours ahead. After the ledger is torn, a wallError
  // of 2 * HOUR leaves the clock wrong, and 0 sets it right while the arrival is still unsent.
  phone.time.setWallError(2 * HOUR);
  phone.network.disconnect();
  const arrivedAt = phone.time.now();
  arrive();
  await phone.time.advance(5 * MINUTE);
  await passUntil(isWrittenDown);
  await phone.time.advance(HOUR);
  await tearLedger();
  phone.time.setWallError(wallError);
  await phone.time.advance(HOUR);
  if (isBackBefore) {
    phone.network.connect();
    await phone.time.advance(HOUR);
  }
  const leftAt = phone.time.now();
  leave();
  await phone.time.advance(HOUR);
  phone.network.connect();
  await phone.time.advance(HOUR);
  await passUntil(isSent);
  const [visit, ...others] = visitsOnServer();
  const mistakes = [visit!.checkIn - arrivedAt, visit!.checkOut! - leftAt].map(Math.abs);
  // Compared as a pair, so that one failure shows both the accuracy and any surplus visits.
  expect([Math.max(...mistakes) < MINUTE / 2, others]).toEqual([true, []]);
});

test('nor is an arrival told twice that the server has', async () => {
  arrive();
  await phone.time.advance(5 * MINUTE);
  // Unlike in the tests before, the server already has the arrival when the ledger is torn.
  await passUntil(isSent);
  phone.network.disconnect();
  const checkIn = await tearLedger();
  await phone.time.advance(HOUR);
  leave();
  await phone.time.advance(HOUR);
  phone.network.connect();
  await phone.time.advance(2 * HOUR);
  expect(visitsOnServer()).toEqual([{ ...(await lastVisit()), checkIn }]);
  const receipts = backend.change((db) => db.all('attendanceReceipts'));
  // A visit listed once is not enough: a second arrival that the server had turned down would
  // leave a receipt with another status.
  expect(receipts.filter(({ status }) => status !== 'applied')).toEqual([]);
});

test('a woken process sends where the worker is with the only pass that it makes', async () => {
  phone.network.disconnect();
  arrive();
  await phone.time.advance(20 * MINUTE);
  await phone.application.kill();
  phone.network.connect();
  // The journal's last number serves as a mark: calls with a higher one were made by the woken
  // process.
  const numberBefore = backend.controls.readJournal().at(-1)!.number;

  await phone.application.wake('AttendanceCoreSyncTask', {});
  const calls = backend.controls.readJournal().filter(({ number }) => number > numberBefore);
  // One opened stream stands for one pass. The visit and the live position checked below must
  // therefore both have come with it.
  expect(calls.filter(({ name }) => name === 'locationArchive:openLocationArchiveStream')).toHaveLength(1);
  expect(visitsOnServer()).toHaveLength(1);
  expect(backend.controls.readEvidence({ workerId }).livePosition).not.toBeNull();
});

test('the proofs of two days without a network arrive once each, although every step of their upload is killed', async () => {
  const { controls } = backend;
  const inCore = () => phone.attendanceCore.waitingEvidence(workerId)!.proofs;
  // A wake fails when its process dies, which is what the faults below are for, so the failure is
  // swallowed here and the state is checked instead.
  const sync = () => phone.application.wake('AttendanceCoreSyncTask', {}).catch(() => undefined);
  const visit = async () => {
    arrive();
    await phone.time.advance(20 * MINUTE);
    leave();
    await phone.time.advance(10 * MINUTE);
  };
  phone.network.disconnect();
  await visit();
  // The night passes without the core, which would wake the application four times an hour.
  phone.attendanceCore.setInstalled(false);
  await phone.application.kill();
  // Goes straight to the next shift, so that the second visit falls on another day.
  await phone.time.advance(controls.nextShift({ workerId })! - phone.time.now());
  phone.attendanceCore.setInstalled(true);
  const ofFirstDay = inCore();
  await visit();
  const proofs = inCore();
  // Each day has to supply more than ten proofs of its own, or the kills would have little to
  // interrupt. With 25 after the first day and 52 after both, the smaller share is min(25, 27) =
  // 25.
  expect(Math.min(ofFirstDay, proofs - ofFirstDay)).toBeGreaterThan(10);

  const steps = [
    { matching: 'INTO location_activity_samples_v2', after: 5 },
    { matching: 'SET archive_stream_id' },
    { matching: 'INTO gps_archive_chunks_v1' },
    // Each process goes on where the one before died: these are the four moves of the first chunk.
    ...[0, 1, 2, 1].map((after) => ({ matching: 'UPDATE gps_archive_chunks_v1 SET state', after })),
  ];
  for (const step of steps) {
    await phone.application.kill();
    phone.storage.setFaults([{ store: 'databases', operation: 'write', effect: 'die', ...step }]);
    phone.network.connect();
    await sync();
    // The step stands on both sides so that a failure names it. A process that still runs would
    // mean that the fault was never reached.
    expect([step, phone.application.isRunning()]).toEqual([step, false]);
    // After each death something is still waiting in the ledger or in the core, so the next step
    // has work to be interrupted in.
    expect((await ledger()).points.length + inCore()).toBeGreaterThan(0);
  }
  phone.storage.setFaults([]);
  // One pass need not send everything, but five have to be enough; what is left after them shows
  // in the counts below.
  for (let pass = 0; pass < 5 && (await ledger()).points.length > 0; pass += 1) await sync();

  const times = controls.listArchivedPoints({ workerId }).map(({ recordedAt }) => recordedAt);
  // Three things at once: as many points as proofs means none lost, as many different times means
  // none doubled, and zero means that the core has handed all of them over.
  expect([times.length, new Set(times).size, inCore()]).toEqual([proofs, proofs, 0]);
  expect(new Set(controls.readEvidence({ workerId }).chunks.map(({ dayKey }) => dayKey)).size).toBe(2);
  expect(visitsOnServer()).toHaveLength(2);
});
