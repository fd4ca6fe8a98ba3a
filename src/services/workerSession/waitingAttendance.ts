import { openOfflineV2Database } from '@/database/findLedger';
import { KIOSK_MARKS } from '@/database/offlineV2/store/kioskRows';
import { readWaitingAttendance as readLedger } from '@/database/offlineV2/store/waitingAttendance';
import { cameAtOf } from '@/services/attendanceCore/activeSessionPointer';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { normalizeNativeAttendancePayload } from '@/services/attendanceCore/payloads';
import { isForgotten } from '@/services/sessionAuthority/forgottenVisit';
import type { CompleteSessionOwner, WaitingAttendance } from '@/store/authStore';

const MAX_NATIVE_ROWS = 100;
const KIOSK_REASONS: unknown[] = [KIOSK_MARKS.checkIn, KIOSK_MARKS.checkOut];

/** What of a worker's attendance waits on this phone for him, signed in or not. */
export async function readWaitingAttendance(owner: CompleteSessionOwner): Promise<WaitingAttendance> {
  // Before the ledger: a row on its way from one to the other is in neither otherwise.
  const rows = await attendanceCoreModule
    .listUnresolvedAttendanceOutbox(MAX_NATIVE_ROWS, owner.workerId)
    .catch(() => null);
  const database = await openOfflineV2Database();
  const ledger = database && (await readLedger(database, owner));
  let visit: WaitingAttendance['visit'] = null;
  if (ledger?.open) {
    const { projectName, checkInTime, clockOffsetMs } = ledger.open;
    const arrival = { checkInTime, clockOffsetMs: clockOffsetMs ?? undefined };
    if (!(await isForgotten(arrival))) visit = { projectName, since: cameAtOf(arrival) };
  }

  const told = (rows ?? [])
    .map(({ payload }) => normalizeNativeAttendancePayload(payload))
    .filter(({ companyId, reasonCode }) => companyId === owner.companyId && !KIOSK_REASONS.includes(reasonCode));
  // What the core has not handed over yet is newer than the ledger.
  const newest = told.at(-1);
  if (newest) {
    const { action, checkInTs: checkInTime, deviceClockOffsetMs, projectName } = newest;
    const isArrival = action === 'checkin' && checkInTime !== null;
    const since = isArrival && cameAtOf({ checkInTime, clockOffsetMs: deviceClockOffsetMs ?? undefined });
    visit = since ? { projectName: projectName ?? '', since } : null;
  }
  const isUnsent = ledger?.hasUnsent === true || told.length > 0;
  return { visit, isUnsent: isUnsent || (rows ? false : null) };
}
