/*
 * Checks that the screens agree on a running visit of two hours when the phone's clock is wrong,
 * or is set between arrival and reading, and no server time is known. A visit begins through the
 * native core or at a kiosk, the clock's error changes, two hours pass, and then the list, the
 * calendar and today's hours are read from the same store. The order matters: the visit must be
 * stored under the first error and read under the second.
 */
import '@simulator/testing/coreOnBoard';
import { HOUR, SITE_A, WORKER } from '@simulator/testing/attendanceCore';
import { clock } from '#platform/clock';
import { offlineV2Store } from '@/database/offlineV2';
import { attendanceCoreModule } from '@/services/attendanceCore';
import {
  CAME,
  copyOfficialEntry,
  createEngine,
  goTo,
  withNativeAttendance,
} from '@/services/offlineSync/nativeRoad/testing';
import { deriveAttendanceDisplayTruth } from '@/services/timeTracking/attendanceDisplayTruth';
import { byOffice, serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { describeRecentEntry } from './entryWording';
import { mergeLocalEntries } from './timeEntryDisplay';
import { buildWorkerCalendar } from './workerCalendar';

const current = withNativeAttendance();
const { companyId, workerId } = WORKER;
/**
 * The office's copy of the kiosk visit. It begins at the true time, whatever the phone's clock
 * says.
 */
const served = { _id: 'kiosk', companyId, workerId, projectId: SITE_A.id, checkIn: CAME, operationalState: 'active' };

/**
 * The phone keeps the visit by its own clock, unless that is too wrong to be used. The net may be gone before it has copied
 * what the office has.
 */
async function comeByKiosk(isCopied: boolean): Promise<void> {
  // The official copy must be there before the check-in is mirrored, which then names its id.
  // Otherwise the mirrored visit names an id of which the phone has no copy.
  if (isCopied) await copyOfficialEntry('kiosk', served);
  // The time 0 serves as a probe: if byOffice moves it, a correction is in use and the phone's own
  // reading is stored as the arrival. If 0 stays 0, the office's time is stored.
  await offlineV2Store.mirrorServerCheckIn({
    ...{ companyId, workerId, projectId: SITE_A.id, projectName: SITE_A.name, dateKey: '2026-06-15' },
    serverEntryId: isCopied ? 'kiosk' : 'not copied',
    checkInTs: CAME,
    phoneCheckInTs: byOffice(0, serverTimeOffsetService.likelyOffsetMs()) !== 0 ? clock.now() : CAME,
  });
}

/** What home and attendance, the calendar and "Ore" say of the worker's two hours. */
async function readScreens(entries: object[]) {
  // One reading of the clock serves the three screens, so they cannot differ by the time that
  // passes between them.
  const now = clock.now();
  const days = { fromDateKey: '2026-06-01', throughDateKey: '2026-06-30' };
  const { rows } = await offlineV2Store.listAttendanceHistory({ companyId, workerId, ...days });
  const activeEntry = await offlineV2Store.getOpenEntryForWorker(companyId, workerId);
  const merged = mergeLocalEntries(entries, rows);
  const { todayHours } = deriveAttendanceDisplayTruth({
    ...{ now, currentCompanyId: companyId, currentWorkerId: workerId },
    canonical: { latestEntry: rows[0] ?? null, activeEntry, rows, coverage: 'complete' },
    entries: merged as [],
    nativeProjection: await attendanceCoreModule.getUiProjection(),
  });
  const month = { monthKey: '2026-06', now, localEntries: rows, serverEntries: [], payrollDays: [] };
  const { days: shown } = buildWorkerCalendar({ ...month, localComplete: true, serverComplete: true });
  // Days without hours on the phone drop out, so the expected [2] also proves that the visit falls
  // on one day and not on two.
  const onPhone = shown.flatMap(({ localHours }) => localHours ?? []);
  return { todayHours, onPhone, listed: merged.map((entry) => describeRecentEntry(entry, now).hoursLabel) };
}

/**
 * The clock's error in hours, at the arrival and when the screens are read. [0, 24] is a clock set
 * a day ahead during the visit; [24, 24] was wrong all along.
 */
const CLOCKS = [
  [0, 1],
  [-5, 0],
  [5, 0],
  [0, 24],
  [24, 24],
  [-24, -24],
] as const;

const BY = ['core', 'kiosk', 'kiosk, not copied yet'] as const;

// Six clocks times three ways to arrive make 18 cases.
test.each(CLOCKS.flatMap(([then, now]) => BY.map((by) => ({ then, now, by }))))(
  'every screen tells the hours of a running visit, though the clock is wrong or was set, after a start without a network: %j',
  async ({ then, now, by }) => {
    const { phone } = current;
    // The error is read at each call, so assigning wallError later sets the clock in the middle of
    // the visit.
    jest.spyOn(clock, 'now').mockImplementation(() => phone.now + phone.wallError);
    phone.wallError = then * HOUR;
    phone.passUntil(CAME);
    const isCopied = by === 'kiosk';
    if (by !== 'core') await comeByKiosk(isCopied);
    else await attendanceCoreModule.submitManualFallback({ action: 'checkin', workerId, projectId: SITE_A.id });
    await createEngine().materializeAttendanceCoreOutboxToLocal();
    phone.wallError = now * HOUR;
    goTo(phone, SITE_A, CAME + 2 * HOUR);
    // Guards the premise: with an anchor to the server's time the case would prove nothing about a
    // start without a network.
    expect(serverTimeOffsetService.hasAnchor()).toBe(false);
    // The list names the running shift and gives no number, while the other two say 2 hours.
    expect(await readScreens(isCopied ? [served] : [])).toEqual({ todayHours: 2, onPhone: [2], listed: ['În tură'] });
  },
);
