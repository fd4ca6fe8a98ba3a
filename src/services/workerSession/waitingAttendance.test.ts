import { type CheckInCommand, KIOSK_MARKS, offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { checkIn, checkOut, HOUR } from '@/database/offlineV2/store/testing';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { CAPTURE_OFFSET_PAYLOAD_KEY } from '@/utils/time/captureSkew';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { listWaitingAttendance } from './waitingAttendance';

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
  await database.run(`UPDATE outbox_v2 SET state = 'done'`);
}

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

async function found() {
  return (await listWaitingAttendance()).map(({ workerId, visit, isUnsent }) => [
    workerId,
    visit && `${visit.projectName}, ${(now - visit.since) / HOUR} h`,
    isUnsent,
  ]);
}

test('an open visit waits though its arrival was sent, and comes before what is only unsent', async () => {
  await arrive('ion', 3);
  await arrive('forgetful', 40);
  await sendAll();
  await arriveAndLeave('mihai', 2);
  expect(await found()).toEqual([
    ['ion', 'Site, 3 h', false],
    ['mihai', null, true],
  ]);
  await sendAll();
  expect(await found()).toEqual([['ion', 'Site, 3 h', false]]);
});

test.each([
  ['its departure', [toldByCore('ion', 'checkout', 3)], [['ion', null, true]]],
  [
    'another arrival since',
    [toldByCore('ion', 'checkout', 3), toldByCore('ion', 'checkin', 1)],
    [['ion', 'Nord, 1 h', true]],
  ],
  [
    "a colleague's arrival at the kiosk",
    [toldByCore('ana', 'checkin', 1, KIOSK_MARKS.checkIn)],
    [['ion', 'Site, 3 h', false]],
  ],
])('the core may still hold %s', async (_what, rows, waiting) => {
  await arrive('ion', 3);
  await sendAll();
  core.mockResolvedValue(rows);
  expect(await found()).toEqual(waiting);
});

test('a core that is silent hides nothing that the ledger holds, and what a kiosk took down is its own', async () => {
  core.mockRejectedValue(new Error('attendance_core_silent'));
  await arrive('ana', 1, { payload: { source: KIOSK_MARKS.source } });
  expect(await found()).toEqual([]);
  await arrive('ion', 3);
  expect(await found()).toEqual([['ion', 'Site, 3 h', true]]);
});

test('a visit that began before the clock was set right is no forgotten one, and tells its own time', async () => {
  serverTimeOffsetService.setServerTime(now);
  await arrive('ion', 17, { payload: { source: 'mobile', [CAPTURE_OFFSET_PAYLOAD_KEY]: 10 * HOUR } });
  const [waiting] = await listWaitingAttendance();
  expect((now - waiting!.visit!.since) / HOUR).toBeCloseTo(7, 2);
  serverTimeOffsetService.reset();
});
