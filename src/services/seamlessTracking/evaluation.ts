/*
 * Works out the tracking setup that follows from the current inputs, and reduces it to plain
 * values by which a change can be noticed. evaluate adds the runtime configuration and the
 * assignment scope to the inputs, and configurationTriggers takes that result apart into a list.
 * nativeRuntimeConfigSignature stands beside this path: it needs no evaluation and signs what the
 * service configuration gives by itself.
 */
import { buildStableSnapshotSignature } from '../../utils/stableSnapshotSignature';
import type { WorkerSchedule } from '../../utils/workerSchedule';
import { buildWorkSiteRuntimeCandidateKey } from '../attendanceCore/workSites';
import { buildRuntimeLifecycleFingerprint } from '../pontajConfigBuilder';
import type { PontajConfigView } from '../pontajModeService';
import { resolveSeamlessTrackingRuntimeConfig, type SeamlessRuntimeConfig } from '../seamlessRuntimeConfig';
import { type AssignmentScope, buildProjectScopeSignature, resolveAssignmentScope } from './assignmentScope';
import { wholeGeneration } from './owner';
import { CORE_TIMING } from './timing';
import type { TrackingInputs } from './types';

/** What follows from everything that is known at one moment. */
export interface Evaluation extends TrackingInputs {
  runtime: SeamlessRuntimeConfig;
  assignment: AssignmentScope;
}

export function evaluate(inputs: TrackingInputs, serviceConfig: PontajConfigView): Evaluation {
  // The runtime has to be resolved first, because its mode decides how the assignment scope is
  // resolved in the return below.
  const runtime = resolveSeamlessTrackingRuntimeConfig({
    reactiveConfig: inputs.config,
    fallbackConfig: serviceConfig,
  });
  return { ...inputs, runtime, assignment: resolveAssignmentScope(inputs, serviceConfig, runtime.mode) };
}

/**
 * Sorting makes the order of the sites irrelevant: b for p1 and a without a target give
 * "a:none|b:p1" either way round. The sort works on the mapped copy, so the snapshot keeps its
 * order. A site without a ready key must have both candidateId and role.
 */
function describeSites({ siteSnapshot }: SeamlessRuntimeConfig): string {
  const sites = (siteSnapshot ?? []).map((site) => {
    const key = site.runtimeCandidateKey ?? buildWorkSiteRuntimeCandidateKey(site.candidateId!, site.role!);
    return `${key}:${site.targetProjectId ?? 'none'}`;
  });
  return sites.sort().join('|') || 'no-runtime-sites';
}

/**
 * A schedule field that is not named here can change without the description changing. The values
 * are written by position, without their names.
 */
const SCHEDULE_FIELDS = [
  'source',
  'datedPlan',
  'scheduleType',
  'fixedStartTime',
  'fixedEndTime',
  'fixedDays',
  'weeklySchedule',
  'projectId',
  'timeZone',
  'startToleranceMinutes',
  'endToleranceMinutes',
  'homeSuppressionBeforeStart',
  'homeSiteIds',
];

function describeSchedule(schedule: WorkerSchedule | null | undefined): string {
  if (!schedule) return 'none';
  const fields = schedule as Record<string, unknown>;
  // A field that is absent and one that is null read the same. Nested values are written in the
  // order of their own keys, so another key order counts as a change.
  return JSON.stringify(SCHEDULE_FIELDS.map((name) => fields[name] ?? null));
}

/**
 * Without a policy the spread adds nothing, and the signature covers the duty stop alone.
 */
function describePrivacy({ privacyPolicy, privacyDutyStop: dutyStop }: SeamlessRuntimeConfig): string {
  // The server issues the same policy again and again.
  return buildStableSnapshotSignature({ ...(privacyPolicy && { ...privacyPolicy, issuedAt: 0 }), dutyStop });
}

/** The native core is configured anew when one of these changes, and never otherwise. */
export function configurationTriggers({ owner, config, bootstrap, runtime, assignment }: Evaluation): unknown[] {
  // The values carry no names, so two lists can only be compared place by place. Sites, privacy
  // and schedule go in as text, since a new object with the same content would otherwise look
  // different.
  return [
    owner.companyId,
    owner.workerId,
    owner.sessionGeneration,
    owner.sessionToken,
    owner.hasTrackingConsent,
    owner.trackingConsentAccepted,
    config?.runtimeConfigHydration,
    runtime.mode,
    runtime.canSelfClock,
    runtime.requiresSupervisorApproval,
    describeSites(runtime),
    buildRuntimeLifecycleFingerprint({
      workerId: owner.workerId,
      sessionGeneration: wholeGeneration(owner),
      automationLifecycle: runtime.automationLifecycle,
      siteSnapshot: runtime.siteSnapshot,
      timingFingerprintParts: [...Object.values(CORE_TIMING), runtime.sameSiteBreakGraceMs],
    }),
    describePrivacy(runtime),
    buildProjectScopeSignature(assignment.projects),
    assignment.isAllProjectsFallback,
    assignment.isConfirmedEmpty,
    assignment.isAwaitingCount,
    describeSchedule(bootstrap.schedule),
  ];
}

/** Changes with everything in the attendance mode service from which the native core is configured. */
export function nativeRuntimeConfigSignature(config: PontajConfigView): string {
  return buildStableSnapshotSignature({
    runtimeConfigHydration: config.runtimeConfigHydration,
    runtime: resolveSeamlessTrackingRuntimeConfig({ fallbackConfig: config }),
    strictAssignmentScopeForAutoAttendance: config.strictAssignmentScopeForAutoAttendance,
    assignmentScopeEmpty: config.assignmentScopeEmpty,
    assignmentScopeCount: config.assignmentScopeCount,
  });
}
