import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { findOfflineSyncPartner } from '@/services/offlineSync/partners';
import type { SidecarResult } from '@/services/offlineSync/sidecars';
import { recordSidecarError, type SyncResult } from '@/services/offlineSync/syncResult';
import { withBoundedTimeout } from '@/services/offlineSync/timing';
import { answerWithin } from '@/utils/timeLimit';
import { failureText } from './failures';
import { finite } from './values';

interface Pass {
  name: string;
  run(engine: OfflineSyncService, force?: 'checkout'): Promise<SidecarResult>;
  /** It only moves rows within the phone. */
  sendsNothing?: true;
  /** Its failure leaves the backend without the proof of a visit. */
  provesPresence?: true;
}

const PRESENCE: readonly Pass[] = [
  { name: 'nativeLocationProof', run: (engine) => engine.materializeNativeLocationProofSamples(), sendsNothing: true },
  { name: 'locationSamples', run: (engine, force) => engine.syncLocationSamples(force), provesPresence: true },
  { name: 'decisionEvidence', run: (engine) => engine.syncLocationDecisionEvidence(), provesPresence: true },
];

const ACTIVITY: readonly Pass[] = [
  { name: 'nativeActivitySnapshots', run: (engine) => engine.materializeNativeActivitySnapshots(), sendsNothing: true },
  { name: 'activitySnapshots', run: (engine) => engine.syncActivitySnapshots() },
  { name: 'nativeActivitySegments', run: (engine) => engine.syncNativeActivityRecognitionSegments() },
  { name: 'activitySegments', run: (engine) => engine.syncActivitySegments() },
  { name: 'calibrationSamples', run: (engine) => engine.syncCalibrationSamples() },
];

const TELEMETRY: readonly Pass[] = [
  { name: 'criticalOperationTelemetry', run: (engine) => engine.syncCriticalOperationTelemetry() },
  { name: 'attendanceDiagnostics', run: (engine) => engine.syncAttendanceDiagnostics() },
  { name: 'runtimeHealth', run: (engine) => engine.syncRuntimeHealthSnapshot() },
  { name: 'diagnosticsIncidents', run: (engine) => engine.syncDiagnosticsIncidents() },
];

/** Twelve silent passes would outlast both the worker's "synchronise now" and the sync lock. */
const LONGEST_WAIT_MS = 30_000;
const HOURS_LIMIT_MS = 10_000;

export interface ActivityDrainGate {
  shouldRun: boolean;
  skipReason: 'attendance_critical_pending' | 'attendance_push_failed' | null;
}

/** Activity is bulky, and waits while attendance does. */
export function evaluateActivityDrainGate(input: {
  retryableCriticalPendingCount?: number | null;
  criticalPendingCount?: number | null;
  attendancePushFailed: boolean;
}): ActivityDrainGate {
  const waiting = finite(input.retryableCriticalPendingCount ?? input.criticalPendingCount) ?? 0;
  if (waiting > 0) return { shouldRun: false, skipReason: 'attendance_critical_pending' };
  if (input.attendancePushFailed) return { shouldRun: false, skipReason: 'attendance_push_failed' };
  return { shouldRun: true, skipReason: null };
}

/** Sends what proves the attendance. Never rejects, and adds nothing to the result that would fail the pass. */
export async function runEvidenceStage(
  engine: OfflineSyncService,
  result: SyncResult,
  force?: 'checkout',
): Promise<void> {
  let isAwaited = true;
  const runEach = async (passes: readonly Pass[]) => {
    for (const { name, run, sendsNothing, provesPresence } of passes) {
      const { synced, error } = await engine.runSyncSidecar(name, () => run(engine, force));
      if (error && provesPresence) recordProofGap(name, `${name}_failed`, 'sidecar_proof_gap', error);
      if (!isAwaited) continue;
      if (!sendsNothing) result.activitySynced += synced;
      recordSidecarError(result, name, error);
    }
  };
  const runAll = async () => {
    await learnHours(engine);
    await runEach(PRESENCE);
    const gate = evaluateActivityDrainGate({ ...engine.status, attendancePushFailed: result.errors.length > 0 });
    if (gate.shouldRun) await runEach(ACTIVITY);
    // The worker's banner says "synchronising" for as long as this count is not zero.
    await engine.refreshActivitySamplesPendingCount();
    await runEach(TELEMETRY);
  };
  try {
    await withBoundedTimeout(runAll(), LONGEST_WAIT_MS, 'evidence_stage');
  } catch (error) {
    // The remaining passes still take their turns, so that a silent one cannot starve those behind it.
    isAwaited = false;
    recordSidecarError(result, 'evidence', failureText(error, 'evidence_stage_failed'));
  }
}

/** Without them nothing counts as sensed in authorised hours, and a process that was just woken has not read them yet. */
async function learnHours(engine: OfflineSyncService): Promise<void> {
  const workerId = engine.getAuthenticatedWorkerId();
  const learning = workerId && findOfflineSyncPartner('pontajModeService')?.initialize(workerId);
  // What the phone still knows of them serves, where they cannot be read.
  if (learning) await answerWithin(learning, HOURS_LIMIT_MS).catch(() => undefined);
}

/** Names no owner, and so stays in the phone's own journal. */
export function recordProofGap(sidecar: string, stage: string, errorCode: string, error: string): void {
  criticalOperationTelemetryService
    .captureEvent({
      operationType: 'sync_push',
      mutation: 'offlineSync.syncSidecar',
      stage,
      outcome: 'failure',
      errorCode,
      metadata: { sidecar, serverVisibleProofGap: true, error },
    })
    .catch(() => undefined);
}
