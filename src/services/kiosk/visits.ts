import { LONGEST_DAY_MS } from '@/database/offlineV2/sameVisit';
import { cameAtOf } from '@/services/attendanceCore/activeSessionPointer';
import { isVisitOver } from '@/services/attendanceCore/authoritySubmit';
import { isForgotten } from '@/services/sessionAuthority/forgottenVisit';
import { asClockStandsNow, phoneTime } from '@/utils/time';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { failure, KIOSK_ERRORS } from './errors';
import { findEndedVisit, queueKioskCheckIn, queueKioskCheckOut } from './handOff';
import type { KioskStore } from './kioskStore';
import type { KioskAuthMethod, KioskAuthResult, KioskSession } from './types';

const HOUR_MS = 3_600_000;

/** Somebody whom the kiosk has just recognised. */
export interface Visitor {
  workerId: string;
  workerName: string;
  authMethod: KioskAuthMethod;
}

const companyOf = (store: KioskStore) => store.config.value?.companyId ?? '';
const workerOf = ({ workerId, workerName }: Visitor) => ({ id: workerId, name: workerName });

export async function checkIn(store: KioskStore, visitor: Visitor): Promise<KioskAuthResult> {
  const config = store.config.value;
  if (!config?.projectId) return failure(KIOSK_ERRORS.noProject);
  const checkInTime = phoneTime.now();
  const session: KioskSession = {
    ...visitor,
    checkInTime,
    clockOffsetMs: serverTimeOffsetService.likelyOffsetMs() ?? undefined,
    localEntryId: `kiosk_${visitor.workerId}_${checkInTime}`,
    projectId: config.projectId,
    projectName: config.projectName ?? '',
  };
  try {
    Object.assign(session, await queueKioskCheckIn(config.companyId, session));
  } catch {
    return failure(KIOSK_ERRORS.handOff);
  }

  store.sessions.value.set(visitor.workerId, session);
  if (!(await store.saveSessions())) {
    store.sessions.value.delete(visitor.workerId);
    return failure(KIOSK_ERRORS.sessionStore);
  }
  await store.logActivity({ ...visitor, action: 'check_in', timestamp: checkInTime });
  const arrival: KioskAuthResult = { success: true, worker: workerOf(visitor), isCheckOut: false };
  if (session.checkInTime === checkInTime) return arrival;
  // Killed before it had noted his arrival, the kiosk took him to be away: this may be his departure.
  return { ...arrival, question: { asks: 'isLeaving', since: cameAtOf(session) } };
}

/**
 * He forgot to check out and has just come back, or leaves after more than any shift lasts. His arrival stands, and he is
 * asked which it is.
 */
async function beginAnew(store: KioskStore, visitor: Visitor): Promise<KioskAuthResult> {
  const arrival = await checkIn(store, visitor);
  const since = store.sessions.value.get(visitor.workerId)?.checkInTime;
  if (!arrival.success || since === undefined) return arrival;
  return { ...arrival, question: { asks: 'isLeaving', since }, isLastLeftToOffice: true };
}

/** His departure is recorded, and the kiosk was killed before it heard. Told to try again, he would be checked in. */
async function askIfBack(store: KioskStore, visitor: Visitor, since: number | undefined): Promise<KioskAuthResult> {
  const askedAt = phoneTime.now();
  await store.logActivity({ ...visitor, action: 'check_out', timestamp: since ?? askedAt, askedAt });
  return { success: false, worker: workerOf(visitor), question: { asks: 'isBack', since } };
}

/** The visit was over already: its worker forgot to leave, or the kiosk was killed before it heard that he had. */
async function goOnAfter(session: KioskSession, store: KioskStore, visitor: Visitor): Promise<KioskAuthResult> {
  const ended = await findEndedVisit(companyOf(store), session);
  const leftAt = ended?.checkOutTs ? asClockStandsNow(ended.checkOutTs, ended.clockOffsetMs) : undefined;
  const isOld = await isForgotten(session);
  if (!isOld && ended?.operationalState !== 'interrupted') return askIfBack(store, visitor, leftAt);
  return leftAt === undefined ? beginAnew(store, visitor) : checkIn(store, visitor);
}

export async function checkOut(store: KioskStore, visitor: Visitor, session: KioskSession): Promise<KioskAuthResult> {
  const now = phoneTime.now();
  const cameAt = cameAtOf(session);
  const hoursWorked = Math.max(0, (now - cameAt) / HOUR_MS);
  try {
    await queueKioskCheckOut(companyOf(store), session, now);
  } catch (refusal) {
    if (isVisitOver(refusal)) {
      // Else the worker would be present for ever, and could never check in again.
      store.sessions.value.delete(visitor.workerId);
      await store.saveSessions();
      if (session.isOffRoster) return failure(KIOSK_ERRORS.handOff);
      return goOnAfter(session, store, visitor);
    }
    return failure(KIOSK_ERRORS.handOff);
  }

  const details = `${hoursWorked.toFixed(2)} ore lucrate`;
  await store.logActivity({ ...visitor, action: 'check_out', timestamp: now, details });
  store.sessions.value.delete(visitor.workerId);
  if (!(await store.saveSessions())) {
    store.sessions.value.set(visitor.workerId, session);
    return failure(KIOSK_ERRORS.sessionStore);
  }
  const departure: KioskAuthResult = { success: true, worker: workerOf(visitor), isCheckOut: true, hoursWorked };
  // He may have come instead, also to where the kiosk has been moved. Noted first, he may also walk on.
  const mayHaveCome = now - cameAt > LONGEST_DAY_MS || session.projectId !== store.config.value?.projectId;
  return mayHaveCome ? { ...departure, question: { asks: 'isNextDay', since: cameAt } } : departure;
}
