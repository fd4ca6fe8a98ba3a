import { isSameArrival } from '@/database/offlineV2/sameVisit';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import {
  type ActiveSession,
  type AuthoritySnapshot,
  timeTrackingService,
} from '@/services/timeTracking/timeTrackingService';
import { trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { getAppEnv } from './gate';
import type { QaScenarioRequest } from './request';
import { persistResult, type QaScenarioResult, type ScenarioFindings } from './result';

interface Moment {
  session: ActiveSession | null;
  authority: AuthoritySnapshot;
}

interface MomentAfter extends Moment {
  /** The project of the session that the native core shows. */
  nativeProjectId: string | null;
}

/** What a scenario has come to. What it does not name is null, or false. */
export interface Verdict {
  isPassed: boolean;
  reason: string;
  localPreserved?: boolean;
  nativeProjectionPreserved?: boolean | null;
  syntheticServerEntry?: object | null;
  /** The link's own when absent. */
  project?: { id?: string | null; name?: string | null };
  findings?: ScenarioFindings;
  /** The start of the scenario when absent. */
  handledAt?: number;
}

export interface Scene {
  handledAt: number;
  /** Before the scenario did anything. */
  before: Moment;
  /** The signed-in worker. */
  workerId: string | null;
  /** To be called once the scenario has acted: without it nothing counts as changed. */
  after(): Promise<MomentAfter>;
}

const present = (): Moment => ({
  session: timeTrackingService.getActiveSession(),
  authority: timeTrackingService.getAuthoritySnapshot(),
});

async function getNativeProjectionProjectId(): Promise<string | null> {
  const projection = await attendanceCoreModule.getUiProjection().catch(() => null);
  return trimmedOrNull(projection?.activeSession?.projectId);
}

export const refuse = (reason: string, fields: Partial<Verdict> = {}): Verdict => ({
  isPassed: false,
  reason,
  ...fields,
});

const arrivalOf = ({ workerId, projectId, checkInTime }: ActiveSession) => ({
  workerId,
  projectId,
  checkInTs: checkInTime,
});

export function isSameOpenVisit(one: ActiveSession | null, other: ActiveSession | null): boolean {
  return one !== null && other !== null && isSameArrival(arrivalOf(one), arrivalOf(other), 0);
}

/** The same visit as before, or none at either time. */
export const isUnchanged = (before: ActiveSession | null, after: ActiveSession | null): boolean =>
  (before === null && after === null) || isSameOpenVisit(before, after);

async function bringUpToDate(): Promise<void> {
  await timeTrackingService.initialize();
  await timeTrackingService.refreshActiveSessionFromStorage();
}

/** The one way in which a scenario runs: what stood before, what it did, what stands now, and a record of it. */
export async function playScenario(
  request: QaScenarioRequest,
  play: (scene: Scene) => Promise<Verdict>,
  prepare: () => Promise<unknown> = bringUpToDate,
): Promise<QaScenarioResult> {
  const handledAt = phoneTime.now();
  await prepare();
  const before = present();
  let last: MomentAfter | null = null;
  const verdict = await play({
    handledAt,
    before,
    workerId: resolveCriticalTelemetryContext().workerId ?? null,
    async after() {
      last = { ...present(), nativeProjectId: await getNativeProjectionProjectId() };
      return last;
    },
  });
  const after: MomentAfter = last ?? { ...before, nativeProjectId: await getNativeProjectionProjectId() };
  const result = buildResult(request, handledAt, before, after, verdict);
  await persistResult(result);
  return result;
}

function buildResult(
  request: QaScenarioRequest,
  handledAt: number,
  before: Moment,
  after: MomentAfter,
  verdict: Verdict,
): QaScenarioResult {
  const { scenarioId, rawUrl, projectId, projectName } = request;
  const project = verdict.project ?? { id: projectId, name: projectName };
  return {
    scenarioId,
    status: verdict.isPassed ? 'pass' : 'fail',
    reason: verdict.reason,
    handledAt: verdict.handledAt ?? handledAt,
    appEnv: getAppEnv(),
    rawUrl,
    localSessionBefore: before.session,
    localSessionAfter: after.session,
    authorityBefore: before.authority,
    authorityAfter: after.authority,
    authorityConflicts: [...after.authority.conflicts],
    localPreserved: verdict.localPreserved ?? false,
    nativeProjectionProjectId: after.nativeProjectId,
    nativeProjectionPreserved: verdict.nativeProjectionPreserved ?? null,
    syntheticServerEntry: verdict.syntheticServerEntry ? { ...verdict.syntheticServerEntry } : null,
    requestedProjectId: project.id ?? null,
    requestedProjectName: project.name ?? null,
    ...verdict.findings,
  };
}

/** The record of a scenario that broke off. */
export async function buildErrorResult(request: QaScenarioRequest, reason: string): Promise<QaScenarioResult> {
  const now = { ...present(), nativeProjectId: await getNativeProjectionProjectId() };
  const findings = { checkInResult: null, diagnosticSummary: null, migrationProbe: null, repairResult: null };
  return buildResult(request, phoneTime.now(), now, now, refuse(reason, { findings }));
}
