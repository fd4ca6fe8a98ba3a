import type { SessionAuthorityResolution } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { trimmedOrNull } from '@/utils/plainData';
import { holdCanonicalSession, resolveSession } from './heldSession';
import type { TimeTrackingService } from './index';
import { resolveAuthenticatedWorkerId } from './owner';
import type { ServerOpenEntry } from './types';

/** Settles the held session with the server's open entry: null when the server has none, undefined when unknown. */
export async function reconcileWithServer(
  service: TimeTrackingService,
  serverEntry?: ServerOpenEntry | null,
): Promise<void> {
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
  service.notifyListeners();
  // Brought by a background run, the visit may have no other look at it before its worker leaves.
  void service.ensureTrackingRuntimeForSession(service.activeSession);
}

export function forgetServerNulls(service: TimeTrackingService): void {
  service.serverNullWhileLocalCount = 0;
  service.lastServerNullWhileLocalAt = 0;
}

/** What the native core recorded may still be on its way: a session that the ledger lacks can be in it. */
function isMaterializationUnfinished({ nativeMaterializationState, conflicts }: SessionAuthorityResolution): boolean {
  return (
    nativeMaterializationState !== 'clean' ||
    conflicts.some((conflict) => /native_materialization|materialization_incomplete|pending/i.test(conflict))
  );
}
