/*
 * Lets a restore fail while its two holds are being released, the one of the core and the one of
 * the ledger, and then frees the phone. In the first test the hours have already arrived, so the
 * end must be reported as an activation. In the second each release fails in turn, and a worker of
 * another company has to end what is left.
 */
import { phone } from '@simulator/testing/phone';
import { submitNativeAuthorityCheckIn } from '@/services/attendanceCore/authoritySubmit';
import { resolveAttendanceCore } from '@/services/attendanceCore/nativeModule';
import { ION, SITE } from '@/services/offlineSync/testing';
import type { RestoreReceipt } from '@/services/recovery/formats';
import { withRestores } from '../testing';
import { attendanceRestoreForeground } from '.';
import { moveWorkerTo, newCompany } from './testing';

const world = withRestores();
const isForeground = () => true;
const core = resolveAttendanceCore()!;
const run = (receipt: RestoreReceipt) =>
  attendanceRestoreForeground.run(receipt, 'restore', { isForeground, onProgress: () => undefined });

test('the core is not told that a restore was cancelled whose hours are on the phone', async () => {
  await world.liveOnOldPhone([{ by: 'application', hoursAgo: 20, hours: 8.12 }]);
  const release = jest.spyOn(core, 'releaseRecoveryRestoreHold').mockRejectedValueOnce(new Error('core ended'));
  await expect(run(await world.approvedRestore())).rejects.toThrow('core ended');
  await attendanceRestoreForeground.freePhone(isForeground);
  // These are the arguments of the newest call, so an end that freePhone reported as anything but
  // 'activated' would show here.
  expect(release.mock.lastCall).toEqual([expect.anything(), 'activated']);
  expect((await attendanceRestoreForeground.inspect()).activation).toMatchObject({ entries: 1 });
}, 120_000);

test('a restore that ends between its two holds can be left by a worker who has changed companies', async () => {
  await world.liveOnOldPhone([{ by: 'application', hoursAgo: 20, hours: 8.12 }]);
  const receipt = await world.approvedRestore();
  const isPaused = async () => (await attendanceRestoreForeground.inspect()).capturePaused;

  const release = jest.spyOn(core, 'releaseRecoveryRestoreHold');
  release.mockRejectedValueOnce(new Error('core ended'));
  await expect(run(receipt)).rejects.toThrow('core ended');
  expect(await isPaused()).toBe(true);
  // The core failed just once, so the second run gets past it and fails at the ledger instead. The
  // phone then stays paused by the ledger's hold alone.
  phone.storage.setFaults([
    { store: 'databases', operation: 'write', matching: 'DELETE FROM schema_meta WHERE key = ?', effect: 'fail' },
  ]);
  await expect(run(receipt)).rejects.toThrow('restore_capture_release');
  // With the fault still set, freePhone would fail at the same deletion.
  phone.storage.setFaults([]);
  expect(await isPaused()).toBe(true);

  const companyId = newCompany(world);
  await moveWorkerTo(world, companyId);
  await attendanceRestoreForeground.freePhone(isForeground);
  expect(await isPaused()).toBe(false);
  // An accepted check-in at the new company shows more than isPaused, which looks at the ledger:
  // the core records again as well.
  const visit = { workerId: ION, companyId, projectId: SITE, sessionGeneration: 1, manualUserAction: true };
  const answer = await submitNativeAuthorityCheckIn({ ...visit, projectName: 'Titan', reasonCode: 'manual' });
  expect(answer).toMatchObject({ accepted: true });
}, 120_000);
