import type { NativeDiagnosticsExport } from '#platform/attendanceCore';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { finiteOrNull, trimmedOrNull } from '@/utils/plainData';

/** What the native core said of itself when a pass last asked it. */
export interface NativeRuntimeSummary {
  providerRuntime: string | null;
  lastShadowDecisionType: string | null;
  pendingExitDeadline: number | null;
  nativeOutboxDepth: number;
  /** The worker's open visits in the ledger at that moment. */
  localOpenEntryCount: number;
  projectionState: string | null;
  projectionSiteId: string | null;
}

/** A core that does not answer has nothing to say. */
export async function readNativeRuntime(localOpenEntryCount: number): Promise<NativeRuntimeSummary> {
  const diagnostics: Partial<NativeDiagnosticsExport> | null = await attendanceCoreModule
    .exportDiagnostics()
    .catch(() => null);
  const { health, projection, configSnapshot, pendingAttendanceOutbox } = diagnostics ?? {};
  return {
    providerRuntime: trimmedOrNull(health?.providerRuntime),
    lastShadowDecisionType: trimmedOrNull(configSnapshot?.lastShadowDecisionType),
    pendingExitDeadline: finiteOrNull(projection?.pendingExitDeadline) ?? finiteOrNull(health?.pendingExitDeadlineAt),
    nativeOutboxDepth: finiteOrNull(health?.outboxDepth) ?? pendingAttendanceOutbox?.length ?? 0,
    localOpenEntryCount,
    projectionState: trimmedOrNull(projection?.activeSessionState),
    projectionSiteId: trimmedOrNull(projection?.activeSession?.siteId),
  };
}
