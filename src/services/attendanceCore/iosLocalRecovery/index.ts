/*
 * Decides, after the native core was configured, whether the answer may call the attendance ledger
 * ready. Without a native port the answer goes through as it is; otherwise the ledger is
 * invalidated where needed and then qualified, and any failure on the way turns into a 'held'
 * answer plus a diagnostic event. The lifecycle function below only invalidates, and unlike the
 * qualification it lets failures reach its caller.
 */
import type { LocalRecoveryInvalidationReason } from '@/database/offlineV2/controlRecords';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { localRecoveryFailureCode } from './failureCode';
import { IOSLocalRecoveryReadiness } from './readiness';
import { getIOSLocalRecoveryNativePort } from './selection';

type ConfigureAnswer = Record<string, unknown>;

/** Adds to the core's answer whether it may count on the attendance ledger. Never rejects. */
export async function qualifyIOSLocalRecoveryAfterConfiguration(answer: ConfigureAnswer): Promise<ConfigureAnswer> {
  // The recovery fields that came in are split off, so a stale revision or reason cannot stand
  // beside the verdict given here.
  const { localRecoveryState, localRecoveryRevision, localRecoveryReason, ...base } = answer;
  let stage = 'bridge_selection';
  let readiness: IOSLocalRecoveryReadiness | undefined;

  // The event is not awaited and its failure is swallowed, so reporting can neither delay nor
  // change the answer. The stage comes from readiness once that exists, and from the local
  // variable before.
  const hold = (reason: 'qualification_unavailable' | 'native_not_configured', failure?: unknown): ConfigureAnswer => {
    const ledgerStep = readiness?.diagnosticLedgerStep;
    releaseRuntimeEvidenceService
      .append({
        event: 'ios_local_recovery_qualification_held',
        stage: readiness?.diagnosticStage ?? stage,
        reason,
        ...(ledgerStep ? { ledgerStep } : {}),
        failureCode: localRecoveryFailureCode(failure),
        configured: answer.configured === true,
        configuredForPendingReconciliation: answer.configuredForPendingReconciliation === true,
      })
      .catch(() => undefined);
    return { ...base, localRecoveryState: 'held', localRecoveryReason: reason };
  };

  try {
    const native = getIOSLocalRecoveryNativePort();
    if (!native) return answer;
    stage = 'configuration_contract';
    const mustInvalidate = answer.localRecoveryRequiresCanonicalInvalidation;
    if (answer.localRecoveryIntegrationSelected !== true || typeof mustInvalidate !== 'boolean') {
      return hold('qualification_unavailable');
    }
    readiness = new IOSLocalRecoveryReadiness(native);
    if (answer.configured !== true && answer.configuredForPendingReconciliation !== true) {
      // If this invalidation itself throws, the catch below answers 'qualification_unavailable'
      // instead of 'native_not_configured'.
      await readiness.invalidateExistingLedger('check_failed');
      return hold('native_not_configured');
    }
    // Has to precede the qualification: invalidating starts a new epoch, which makes every
    // qualification begun earlier throw.
    if (mustInvalidate) await readiness.invalidateExistingLedger('owner_change');
    const { revision } = await readiness.qualifyExistingLedger();
    return { ...base, localRecoveryState: 'ready', localRecoveryRevision: revision };
  } catch (error) {
    return hold('qualification_unavailable', error);
  }
}

export async function invalidateIOSLocalRecoveryForLifecycle(reason: LocalRecoveryInvalidationReason): Promise<void> {
  const native = getIOSLocalRecoveryNativePort();
  if (native) await new IOSLocalRecoveryReadiness(native).invalidateExistingLedger(reason);
}
