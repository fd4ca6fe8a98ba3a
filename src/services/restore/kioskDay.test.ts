import { HOUR, ION, SITE } from '@/services/offlineSync/testing';
import { exportedRows } from '@/services/recovery/testing';
import { attendanceRestoreForeground } from './runner';
import { withRestores } from './testing';

const world = withRestores();

test.each([{ hours: 5 }, {}])(
  'a visit that began at the kiosk is restored once, though the core noticed the worker, too: %j',
  async (end) => {
    const hoursAgo = 30;
    const checkIn = Date.now() - (hoursAgo + 1) * HOUR;
    const { _id: kioskEntryId } = world.backend().controls.openEntry({ workerId: ION, projectId: SITE, checkIn });
    await world.liveOnOldPhone([{ by: 'core', hoursAgo, ...end, kioskEntryId, next: 'send' }]);
    const receipt = await world.approvedRestore();
    const options = { isForeground: () => true, onProgress: () => undefined };
    expect(await attendanceRestoreForeground.run(receipt, 'restore', options)).toMatchObject({ stage: 'complete' });
    const visits = Object.values(await exportedRows()).filter((row) => 'hours_worked' in row);
    expect(visits).toMatchObject([{ server_entry_id: kioskEntryId }]);
  },
);
