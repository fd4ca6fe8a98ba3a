import '../testing/phoneEngine';
import { phone } from '@simulator/testing/phone';
import { readRestoreCaptureHold } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { submitNativeAuthorityCheckIn } from '@/services/attendanceCore/authoritySubmit';
import { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { COMPANY, SITE } from '@/services/offlineSync/testing/visits';
import { exportedRows, type Session, signIn } from '@/services/recovery/testing/onPhone';
import { attendanceRestoreService } from '../client';
import { openLiveLedger } from '../liveLedger';
import { attendanceRestoreForeground } from '.';

export async function request(session: Session): Promise<string> {
  signIn(session);
  const { candidates } = await attendanceRestoreService.list(null);
  return (await attendanceRestoreService.request(candidates[0]!)).restoreId;
}

/** What the worker does each time he opens the application: he lets the restore go on. */
export async function restore(session: Session, faults: StorageFault[] = []) {
  signIn(session);
  phone.storage.setFaults(faults);
  const { receipt } = await attendanceRestoreForeground.inspect();
  const end = await attendanceRestoreForeground.run(receipt!, 'restore', {
    isForeground: () => true,
    onProgress: () => undefined,
  });
  const { capturePaused } = await attendanceRestoreForeground.inspect();
  return { end, capturePaused, rows: await exportedRows(session.workerId) };
}

/** A colleague opens the application on a site without a connection. Answers whether a restore held it, and still does. */
export async function openByColleague(session: Session): Promise<boolean[]> {
  signIn(session);
  phone.network.disconnect();
  const isHeld = async () => (await readRestoreCaptureHold(await openLiveLedger())) !== null;
  const before = await isHeld();
  await attendanceRestoreForeground.releaseActivated();
  phone.network.connect();
  return [before, await isHeld()];
}

/** Sends what waits on the phone, then begins a visit. */
export async function goOnWorking(session: Session) {
  signIn(session);
  const engine = new OfflineSyncService();
  for (let sent = 1; sent > 0; ) {
    await engine.materializeAttendanceCoreOutboxToLocal();
    const { pushed, errors } = await engine.pushOfflineV2Outbox({ forceReplay: true });
    if (errors.length > 0) throw new Error(`The new phone could not send: ${errors.join(', ')}`);
    sent = pushed;
  }
  const { accepted } = await submitNativeAuthorityCheckIn({
    workerId: session.workerId,
    companyId: COMPANY,
    projectId: SITE,
    projectName: 'Titan',
    sessionGeneration: 1,
    reasonCode: 'manual',
    manualUserAction: true,
  });
  return accepted;
}
