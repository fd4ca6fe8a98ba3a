import { clock } from '#platform/clock';
import { longestShiftMs } from '@/services/offlineSync/localRecording/forgottenVisit';
import { failure, KIOSK_ERRORS } from './errors';
import { isVisitOver, queueKioskCheckIn, queueKioskCheckOut } from './handOff';
import type { KioskStore } from './kioskStore';
import type { KioskAuthMethod, KioskAuthResult, KioskSession } from './types';

export const DEFAULT_AUTO_LOGOUT_MINUTES = 480;

const HOUR_MS = 3_600_000;

/** Somebody whom the kiosk has just recognised. */
export interface Visitor {
  workerId: string;
  workerName: string;
  authMethod: KioskAuthMethod;
}

const workerOf = ({ workerId, workerName }: Visitor) => ({ id: workerId, name: workerName });

export async function checkIn(store: KioskStore, visitor: Visitor): Promise<KioskAuthResult> {
  const config = store.config.value;
  if (!config?.projectId) return failure(KIOSK_ERRORS.noProject);
  const checkInTime = clock.now();
  const session: KioskSession = {
    ...visitor,
    checkInTime,
    localEntryId: `kiosk_${visitor.workerId}_${checkInTime}`,
    projectId: config.projectId,
    projectName: config.projectName ?? '',
  };
  try {
    session.localEntryId = await queueKioskCheckIn(session);
  } catch {
    return failure(KIOSK_ERRORS.handOff);
  }

  store.sessions.value.set(visitor.workerId, session);
  if (!(await store.saveSessions())) {
    store.sessions.value.delete(visitor.workerId);
    return failure(KIOSK_ERRORS.sessionStore);
  }
  await store.logActivity({ ...visitor, action: 'check_in' });
  return { success: true, worker: workerOf(visitor), isCheckOut: false };
}

export async function checkOut(store: KioskStore, visitor: Visitor, session: KioskSession): Promise<KioskAuthResult> {
  const now = clock.now();
  const hoursWorked = Math.max(0, (now - session.checkInTime) / HOUR_MS);
  try {
    await queueKioskCheckOut(session, now);
  } catch (refusal) {
    if (isVisitOver(refusal)) {
      // Else the worker would be present for ever, and could never check in again.
      store.sessions.value.delete(visitor.workerId);
      await store.saveSessions();
    }
    return failure(KIOSK_ERRORS.handOff);
  }

  await store.logActivity({ ...visitor, action: 'check_out', details: `${hoursWorked.toFixed(2)} ore lucrate` });
  store.sessions.value.delete(visitor.workerId);
  if (!(await store.saveSessions())) {
    store.sessions.value.set(visitor.workerId, session);
    return failure(KIOSK_ERRORS.sessionStore);
  }
  return { success: true, worker: workerOf(visitor), isCheckOut: true, hoursWorked };
}

/**
 * Lets go of the visits that somebody forgot to end. Android starts this process at any hour, so a limit that a shift can
 * reach would check out whoever is still at work, and take his tap at the exit for an arrival.
 */
export async function checkOutOverdue(store: KioskStore): Promise<void> {
  const configuredMs = (store.config.value?.autoLogoutMinutes ?? 0) * 60_000;
  const limitMs = Math.max(configuredMs, longestShiftMs());
  const sessions = store.sessions.value;
  const before = sessions.size;
  for (const [workerId, session] of sessions) {
    const now = clock.now();
    if (now - session.checkInTime <= limitMs) continue;
    const isOver = await queueKioskCheckOut(session, now).then(() => true, isVisitOver);
    if (isOver) sessions.delete(workerId);
  }
  if (sessions.size < before) await store.saveSessions();
}
