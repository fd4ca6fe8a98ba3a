/*
 * Joins what is known of the worker with the attendance mode settings, then boils the result down
 * to values that can be compared. The controller evaluates whenever it is shown new inputs and
 * watches the trigger list to tell when the native core needs configuring. A run of the
 * initialiser keeps the service signature and compares it between its steps, to notice settings
 * that changed meanwhile.
 */
import { getAutoMockLocationGateOverride } from '@/config/featureFlags';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import type { PontajConfigView } from '@/services/attendanceMode/pontajModeService';
import { buildStableSnapshotSignature } from '@/utils/stableSnapshotSignature';
import type { WorkerSchedule } from '@/utils/workerSchedule';
import { resolveSeamlessTrackingRuntimeConfig, type SeamlessRuntimeConfig } from '../seamlessRuntimeConfig';
import { type AssignmentScope, buildProjectScopeSignature, resolveAssignmentScope } from './assignmentScope';
import type { TrackingInputs } from './types';

/** What follows from everything that is known at one moment. */
export interface Evaluation extends TrackingInputs {
  runtime: SeamlessRuntimeConfig;
  assignment: AssignmentScope;
}

export function evaluate(inputs: TrackingInputs, serviceConfig: PontajConfigView): Evaluation {
  const runtime = resolveSeamlessTrackingRuntimeConfig({
    reactiveConfig: inputs.config,
    fallbackConfig: serviceConfig,
  });
  // The spread comes first because a run also passes in an earlier evaluation: its old runtime and
  // assignment must give way to the new ones.
  return { ...inputs, runtime, assignment: resolveAssignmentScope(inputs, serviceConfig, runtime.mode) };
}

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
  // A field counts as a change of schedule only if it is listed above. Positions are fixed and a
  // missing field reads as null, so the order of the schedule's own keys does not matter.
  return JSON.stringify(SCHEDULE_FIELDS.map((name) => fields[name] ?? null));
}

/** The server issues the same hours again and again. */
function describeRuntime({ privacyPolicy, privacyDutyStop: _, ...runtime }: SeamlessRuntimeConfig): string {
  // With issuedAt set to 0, policies issued at 1000 and 2000 but otherwise equal give the same
  // input. The duty stop is left out here and added in configurationTriggers.
  return buildStableSnapshotSignature({
    ...runtime,
    privacyPolicy: privacyPolicy && { ...privacyPolicy, issuedAt: 0 },
  });
}

/** Whom the native core serves, and how the office has him recorded. */
export function officeTriggers({ owner, config, bootstrap, runtime, assignment }: Evaluation): unknown[] {
  // The last two values are read from their services when the list is built, so a change there
  // shows up only at the next evaluation.
  return [
    owner.companyId,
    owner.workerId,
    owner.sessionGeneration,
    owner.hasToken,
    config?.runtimeConfigHydration,
    describeRuntime(runtime),
    buildProjectScopeSignature(assignment.projects),
    assignment.isAllProjectsFallback,
    assignment.isConfirmedEmpty,
    assignment.isAwaitingCount,
    describeSchedule(bootstrap.schedule),
    mobileConfigService.getOperationalConfig().maxShiftDurationMs,
    getAutoMockLocationGateOverride(),
  ];
}

/** The native core is configured anew when one of these changes, and never otherwise. */
export function configurationTriggers(evaluation: Evaluation): unknown[] {
  const { owner, runtime } = evaluation;
  return [...officeTriggers(evaluation), owner.hasConsent, buildStableSnapshotSignature(runtime.privacyDutyStop)];
}

/** Changes with everything in the attendance mode service from which the native core is configured. */
export function nativeRuntimeConfigSignature(config: PontajConfigView): string {
  // Only the service's own config goes in, so what the view holds cannot outdate a run.
  return buildStableSnapshotSignature({
    runtimeConfigHydration: config.runtimeConfigHydration,
    runtime: resolveSeamlessTrackingRuntimeConfig({ fallbackConfig: config }),
    strictAssignmentScopeForAutoAttendance: config.strictAssignmentScopeForAutoAttendance,
    assignmentScopeEmpty: config.assignmentScopeEmpty,
    assignmentScopeCount: config.assignmentScopeCount,
  });
}
