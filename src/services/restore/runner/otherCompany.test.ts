import { readRestoreCaptureHold } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { ION } from '@/services/offlineSync/testing';
import { attendanceRecoveryService } from '@/services/recovery';
import { signIn } from '@/services/recovery/testing';
import { useAuthStore } from '@/store/authStore';
import { attendanceRestoreService } from '../client';
import { openLiveLedger } from '../liveLedger';
import { withRestores } from '../testing';
import { attendanceRestoreForeground } from '.';

const world = withRestores();
const isForeground = () => true;

/** Answers the company before. */
async function moveWorkerTo(companyId: string): Promise<string> {
  const before = world.backend().change((db) => {
    const { companyId: former } = db.get('workers', ION)!;
    db.patch('workers', ION, { companyId });
    return former;
  });
  await attendanceRecoveryService.clearForLogout();
  signIn(world.newSession());
  useAuthStore.setState({ user: { id: ION, workerId: ION, companyId } as never });
  return before;
}

test('a worker who changes companies in the middle of a restore can record again, and the restore can still go on', async () => {
  await world.liveOnOldPhone([{ by: 'application', hoursAgo: 20, hours: 8.12 }]);
  const receipt = await world.approvedRestore();
  let isMoved = false;
  const lookAway = {
    isForeground: () => !isMoved,
    onProgress: ({ stage }: { stage: string }) => {
      isMoved = stage === 'checking';
    },
  };
  await expect(attendanceRestoreForeground.run(receipt, 'restore', lookAway)).rejects.toThrow(
    'recovery_restore_paused',
  );
  const hold = (await readRestoreCaptureHold(await openLiveLedger()))!;

  await expect(attendanceRestoreForeground.leaveOtherCompany(isForeground)).rejects.toThrow('hold_scope_changed');
  const other = { name: 'Alta SRL', usesWorkerNotice: true, versionGate: null };
  const former = await moveWorkerTo(world.backend().change((db) => db.insert('companies', other)._id));
  const held = { draft: null, receipt: null, capturePaused: true, isOfOtherCompany: true };
  expect(await attendanceRestoreForeground.inspect()).toEqual(held);
  await attendanceRestoreForeground.leaveOtherCompany(isForeground);
  expect(await attendanceRestoreForeground.inspect()).toEqual({ draft: null, receipt: null, capturePaused: false });
  expect(await attendanceCoreModule.getRecoveryRestoreHold(hold)).toMatchObject({ status: 'released' });
  expect((await attendanceRestoreService.list(null)).candidates).toEqual([]);

  await moveWorkerTo(former);
  const { receipt: moved } = await attendanceRestoreForeground.inspect();
  const end = await attendanceRestoreForeground.run(moved!, 'restore', { isForeground, onProgress: () => undefined });
  expect(end).toMatchObject({ stage: 'complete', receipt: { entries: 1 } });
}, 120_000);
