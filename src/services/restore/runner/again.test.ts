import { offlineV2Store } from '@/database/offlineV2';
import { ANDREI, ION } from '@/services/offlineSync/testing';
import { withRestores } from '../testing';
import { attendanceRestoreForeground } from '.';

const world = withRestores();
const options = { isForeground: () => true, onProgress: () => undefined };

test('a phone that has taken over the hours of one worker can take over those of the next', async () => {
  for (const workerId of [ION, ANDREI]) {
    await world.liveOnOldPhone([{ by: 'application', hoursAgo: 20, hours: 8.12, next: 'send' }], { workerId });
    const receipt = await world.approvedRestore(workerId);
    const end = await attendanceRestoreForeground.run(receipt, 'restore', options);
    expect([workerId, end]).toEqual([workerId, expect.objectContaining({ stage: 'complete' })]);
    // As a sign-out does once everything is sent.
    await offlineV2Store.clearAllData();
  }
}, 120_000);
