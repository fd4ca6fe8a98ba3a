import { join } from 'node:path';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { buildPontajConfigFromServerPayload } from '@/services/attendanceMode/pontajConfigBuilder';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { FAR_AWAY, HOUR, MINUTE, MORNING, PhoneWithCore, workerConfiguration } from '../../testing/attendanceCore';
import { DEMONSTRATION, seedDemonstration } from '../demonstration';
import { createStorage } from '../storage';
import { Objects } from '../storage/objects';
import { Store } from '../store';
import { mobileConfigFor } from './mobileConfig';
import { shiftsOfDay } from './schedule';

const { company: companyId, workers } = DEMONSTRATION;
const folder = join(newTemporaryPhoneFolder(), 'backend');
const store = new Store(folder, () => MORNING);
store.transact((db) => {
  const noAddress = () => '';
  seedDemonstration(
    db,
    MORNING,
    createStorage(new Objects(join(folder, 'objects')), () => MORNING, noAddress),
  );
});
afterAll(() => store.close());

test.each([0, 10])('the core sees whoever leaves %i minutes after his shift has ended', async (minutesLater) => {
  const { answer, shift } = store.read((db) => ({
    answer: mobileConfigFor(db, db.get('workers', workers.ion)!, MORNING),
    shift: shiftsOfDay(db, workers.ion, toRomaniaDateKey(MORNING))[0]!,
  })).value;
  const { siteSnapshot, ...config } = buildPontajConfigFromServerPayload(answer as never).config;
  const phone = new PhoneWithCore();
  phone.learnServerTime();
  const owner = { companyId, workerId: workers.ion };
  await phone.module.configure({ ...workerConfiguration([]), ...config, ...owner } as never, siteSnapshot);
  await phone.module.enableAuto();

  phone.passUntil(shift.startsAt);
  phone.place = siteSnapshot[0]!;
  const leftAt = shift.endsAt + minutesLater * MINUTE;
  phone.passUntil(leftAt);
  phone.place = FAR_AWAY;
  phone.pass(16 * HOUR);
  const rows = await phone.module.listUnresolvedAttendanceOutbox(100, null);
  expect(rows.map(({ payload }) => payload.action)).toEqual(['checkin', 'checkout']);
  expect(Number(rows[1]!.payload.checkOutTs) - leftAt).toBeLessThanOrEqual(MINUTE);
});

test('a shift that lasts a whole day does not void all hours', () => {
  const { privacyPolicy } = store.transact((db) => {
    const shift = db.first('assignments', ({ workerId }) => workerId === workers.andrei)!;
    db.patch('assignments', shift._id, { weekdays: [0, 1, 2, 3, 4, 5, 6], startTime: '20:00', endTime: '20:00' });
    const answer = mobileConfigFor(db, db.get('workers', workers.andrei)!, MORNING);
    return buildPontajConfigFromServerPayload(answer as never).config;
  });
  expect(privacyPolicy?.intervals).toHaveLength(9);
});
