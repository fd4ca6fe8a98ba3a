/*
 * Checks what the phone reports as still waiting for a worker, drawn from the offline ledger and
 * from a mocked list of rows held by the native core. Helpers write visits a number of hours
 * before one fixed moment, mark the ledger's outbox as sent, or build a row of the core. Each test
 * begins with an empty ledger and a core that holds nothing, and adds only what differs.
 */
import { type CheckInCommand, KIOSK_MARKS, offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { checkIn, checkOut, HOUR } from '@/database/offlineV2/store/testing';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { CAPTURE_OFFSET_PAYLOAD_KEY } from '@/utils/time/captureSkew';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { readWaitingAttendance } from './waitingAttendance';

const now = phoneTime.now();
const core = jest.spyOn(attendanceCoreModule, 'listUnresolvedAttendanceOutbox');

beforeEach(async () => {
  core.mockResolvedValue([]);
  await offlineV2Store.clearAllData();
});
afterAll(() => offlineV2SqliteClient.destroy());

function arrive(workerId: string, hoursAgo: number, changes: Partial<CheckInCommand> = {}) {
  const checkInTs = now - hoursAgo * HOUR;
  const dateKey = toRomaniaDateKey(checkInTs);
  return offlineV2Store.commitCheckIn(checkIn(workerId, { workerId, checkInTs, dateKey, ...changes }));
}

async function arriveAndLeave(workerId: string, hoursAgo: number) {
  const visit = await arrive(workerId, hoursAgo);
  await offlineV2Store.commitCheckOut(checkOut(visit, `${workerId}-end`, { workerId, checkOutTs: now - 60_000 }));
}

async function sendAll() {
  const database = await offlineV2SqliteClient.getDb();
  // Covers the rows of all workers, so whatever is unsent afterwards was committed after this
  // call.
  await database.run(`UPDATE outbox_v2 SET state = 'done'`);
}

/**
 * The default reason is no kiosk mark, so such a row passes the kiosk filter unless a test gives
 * another.
 */
const toldByCore = (workerId: string, action: string, hoursAgo: number, reasonCode = 'site_exit') =>
  ({
    payload: {
      companyId: 'company',
      workerId,
      action,
      reasonCode,
      checkInTs: now - hoursAgo * HOUR,
      projectName: 'Nord',
    },
  }) as never;

async function waitingFor(workerId: string) {
  const { visit, isUnsent } = await readWaitingAttendance({ companyId: 'company', workerId });
  // The second value is true for unsent, false for nothing unsent, and null when the core gave no
  // answer and the ledger shows nothing unsent.
  return [visit && `${visit.projectName}, ${(now - visit.since) / HOUR} h`, isUnsent];
}

test('an open visit waits though its arrival was sent and a colleague has a newer one, and a forgotten one does not', async () => {
  await arrive('ion', 3);
  await arrive('forgetful', 40);
  await sendAll();
  await arriveAndLeave('mihai', 2);
  // This newer, unsent arrival belongs to a colleague and must not show in the first worker's
  // answer.
  await arrive('ana', 1);
  expect(await waitingFor('ion')).toEqual(['Site, 3 h', false]);
  expect(await waitingFor('forgetful')).toEqual([null, false]);
  expect(await waitingFor('mihai')).toEqual([null, true]);
  await sendAll();
  expect(await waitingFor('mihai')).toEqual([null, false]);
});

// The newest row of the core overrides the ledger: a departure 3 hours ago followed by an arrival
// 1 hour ago gives the visit of 1 hour. The kiosk row is filtered out, so the ledger's visit
// stands with nothing unsent.
test.each([
  ['its departure', [toldByCore('ion', 'checkout', 3)], [null, true]],
  ['another arrival since', [toldByCore('ion', 'checkout', 3), toldByCore('ion', 'checkin', 1)], ['Nord, 1 h', true]],
  ['his arrival at the kiosk', [toldByCore('ion', 'checkin', 1, KIOSK_MARKS.checkIn)], ['Site, 3 h', false]],
])('the core may still hold %s', async (_what, rows, waiting) => {
  await arrive('ion', 3);
  await sendAll();
  core.mockResolvedValue(rows);
  expect(await waitingFor('ion')).toEqual(waiting);
});

test('a core that is silent hides nothing that the ledger holds, and what a kiosk took down is its own', async () => {
  core.mockRejectedValue(new Error('attendance_core_silent'));
  await arrive('ana', 1, { payload: { source: KIOSK_MARKS.source } });
  expect(await waitingFor('ana')).toEqual([null, null]);
  await arrive('ion', 3);
  // The ledger's own unsent arrival is enough for true, although the core said nothing.
  expect(await waitingFor('ion')).toEqual(['Site, 3 h', true]);
});

test('a visit that began before the clock was set right is no forgotten one, and tells its own time', async () => {
  serverTimeOffsetService.setServerTime(now);
  // The phone's clock put the arrival 17 hours back, but it ran 10 hours off, so the visit is
  // really 7 hours old.
  await arrive('ion', 17, { payload: { source: 'mobile', [CAPTURE_OFFSET_PAYLOAD_KEY]: 10 * HOUR } });
  const { visit } = await readWaitingAttendance({ companyId: 'company', workerId: 'ion' });
  expect((now - visit!.since) / HOUR).toBeCloseTo(7, 2);
  serverTimeOffsetService.reset();
});

test('a departure that the core hands over to the ledger just then has not reached the office', async () => {
  // The visit enters the ledger while the core is being asked, and the core then returns nothing.
  // Reading the ledger first would find it in neither place.
  core.mockImplementation(async () => {
    await arriveAndLeave('ion', 2);
    return [];
  });
  expect(await waitingFor('ion')).toEqual([null, true]);
});
