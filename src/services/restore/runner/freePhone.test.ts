/*
 * Interrupts one restore again and again on the same simulated phone and frees the phone each
 * time: for a colleague, for the worker at another company, and for the worker himself. Every part
 * starts from what the one before left in the ledger and the core, so their order matters. At the
 * end the same restore must still complete, with its single visit.
 */
import { phone } from '@simulator/testing/phone';
import { readRestoreCaptureHold } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { resolveAttendanceCore } from '@/services/attendanceCore/nativeModule';
import { ANDREI } from '@/services/offlineSync/testing';
import { attendanceRecoveryService } from '@/services/recovery';
import { signIn } from '@/services/recovery/testing';
import { attendanceRestoreService } from '../client';
import { openLiveLedger } from '../liveLedger';
import { withRestores } from '../testing';
import { attendanceRestoreForeground } from '.';
import { moveWorkerTo, newCompany } from './testing';

const world = withRestores();
const isForeground = () => true;

test('a colleague, and a worker who changes companies, free a phone from a restore, and it can still go on', async () => {
  await world.liveOnOldPhone([{ by: 'application', hoursAgo: 20, hours: 8.12 }]);
  const receipt = await world.approvedRestore();
  let isMoved = false;
  // When the stage becomes 'checking', isForeground starts to answer false, and the next check of
  // the run throws recovery_restore_paused. The run is cut off there with its holds still taken,
  // which is the state that each part needs.
  const lookAway = {
    isForeground: () => !isMoved,
    onProgress: ({ stage }: { stage: string }) => {
      isMoved = stage === 'checking';
    },
  };
  const runUntilMoved = async () => {
    // The run before left this true. An isForeground that is false from the start would stop the
    // new run before it gets to 'checking'.
    isMoved = false;
    const run = attendanceRestoreForeground.run(receipt, 'restore', lookAway);
    await expect(run).rejects.toThrow('recovery_restore_paused');
  };
  await runUntilMoved();

  await attendanceRecoveryService.clearForLogout();
  signIn(world.newSession(ANDREI));
  // For a hold of somebody else, inspect answers before it asks for an authority, so it must work
  // without a connection, and so must freePhone.
  phone.network.disconnect();
  const held = { draft: null, receipt: null, capturePaused: true };
  expect(await attendanceRestoreForeground.inspect()).toEqual({ ...held, heldFor: 'colleague' });
  await attendanceRestoreForeground.freePhone(isForeground);
  phone.network.connect();
  expect(await attendanceRestoreForeground.inspect()).toEqual({ ...held, capturePaused: false });

  await attendanceRecoveryService.clearForLogout();
  signIn(world.newSession());
  await runUntilMoved();
  // Read while the ledger still has it: freePhone ends the hold there, and the core is asked about
  // this same scope afterwards.
  const hold = (await readRestoreCaptureHold(await openLiveLedger()))!;

  const former = await moveWorkerTo(world, newCompany(world));
  expect(await attendanceRestoreForeground.inspect()).toEqual({ ...held, heldFor: 'other_company' });
  await attendanceRestoreForeground.freePhone(isForeground);
  expect(await attendanceRestoreForeground.inspect()).toEqual({ draft: null, receipt: null, capturePaused: false });
  expect(await attendanceCoreModule.getRecoveryRestoreHold(hold)).toMatchObject({ status: 'released' });
  expect((await attendanceRestoreService.list(null)).candidates).toEqual([]);

  await moveWorkerTo(world, former);
  const { receipt: moved } = await attendanceRestoreForeground.inspect();
  // His own he can leave as well, where it does not come to an end.
  await runUntilMoved();
  phone.network.disconnect();
  await attendanceRestoreForeground.freePhone(isForeground);
  expect(await attendanceRestoreForeground.isHeld()).toBe(false);
  phone.network.connect();
  const run = () => attendanceRestoreForeground.run(moved!, 'restore', { isForeground, onProgress: () => undefined });
  // Only the first acquire fails. The second run, with the same receipt, gets through and
  // completes.
  const acquire = jest.spyOn(resolveAttendanceCore()!, 'acquireRecoveryRestoreHold');
  acquire.mockRejectedValueOnce(new Error('core ended'));
  await expect(run()).rejects.toThrow('core ended');
  expect(await run()).toMatchObject({ stage: 'complete', receipt: { entries: 1 } });
}, 120_000);
