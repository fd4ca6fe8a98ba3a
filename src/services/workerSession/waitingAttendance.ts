import { openOfflineV2Database } from '@/database/findLedger';
import { KIOSK_MARKS } from '@/database/offlineV2/store/kioskRows';
import { readWaitingAttendance } from '@/database/offlineV2/store/waitingAttendance';
import { cameAtOf } from '@/services/attendanceCore/activeSessionPointer';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { normalizeNativeAttendancePayload } from '@/services/attendanceCore/payloads';
import { isForgotten } from '@/services/sessionAuthority/forgottenVisit';
import type { CompleteSessionOwner, WaitingAttendance } from '@/store/authStore';

const MAX_NATIVE_ROWS = 100;
const KIOSK_REASONS: unknown[] = [KIOSK_MARKS.checkIn, KIOSK_MARKS.checkOut];

/**
 * Whose attendance on this phone waits for its worker, signed in or not: whoever has a visit open comes first, then
 * whoever was here last.
 */
export async function listWaitingAttendance(): Promise<WaitingAttendance[]> {
  const found: WaitingAttendance[] = [];
  const of = ({ companyId, workerId }: CompleteSessionOwner): WaitingAttendance => {
    const known = found.find((one) => one.companyId === companyId && one.workerId === workerId);
    if (known) return known;
    found.push({ companyId, workerId, visit: null, isUnsent: false });
    return found.at(-1)!;
  };

  const database = await openOfflineV2Database();
  const ledger = database && (await readWaitingAttendance(database));
  for (const { projectName, checkInTime, clockOffsetMs, ...owner } of ledger?.open ?? []) {
    const arrival = { checkInTime, clockOffsetMs: clockOffsetMs ?? undefined };
    if (!(await isForgotten(arrival))) of(owner).visit ??= { projectName, since: cameAtOf(arrival) };
  }
  for (const owner of ledger?.unsent ?? []) of(owner).isUnsent = true;

  // What the core has not handed over yet is newer than the ledger. A core that is silent hides nothing that stands there.
  const rows = await attendanceCoreModule.listUnresolvedAttendanceOutbox(MAX_NATIVE_ROWS, null).catch(() => []);
  for (const { payload } of rows) {
    const told = normalizeNativeAttendancePayload(payload);
    const { companyId, workerId, checkInTs: checkInTime, deviceClockOffsetMs } = told;
    if (!companyId || !workerId || KIOSK_REASONS.includes(told.reasonCode)) continue;
    const isArrival = told.action === 'checkin' && checkInTime !== null;
    const since = isArrival && cameAtOf({ checkInTime, clockOffsetMs: deviceClockOffsetMs ?? undefined });
    const visit = since ? { projectName: told.projectName ?? '', since } : null;
    Object.assign(of({ companyId, workerId }), { visit, isUnsent: true });
  }
  return [...found.filter(({ visit }) => visit), ...found.filter(({ visit }) => !visit)];
}
