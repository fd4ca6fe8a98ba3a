import { keyValue } from '#platform/keyValue';
import { redactSecretsInString } from '@/config/redaction';
import { runContextService } from '@/services/diagnostics/runContext/runContextService';
import type { ActiveSession, AuthoritySnapshot } from '@/services/timeTracking/timeTrackingService';
import { type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { runIdIn, type ScenarioId } from './request';

export const QA_ATTENDANCE_SCENARIO_RESULT_KEY = '@qa_attendance_scenario_result_v1';
/** Followed by the id of the run. */
export const QA_ATTENDANCE_SCENARIO_RESULT_KEY_PREFIX = `${QA_ATTENDANCE_SCENARIO_RESULT_KEY}:`;

/** The name under which the scenarios write to the log of their run. */
export const EVENT_SOURCE = 'qa_scenario_service';

/** What each scenario adds; which of them a record has depends on its scenario. */
export interface ScenarioFindings {
  checkInResult?: PlainRecord | null;
  checkOutResult?: PlainRecord | null;
  diagnosticSummary?: PlainRecord | null;
  migrationProbe?: PlainRecord | null;
  repairResult?: PlainRecord | null;
  forensicExport?: PlainRecord;
}

export interface QaScenarioResult extends ScenarioFindings {
  scenarioId: ScenarioId;
  status: 'pass' | 'fail';
  /** The scenario's own code, or the message of the error that ended it. */
  reason: string;
  handledAt: number;
  appEnv: string;
  /** Without its secrets, once the record is stored. */
  rawUrl: string;
  localSessionBefore: ActiveSession | null;
  localSessionAfter: ActiveSession | null;
  authorityBefore: AuthoritySnapshot;
  authorityAfter: AuthoritySnapshot;
  authorityConflicts: string[];
  /** The local session survived as the scenario expects. */
  localPreserved: boolean;
  nativeProjectionProjectId: string | null;
  nativeProjectionPreserved: boolean | null;
  syntheticServerEntry: PlainRecord | null;
  requestedProjectId: string | null;
  requestedProjectName: string | null;
}

/** The last record of all, and the one of each run. */
export async function persistResult(result: QaScenarioResult): Promise<void> {
  const { scenarioId, status, reason } = result;
  const active = await runContextService.getActiveContext().catch(() => null);
  const runId = trimmedOrNull(active?.runId) ?? runIdIn(result.rawUrl);
  const url = redactSecretsInString(result.rawUrl);
  const note = (event: string) =>
    runContextService.emitEvent({ source: EVENT_SOURCE, event, url, details: { scenarioId, status, reason, runId } });

  await note('persist_started');
  const text = JSON.stringify({ ...result, rawUrl: url, runId });
  await keyValue.setItem(QA_ATTENDANCE_SCENARIO_RESULT_KEY, text);
  if (runId) await keyValue.setItem(QA_ATTENDANCE_SCENARIO_RESULT_KEY_PREFIX + runId, text);
  await note('persist_completed');
}
