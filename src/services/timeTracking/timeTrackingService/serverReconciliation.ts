import { isOfflineV2Enabled } from '@/config/featureFlags';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import type { SessionAuthorityResolution } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { holdCanonicalSession, resolveSession } from './heldSession';
import type { TimeTrackingService } from './index';
import { resolveAuthenticatedWorkerId } from './owner';
import { syncEngine } from './partners';
import type { ActiveSession, ServerOpenEntry } from './types';

/** A check-in so young may not have reached the server yet. */
const YOUNG_SESSION_MS = 300_000;
const OLD_SESSION_MS = 900_000;

const SERVER_NULL_CONFIRMATIONS_REQUIRED = 3;
const SERVER_NULL_CONFIRMATION_WINDOW_MS = 120_000;

/** Settles the held session with the server's open entry: null when the server has none, undefined when unknown. */
export async function reconcileWithServer(
  service: TimeTrackingService,
  serverEntry?: ServerOpenEntry | null,
): Promise<void> {
  const settled = isOfflineV2Enabled()
    ? await reconcileWithLedger(service, serverEntry)
    : await reconcileWithPointer(service, serverEntry);
  if (settled) service.notifyListeners();
}

export function forgetServerNulls(service: TimeTrackingService): void {
  service.serverNullWhileLocalCount = 0;
  service.lastServerNullWhileLocalAt = 0;
}

async function reconcileWithLedger(
  service: TimeTrackingService,
  serverEntry: ServerOpenEntry | null | undefined,
): Promise<true> {
  const workerId = service.activeSession?.workerId ?? resolveAuthenticatedWorkerId();
  const resolution = await resolveSession(service, {
    workerId,
    serverEntry,
    materializeNativeOutbox: true,
    bootstrapFromServer: true,
    allowDirectNativeCheckoutRecovery: false,
  });
  service.recordAuthorityResolution(resolution, {
    workerId,
    projectId: trimmedOrNull(serverEntry?.projectId) ?? service.activeSession?.projectId ?? null,
    serverEntryId: trimmedOrNull(serverEntry?._id),
  });
  if (resolution.canonicalSession || !service.activeSession) {
    forgetServerNulls(service);
    await holdCanonicalSession(service, resolution);
  } else if (!isMaterializationUnfinished(resolution)) {
    await service.forceReset(false);
  }
  return true;
}

/** What the native core recorded may still be on its way: a session that the ledger lacks can be in it. */
function isMaterializationUnfinished({ nativeMaterializationState, conflicts }: SessionAuthorityResolution): boolean {
  return (
    nativeMaterializationState !== 'clean' ||
    conflicts.some((conflict) => /native_materialization|materialization_incomplete|pending/i.test(conflict))
  );
}

/** Answers whether anything was settled. */
async function reconcileWithPointer(
  service: TimeTrackingService,
  serverEntry: ServerOpenEntry | null | undefined,
): Promise<boolean> {
  const held = service.activeSession;
  const isOpen = serverEntry && isAttendanceOperationallyActive(serverEntry.checkOut, serverEntry.operationalState);
  if (held && serverEntry === null) {
    if (!(await isEndConfirmed(service, held))) return false;
    await service.forceReset(false);
    return true;
  }
  forgetServerNulls(service);
  if (!held && isOpen) {
    const { projectId, projectName, workerId, checkIn } = serverEntry;
    const serverEntryId = trimmedOrNull(serverEntry._id);
    await service.setActiveSessionFromServer(projectId ?? '', projectName ?? '', workerId ?? '', {
      serverEntryId,
      checkInTs: checkIn ?? Number.NaN,
      ...(serverEntryId && { operationId: `reconcile_server_bootstrap_${serverEntryId}` }),
    });
  }
  return true;
}

/**
 * One answer without an open entry proves nothing: the check-in may still be under way. Three in a row do, and for a
 * session that is not old yet they have to come close together.
 */
async function isEndConfirmed(service: TimeTrackingService, held: ActiveSession): Promise<boolean> {
  const { isSyncing, pendingCount } = syncEngine().getStatus();
  const age = phoneTime.now() - held.checkInTime;
  if (isSyncing || pendingCount > 0 || age < YOUNG_SESSION_MS) return false;
  if (await service.hasPendingSyncForActiveSession()) {
    forgetServerNulls(service);
    return false;
  }
  const now = phoneTime.now();
  const isInRun = now - service.lastServerNullWhileLocalAt <= SERVER_NULL_CONFIRMATION_WINDOW_MS;
  if (age > OLD_SESSION_MS) {
    service.serverNullWhileLocalCount += 1;
    service.lastServerNullWhileLocalAt = now;
  } else if (service.serverNullWhileLocalCount > 0 && isInRun) {
    service.serverNullWhileLocalCount += 1;
  } else {
    service.serverNullWhileLocalCount = 1;
    service.lastServerNullWhileLocalAt = now;
  }
  return service.serverNullWhileLocalCount >= SERVER_NULL_CONFIRMATIONS_REQUIRED;
}
