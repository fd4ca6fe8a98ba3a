/*
 * Stops a restore in the middle, moves its worker to a new company and later back to the former
 * one, and lets the restore complete there. The receipt is read afresh after the return, and the
 * core fails once more before the end.
 */
import { readRestoreCaptureHold } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { resolveAttendanceCore } from '@/services/attendanceCore/nativeModule';
import { attendanceRestoreService } from '../client';
import { openLiveLedger } from '../liveLedger';
import { withRestores } from '../testing';
import { attendanceRestoreForeground } from '.';
import { moveWorkerTo, newCompany } from './testing';

const world = withRestores();
const isForeground = () => true;

test('a worker who changes companies in the middle of a restore can record again, and the restore can still go on', async () => {
  await world.liveOnOldPhone([{ by: 'application', hoursAgo: 20, hours: 8.12 }]);
  const receipt = await world.approvedRestore();
  let isMoved = false;
  // The stage 'checking' makes isForeground false, so the run ends as paused at its next check and
  // leaves its hold behind.
  const lookAway = {
    isForeground: () => !isMoved,
    onProgress: ({ stage }: { stage: string }) => {
      isMoved = stage === 'checking';
    },
  };
  await expect(attendanceRestoreForeground.run(receipt, 'restore', lookAway)).rejects.toThrow(
    'recovery_restore_paused',
  );
  // Kept from before the move, because the core is asked by this scope later, when the ledger no
  // longer has it.
  const hold = (await readRestoreCaptureHold(await openLiveLedger()))!;

  await expect(attendanceRestoreForeground.leaveOtherCompany(isForeground)).rejects.toThrow('hold_scope_changed');
  const former = await moveWorkerTo(world, newCompany(world));
  const held = { draft: null, receipt: null, capturePaused: true, isOfOtherCompany: true };
  expect(await attendanceRestoreForeground.inspect()).toEqual(held);
  await attendanceRestoreForeground.leaveOtherCompany(isForeground);
  expect(await attendanceRestoreForeground.inspect()).toEqual({ draft: null, receipt: null, capturePaused: false });
  expect(await attendanceCoreModule.getRecoveryRestoreHold(hold)).toMatchObject({ status: 'released' });
  // The copy was made at the former company, and the new one must not offer it.
  expect((await attendanceRestoreService.list(null)).candidates).toEqual([]);

  await moveWorkerTo(world, former);
  // Back at the former company the saved request is found again, and its receipt serves both runs
  // below.
  const { receipt: moved } = await attendanceRestoreForeground.inspect();
  const run = () => attendanceRestoreForeground.run(moved!, 'restore', { isForeground, onProgress: () => undefined });
  const acquire = jest.spyOn(resolveAttendanceCore()!, 'acquireRecoveryRestoreHold');
  // Fails a single time: the first run ends with this error, and the second completes with the one
  // visit.
  acquire.mockRejectedValueOnce(new Error('core ended'));
  await expect(run()).rejects.toThrow('core ended');
  expect(await run()).toMatchObject({ stage: 'complete', receipt: { entries: 1 } });
}, 120_000);
