import type { OfflineV2Store, OpenCanonicalSession } from '@/database/offlineV2';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { cameAtOf } from '@/services/attendanceCore/activeSessionPointer';
import { departureByVisitClock, findVisitGeneration } from '@/services/attendanceCore/visitGeneration';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { asClockStandsNow, phoneTime } from '@/utils/time';
import { runningHours } from '@/utils/workedHours';

/** For what is only shown: it waits for nothing. */
export const longestKnownShiftMs = () => mobileConfigService.getOperationalConfig().maxShiftDurationMs;

/** How long a visit may last in the worker's firm. The native core has the same limit, and ends a longer one itself. */
export async function longestShiftMs(): Promise<number> {
  // A process that has just started has only the defaults.
  await mobileConfigService.ready();
  return longestKnownShiftMs();
}

/** Longer than any shift: nobody has recorded the worker's departure, or a clock was wrong. */
export async function isForgotten(visit: Parameters<typeof cameAtOf>[0], at = phoneTime.now()): Promise<boolean> {
  return at - cameAtOf(visit) > (await longestShiftMs());
}

export interface VisitTimes {
  checkIn?: number | null;
  checkOut?: number | null;
  operationalState?: string | null;
  lastSeenAt?: number | null;
  /** The office's entry is open, and the phone has seen the worker leave since. */
  hasLeft?: boolean;
  /** Either says that the phone tells it. */
  _isCanonicalLocal?: unknown;
  _isLocal?: unknown;
  /** By which clock of the phone's. Without it the office tells its own time. */
  clockOffsetMs?: number;
}

/**
 * Open, and no longer than a shift can last: a night's goes on past midnight, and a forgotten one does not run. It takes the
 * time by the phone's clock.
 */
export function isRunningShift(entry: VisitTimes, now: number): boolean {
  const { checkIn, checkOut, operationalState, hasLeft } = entry;
  if (!checkIn || hasLeft || !isAttendanceOperationallyActive(checkOut, operationalState)) return false;
  const cameAt = shownByPhone(entry, checkIn);
  return toRomaniaDateKey(cameAt) === toRomaniaDateKey(now) || now - cameAt <= longestKnownShiftMs();
}

function shownByPhone({ clockOffsetMs, _isCanonicalLocal, _isLocal }: VisitTimes, moment: number): number {
  const isOfPhone = _isCanonicalLocal || _isLocal;
  return asClockStandsNow(moment, clockOffsetMs ?? (isOfPhone ? undefined : 0));
}

/**
 * What a visit that goes on adds to the others of its day, all by the phone's clock. No minute counts twice: the office may
 * know of the same hours by the kiosk, from an earlier arrival, and that he has left.
 */
export function runningHoursBeside(others: readonly VisitTimes[], since: number, now: number): number {
  const sharedMs = others.map((visit) => {
    const { checkIn, checkOut } = visit;
    if (!checkIn || !checkOut) return 0;
    return Math.max(0, Math.min(now, shownByPhone(visit, checkOut)) - Math.max(since, shownByPhone(visit, checkIn)));
  });
  return runningHours(sharedMs.reduce((left, shared) => left - shared, now - since));
}

/** By more than this a clock that is set right again does not pass by waiting: the worker could not leave all day. */
const CLOCK_ERROR_MS = 3_600_000;

/** The visit began under a clock that was ahead, and no time of departure would fit it. */
export const beganAhead = (checkInTs: number, checkOutTs: number) => checkInTs - checkOutTs > CLOCK_ERROR_MS;

/**
 * Leaves the end of a forgotten visit to the office, as the native core does on the phones that have one: to end it when
 * the worker remembers it would pay the night. Answers the interruption's operation, or null for any other visit.
 * A clock that was set meanwhile by more than anybody corrects has no departure that would tell how long he was there.
 */
export async function interruptForgottenVisit(
  store: OfflineV2Store,
  visit: OpenCanonicalSession,
  checkOutTs: number,
  isKnownForgotten = false,
): Promise<string | null> {
  const { companyId, workerId, projectId, entryId, sessionId, checkInTs, clockOffsetMs, localRevision } = visit;
  const leftAt = departureByVisitClock(visit, checkOutTs).endTs;
  const lastedMs = checkOutTs - asClockStandsNow(checkInTs, clockOffsetMs);
  const isInDoubt = beganAhead(checkInTs, leftAt) || Math.abs(leftAt - checkInTs - lastedMs) > CLOCK_ERROR_MS;
  const longestMs = await longestShiftMs();
  if (!isKnownForgotten && !isInDoubt && lastedMs <= longestMs) return null;
  if (visit.interruptionOperationId) return visit.interruptionOperationId;
  const operationId = generateOperationId('interruption');
  const checkIn = await findVisitGeneration(store, visit, null);
  await store.commitSessionInterruption({
    companyId,
    workerId,
    projectId,
    entryId,
    sessionId,
    checkInTs,
    interruptedAt: isInDoubt ? checkInTs : Math.min(checkInTs + longestMs, leftAt),
    clockOffsetMs,
    interruptionReason: 'max_shift_timeout',
    operationId,
    idempotencyKey: operationId,
    expectedLocalRevision: localRevision,
    sessionGeneration: checkIn?.sessionGeneration ?? null,
  });
  return operationId;
}
