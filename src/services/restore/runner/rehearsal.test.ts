/*
 * Gives the old phone an application visit that was never closed and a later one of the core, and
 * expects the run to end in review.
 */
import { withRestores } from '../testing';
import { attendanceRestoreForeground } from '.';

const world = withRestores();

test('a visit of the core that cannot follow on an open one stops the restore before the move, not after it', async () => {
  await world.liveOnOldPhone([
    { by: 'application', hoursAgo: 30 },
    { by: 'core', hoursAgo: 20, hours: 5 },
  ]);
  const receipt = await world.approvedRestore();
  const options = { isForeground: () => true, onProgress: () => undefined };
  const end = await attendanceRestoreForeground.run(receipt, 'restore', options);
  expect(end).toMatchObject({ stage: 'review', progress: { nativeMaterialization: { review: 2 } } });
  const { draft, capturePaused } = await attendanceRestoreForeground.inspect();
  // Without a transfer in the draft no move was written down, and the worker can go on recording.
  expect([draft?.transfer, capturePaused]).toEqual([undefined, false]);
});
