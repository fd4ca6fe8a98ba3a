/*
 * Repeats old phone, approval, restore and clearing on one phone, to show that nothing of one
 * round hinders the next.
 */
import { offlineV2Store } from '@/database/offlineV2';
import { ANDREI, ION } from '@/services/offlineSync/testing';
import { withRestores } from '../testing';
import { attendanceRestoreForeground } from '.';

const world = withRestores();
const options = { isForeground: () => true, onProgress: () => undefined };

test('a phone that has taken over hours can take over those of the next worker, and of one who comes back', async () => {
  // ION comes twice, with ANDREI in between and a later visit the second time.
  for (const [workerId, hoursAgo] of [
    [ION, 30],
    [ANDREI, 30],
    [ION, 10],
  ] as const) {
    await world.liveOnOldPhone([{ by: 'application', hoursAgo, hours: 8.12, next: 'send' }], { workerId });
    const receipt = await world.approvedRestore(workerId);
    const end = await attendanceRestoreForeground.run(receipt, 'restore', options);
    // The worker stands in the comparison so that a failure tells whose round it was.
    expect([workerId, end]).toEqual([workerId, expect.objectContaining({ stage: 'complete' })]);
    // As a sign-out does once everything is sent.
    await offlineV2Store.clearAllData();
    // Each round must leave no request and no pause behind.
    expect(await attendanceRestoreForeground.inspect()).toEqual({ draft: null, receipt: null, capturePaused: false });
  }
}, 120_000);
