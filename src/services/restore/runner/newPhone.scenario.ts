import '../testing/phoneEngine';
import { readFileSync, writeFileSync } from 'node:fs';
import { phone } from '@simulator/testing/phone';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { readRestoreCaptureHold } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { findRow } from '@/database/sql';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { submitNativeAuthorityCheckIn } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { COMPANY, SITE } from '@/services/offlineSync/testing/visits';
import { exportedRows, type Session, signIn } from '@/services/recovery/testing/onPhone';
import { attendanceRestoreService } from '../client';
import { openLiveLedger } from '../liveLedger';
import { attendanceRestoreForeground } from '.';

/** The oldest copy: this phone may have made others, under a key that it has lost. */
export async function request(session: Session): Promise<string> {
  signIn(session);
  const { candidates } = await attendanceRestoreService.list(null);
  return (await attendanceRestoreService.request(candidates.at(-1)!)).restoreId;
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

/** The application is opened on a site without a connection. Answers whether a restore held the phone, and still does. */
export async function openOffline(session: Session): Promise<boolean[]> {
  signIn(session);
  phone.network.disconnect();
  const isHeld = async () => {
    const { blockingReasonCode } = await attendanceCoreModule.getUiProjection();
    return blockingReasonCode === 'restore_hold' || (await readRestoreCaptureHold(await openLiveLedger())) !== null;
  };
  const before = await isHeld();
  await attendanceRestoreForeground.releaseEnded();
  phone.network.connect();
  return [before, await isHeld()];
}

/** The next start finds a page that cannot be read, and begins another ledger. */
export async function damageLedger(): Promise<void> {
  const ledger = await openLiveLedger();
  const table = { type: 'table', name: 'policy_violations_v2' };
  const { rootpage } = (await findRow<{ rootpage: number }>(ledger, 'sqlite_master', table))!;
  const path = ledger.databasePath;
  await offlineV2SqliteClient.destroy();
  writeFileSync(path, readFileSync(path).fill(7, (rootpage - 1) * 4096, rootpage * 4096));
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
