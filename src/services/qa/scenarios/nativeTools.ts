/*
 * Two checks of the native attendance core, each played as a scenario: one asks the core whether
 * it blocks a migration in two situations, the other has it export a forensic snapshot. Each
 * function turns the core's answer into a verdict and hands it to playScenario by being its
 * callback. The session is read again after the core has answered, so the verdict also reports
 * whether the local session was left alone.
 */
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { textOrNull, trimmedOrNull } from '@/utils/plainData';
import { isUnchanged, playScenario, type Scene, type Verdict } from './frame';
import type { QaScenarioRequest } from './request';

/** The native core does not move its storage while attendance is open or on its way. */
async function migrationGuard({ before: { session }, after }: Scene): Promise<Verdict> {
  const activeProjection = await attendanceCoreModule.debugProbeMigrationGuard('active_projection');
  const pendingOutbox = await attendanceCoreModule.debugProbeMigrationGuard('pending_outbox');
  // Both answers must carry a literal true twice. An answer that lacks a field counts as a
  // failure, so a core without the probe cannot pass by silence.
  const isPassed = [activeProjection, pendingOutbox].every(
    ({ supported, blocked }) => supported === true && blocked === true,
  );
  // Read only after both probes, so the comparison covers them together. Without a session or a
  // native project there is nothing to compare, and nativeProjectionPreserved is null rather than
  // false.
  const { session: sessionAfter, nativeProjectId } = await after();
  return {
    isPassed,
    reason: isPassed ? 'migration_guards_blocked' : 'migration_guard_probe_failed',
    localPreserved: isUnchanged(session, sessionAfter),
    nativeProjectionPreserved: session && nativeProjectId !== null ? nativeProjectId === session.projectId : null,
    project: {},
    findings: { checkInResult: null, diagnosticSummary: null, migrationProbe: { activeProjection, pendingOutbox } },
  };
}

async function forensicExport({ sinceMs, limit }: QaScenarioRequest, scene: Scene): Promise<Verdict> {
  // The request holds null for a bound that the link did not give; the core receives undefined
  // instead.
  const answer = await attendanceCoreModule.exportForensicSnapshotToExternalFiles({
    sinceMs: sinceMs ?? undefined,
    limit: limit ?? undefined,
  });
  const { session } = await scene.after();
  // The verdict rests on this flag alone. When it is not true, the core's own reason is preferred
  // to the general failure code.
  const exported = answer.exported === true;
  return {
    isPassed: exported,
    reason: exported
      ? 'attendance_forensic_exported'
      : (trimmedOrNull(answer.reason) ?? 'attendance_forensic_export_failed'),
    localPreserved: session === scene.before.session,
    project: {},
    findings: {
      checkInResult: null,
      diagnosticSummary: null,
      migrationProbe: null,
      repairResult: null,
      forensicExport: {
        exported,
        reason: textOrNull(answer.reason),
        snapshotPath: textOrNull(answer.snapshotPath),
        externalDir: textOrNull(answer.externalDir),
        rawDir: textOrNull(answer.rawDir),
        rawFileCount: Array.isArray(answer.rawFiles) ? answer.rawFiles.length : 0,
      },
    },
  };
}

export const runAttendanceMigrationGuardScenario = (request: QaScenarioRequest) =>
  playScenario(request, migrationGuard);

/**
 * A refresh that fails is swallowed, so it cannot by itself turn the export into an error.
 */
export const runAttendanceForensicExportScenario = (request: QaScenarioRequest) =>
  playScenario(
    request,
    (scene) => forensicExport(request, scene),
    () => timeTrackingService.refreshActiveSessionFromStorage().catch(() => undefined),
  );
