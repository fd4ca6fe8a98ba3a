import { reportFailure } from '@/services/offlineSync/reporting';
import { sessionAuthorityResolver } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import type { TimeTrackingService } from './index';
import { hasWorkerIdentityMismatch, resolveAuthenticatedWorkerId } from './owner';
import { syncEngine } from './partners';
import { forgetServerNulls } from './serverReconciliation';
import type { ActiveSession } from './types';

/**
 * Lets go of the held session and of everything that repeats it. No attendance record is changed and no check-out is
 * recorded: a visit that the ledger still has open comes back with the next reload.
 */
export async function forceReset(service: TimeTrackingService, recovery = false): Promise<void> {
  const session = service.activeSession;
  if (recovery) await fetchEndFromCore(session);
  service.stopTrackingRuntime(session);
  await stateRecoveryService.discardRecovery();
  service.activeSession = null;
  forgetServerNulls(service);
  await service
    .saveActiveSession()
    .catch(() => service.saveActiveSession())
    .catch((error) => reportFailure(error, 'force_reset_storage_failure'));
  await sessionAuthorityResolver.clearStaleNativeProjection(recovery ? 'force_reset_recovery' : 'force_reset', session);
  service.recordLocalAuthoritySource('none');
  service.notifyListeners();
}

/** That the core has ended the visit may not have come here yet. */
async function fetchEndFromCore(session: ActiveSession | null): Promise<void> {
  if (hasWorkerIdentityMismatch(resolveAuthenticatedWorkerId(), session?.workerId)) return;
  await Promise.resolve()
    .then(() => syncEngine().tryServerCheckOut())
    .catch(() => undefined);
}

/** The core is told nothing: if the visit goes on after all, nobody else notices that the worker leaves. */
export async function letGoOfForgotten(service: TimeTrackingService): Promise<void> {
  await fetchEndFromCore(service.activeSession);
  await discardRecovery(service);
}

/** Closes the visit that a killed process left open, at the time that the worker named. */
export async function recoverSession(service: TimeTrackingService, checkOutTime: number): Promise<void> {
  const recorded = stateRecoveryService.getCurrentSession();
  try {
    if (recorded) await stateRecoveryService.manualRecoverSession(recorded, checkOutTime);
  } finally {
    await letGo(service);
  }
}

export async function discardRecovery(service: TimeTrackingService): Promise<void> {
  await stateRecoveryService.discardRecovery();
  await letGo(service);
}

async function letGo(service: TimeTrackingService): Promise<void> {
  service.stopTrackingRuntime(service.activeSession);
  service.activeSession = null;
  await service.saveActiveSession();
  service.recordLocalAuthoritySource('none');
  service.notifyListeners();
}
