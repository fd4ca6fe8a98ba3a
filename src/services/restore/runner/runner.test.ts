/*
 * Runs the restore runner end to end against a simulated phone and backend, from an approved
 * request to its stop, its cancellation or its completion. One old phone is filled once before all
 * tests, and each test then asks for a restore of its own from that shared world. The tests drive
 * the foreground service directly and read back what a run left: the receipt, the draft, the
 * activation and the capture hold in the live ledger. Any limit or fault that a test sets has to
 * be lifted again, because the phone, the clock and the backend outlive a single run.
 */
import { phone } from '@simulator/testing/phone';
import { readRestoreCaptureHold } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { submitNativeAuthorityCheckIn, submitNativeAuthorityCheckOut } from '@/services/attendanceCore/authoritySubmit';
import { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { COMPANY, HOUR, ION, recordVisit, SITE } from '@/services/offlineSync/testing';
import type { RestoreReceipt } from '@/services/recovery/formats';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { attendanceRestoreService } from '../client';
import { openLiveLedger } from '../liveLedger';
import { RESTORE_ATTENDANCE_RESERVE } from '../staging/limits';
import { withRestores } from '../testing';
import { attendanceRestoreForeground, type RestoreForegroundStage, type RestoreMode } from '.';

const world = withRestores();
const isForeground = () => true;
/**
 * Null means that no hold stands in the live ledger, so the phone may record.
 */
const readHold = async () => readRestoreCaptureHold(await openLiveLedger());

/**
 * The caller's watch is spread last, so its isForeground replaces the default. The stages keep
 * every publication in order, repeats included.
 */
async function run(receipt: RestoreReceipt, mode: RestoreMode, watch: Partial<{ isForeground(): boolean }> = {}) {
  const stages: RestoreForegroundStage['stage'][] = [];
  const onProgress = ({ stage }: RestoreForegroundStage) => void stages.push(stage);
  const end = await attendanceRestoreForeground.run(receipt, mode, { isForeground, onProgress, ...watch });
  return { end, stages };
}

beforeAll(async () => {
  // The odd lengths are whole seconds but not round hours: 7.31 hours are 26,316 seconds, and
  // 8.12027777777778 hours are 29,233.
  await world.liveOnOldPhone([
    { by: 'application', hoursAgo: 30, hours: 7.31, next: 'send' },
    { by: 'application', hoursAgo: 20, hours: 8.12027777777778 },
  ]);
});
// Runs after a failed test too, so a limit that was set before a failed expectation does not
// starve the next test.
afterEach(() => phone.storage.setFreeBytes(null));

test('a worker who looks away stops the restore, and what he had prepared is still there', async () => {
  const receipt = await world.approvedRestore();
  // The first 30 questions are answered with true and the 31st with false. The counter goes on
  // below zero, so the answer stays false from then on.
  let looks = 30;
  const lookAway = { isForeground: () => looks-- > 0 };
  await expect(run(receipt, 'prepare', lookAway)).rejects.toThrow('recovery_restore_paused');

  // Not awaited on purpose: the second run and the cancellation below have to meet a run that is
  // still under way.
  const preparing = run(receipt, 'prepare');
  await expect(run(receipt, 'prepare')).rejects.toThrow('recovery_restore_foreground_busy');
  await expect(attendanceRestoreForeground.cancel(receipt, isForeground)).rejects.toThrow('foreground_busy');
  expect((await preparing).end.stage).toBe('ready');
  // Preparation was kept, so the first advance already offers the candidate and the run returns
  // before it publishes "preparing".
  expect((await run(receipt, 'prepare')).stages).toEqual(['ready']);
  // Prepare mode returns before the holds are acquired, so the phone can still record.
  expect(await readHold()).toBeNull();
});

test('a phone with attendance of its own keeps it: nothing is prepared, and the request can be cancelled', async () => {
  const receipt = await world.approvedRestore();
  const now = Date.now();
  expect(await attendanceRestoreForeground.isTaken()).toBe(false);
  // A visit of one second is enough. The runner asks for existing attendance before its first
  // advance, so no stage is reached.
  await recordVisit({ workerId: ION, checkIn: now - 1000, checkOut: now });
  expect(await attendanceRestoreForeground.isTaken()).toBe(true);
  await expect(run(receipt, 'prepare')).rejects.toThrow('recovery_restore_target_not_empty');
  expect((await attendanceRestoreForeground.inspect()).receipt).toEqual(receipt);
  const cancelled = await attendanceRestoreForeground.cancel(receipt, isForeground);
  expect([cancelled.status, await readHold()]).toEqual(['cancelled', null]);
});

test('attendance that only the native core knows stops the move, and still reaches the ledger', async () => {
  const receipt = await world.approvedRestore();
  const visit = { workerId: ION, companyId: COMPANY, projectId: SITE, sessionGeneration: 1, manualUserAction: true };
  const command = { ...visit, projectName: 'Titan', reasonCode: 'manual' };
  await submitNativeAuthorityCheckIn(command);
  // The local hold is acquired first and the core then refuses its own. The runner releases the
  // local one for this error alone, which is why no hold is left below.
  await expect(run(receipt, 'restore')).rejects.toThrow('restore_hold_local_data');
  expect(await readHold()).toBeNull();
  await submitNativeAuthorityCheckOut(command);
  // The two are the arrival and the departure. The departure could only be recorded because the
  // hold was given back.
  expect(await new OfflineSyncService().materializeAttendanceCoreOutboxToLocal()).toMatchObject({ pushed: 2 });
});

test('a clock that is an hour behind stops the restore before the move, which would then wait for an hour', async () => {
  const receipt = await world.approvedRestore();
  // Server time runs an hour ahead of the phone, so the lag is too large for the runner. It checks
  // the clock before it acquires a hold, hence capturePaused is false below.
  serverTimeOffsetService.setServerTime(Date.now() + HOUR);
  await expect(run(receipt, 'restore')).rejects.toThrow('recovery_restore_activation_clock');
  serverTimeOffsetService.reset();
  expect(await attendanceRestoreForeground.inspect()).toEqual({
    draft: expect.anything(),
    receipt,
    capturePaused: false,
  });
});

test('too little space and a changed pack stop the restore before the move', async () => {
  const receipt = await world.approvedRestore();
  phone.storage.setFreeBytes(1000);
  await expect(run(receipt, 'restore')).rejects.toThrow('recovery_restore_storage_reserve');
  phone.storage.setFreeBytes(null);

  // Rewrites the first match in the text of each stored pack, so the same helper can make the
  // change and take it back.
  const change = (from: string, to: string) =>
    world.backend().change((db) => {
      for (const { _id, text } of db.all('recoveryPacks')) {
        db.patch('recoveryPacks', _id, { text: text.replace(from, to) });
      }
    });
  // One space after the number leaves the JSON value as it was, yet the pack is refused: the exact
  // text counts, not only what it parses to.
  change('"version":1', '"version":1 ');
  await expect(run(receipt, 'restore')).rejects.toThrow('recovery_restore_pack_invalid');
  change('"version":1 ', '"version":1');
  expect((await attendanceRestoreForeground.inspect()).receipt).toEqual(receipt);
});

test('room that suffices for the checks but not for the ledger stops the restore before the move', async () => {
  const receipt = await world.approvedRestore();
  // Opening the staging file asks for the reserve plus 1,048,576 bytes. This leaves 2,451,424
  // bytes more than that, so the refusal has to come from a later and larger demand.
  phone.storage.setFreeBytes(RESTORE_ATTENDANCE_RESERVE + 3_500_000);
  await expect(run(receipt, 'restore')).rejects.toThrow('recovery_restore_storage_reserve');
  expect(await attendanceRestoreForeground.inspect()).toMatchObject({ receipt, capturePaused: false });
});

test('a move that the office stopped in the last moment gives the phone back, and another copy can be asked for', async () => {
  const receipt = await world.approvedRestore();
  const { restoreId } = receipt;
  // "transferring" is published when both holds stand and before the server is asked, so the
  // rejection falls exactly between the two.
  const onProgress = ({ stage }: RestoreForegroundStage) => {
    if (stage === 'transferring') world.backend().controls.decideRestore({ restoreId, outcome: 'rejected' });
  };
  // Calls the service itself, because the helper above takes no onProgress of the caller.
  const stopped = attendanceRestoreForeground.run(receipt, 'restore', { isForeground, onProgress });
  await expect(stopped).rejects.toThrow('recovery_restore_revision');
  // The intent to transfer is already in the draft and the holds remain, as they do after any
  // failure from which a later run could carry on.
  expect(await attendanceRestoreForeground.inspect()).toMatchObject({ draft: { transfer: {} }, capturePaused: true });
  // Cancelling answers with the status that the server has settled on, here the office's
  // rejection, and still ends the hold.
  expect((await attendanceRestoreForeground.cancel(receipt, isForeground)).status).toBe('rejected');
  expect(await readHold()).toBeNull();
  const [newest] = (await attendanceRestoreService.list(null)).candidates;
  expect((await attendanceRestoreService.request(newest!)).status).toBe('requested');
});

test('a request that was cancelled while attendance was held gives it back, and another copy can be restored', async () => {
  const receipt = await world.approvedRestore();
  // Every transfer fails until the mock is restored, and by then both holds have been acquired.
  // Without mockRestore the second restore below would fail as well.
  const transfer = jest.spyOn(attendanceRestoreService, 'transfer').mockRejectedValue(new Error('offline'));
  await expect(run(receipt, 'restore')).rejects.toThrow('offline');
  transfer.mockRestore();
  expect((await attendanceRestoreForeground.inspect()).capturePaused).toBe(true);
  await attendanceRestoreForeground.cancel(receipt, isForeground);
  expect((await attendanceRestoreForeground.inspect()).capturePaused).toBe(false);

  const [newest] = (await attendanceRestoreService.list(null)).candidates;
  const { restoreId } = await attendanceRestoreService.request(newest!);
  world.backend().controls.decideRestore({ restoreId, outcome: 'approved' });
  // Read again after the decision, since a run demands a receipt whose status is "approved" and
  // the request was answered before that.
  const another = (await attendanceRestoreForeground.inspect()).receipt!;
  const { end, stages } = await run(another, 'restore');
  // Sets, because "preparing" and "checking" are published once per round and their number depends
  // on the amount of work. The order of the stages is therefore not checked here.
  expect([end.stage, new Set(stages)]).toEqual([
    'complete',
    new Set(['preparing', 'transferring', 'checking', 'activating', 'complete']),
  ]);
  const later = await attendanceRestoreForeground.inspect();
  expect({ stage: 'complete', receipt: later.activation }).toEqual(end);
  // A second run finds the recorded activation, confirms the same transfer and completes with the
  // same receipt, without filling the ledger again.
  expect((await run(later.receipt!, 'restore')).end).toEqual(end);
  // Even the receipt from before the move cannot cancel it any more.
  await expect(attendanceRestoreForeground.cancel(another, isForeground)).rejects.toThrow('transfer_pending');
});
