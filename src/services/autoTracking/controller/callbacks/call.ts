import type { WorkSite } from '#platform/attendanceCore';
import { resolveWorkSiteProjectId, resolveWorkSiteProjectName } from '@/services/attendanceCore/workSites';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import type { CheckInResult } from '@/services/timeTracking/timeTrackingService';
import type { BootstrapProject, ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import type { PlainRecord } from '@/utils/plainData';
import type { TrackingCommandResult } from '../../seamlessTimeTracking';
import type { Evaluation } from '../evaluation';
import { readTrackingOwner, type TrackingOwner } from '../owner';

/** What whoever asks for a check-in or check-out knows of it. */
export interface SeamlessCallbackContext {
  operationId?: string;
  triggerReason?: string;
  reconciliationMode?: string;
  /** "outside_schedule", or nothing that counts. */
  policyFlag?: string;
  policyBehavior?: string;
  supervisorReviewRequired?: boolean;
  decisionTimestampMs?: number;
  /** Written after the attendance was recorded: how far it fell back from the usual way. */
  persistenceFallbackStep?: string | null;
  persistenceNeedsReview?: boolean;
  persistenceFallbackReason?: string | null;
}

export type SeamlessCallbackResult = TrackingCommandResult;

/** What the callbacks of one controller share with it, over all its configurations. */
export interface CallbackHost {
  todayEntry(): ServerTimeEntry | null | undefined;
  refreshSeamlessState(): void;
  showError(message: string): void;
  startClassificationForwarding(): void;
  stopClassificationForwarding(): void;
  /** A check-in was recorded here that no server answer has confirmed. */
  hasLocalCheckIn: boolean;
  isCheckInSubmitting: boolean;
  isCheckOutSubmitting: boolean;
}

export interface CallbackScope {
  host: CallbackHost;
  /** As the native core was configured. */
  evaluation: Evaluation;
}

type Outcome = 'info' | 'success' | 'failure';

/** One question to a callback: about which site, for whom, and under which name it is told of. */
export interface Call extends CallbackScope {
  site: WorkSite;
  projectId: string;
  projectName: string;
  /** Of the moment, not of the configuration: the worker may have signed in anew since. */
  owner: TrackingOwner;
  workerId: string | null;
  operationId: string;
  report(stage: string, outcome: Outcome, errorCode?: string | null, metadata?: PlainRecord): void;
}

type CallbackName = 'onAutoCheckIn' | 'onManualCheckIn' | 'onAutoCheckOut';

export function beginCall(
  scope: CallbackScope,
  name: CallbackName,
  site: WorkSite,
  context: SeamlessCallbackContext,
): Call {
  const signedIn = readTrackingOwner();
  const owner = signedIn.workerId ? signedIn : scope.evaluation.owner;
  const { workerId, companyId } = owner;
  const operationType = name === 'onAutoCheckOut' ? 'checkout' : 'checkin';
  const projectId = resolveWorkSiteProjectId(site) ?? site.id;
  const operationId = context.operationId ?? generateOperationId(operationType);
  return {
    ...scope,
    site,
    projectId,
    projectName: resolveWorkSiteProjectName(site) ?? site.name,
    owner,
    workerId,
    operationId,
    report(stage, outcome, errorCode, metadata) {
      const mutation = `useSeamlessTracking.${name}`;
      const event = { operationId, operationType, mutation, stage, outcome, errorCode, workerId, projectId, metadata };
      criticalOperationTelemetryService.captureEvent({ ...event, companyId }).catch(() => undefined);
    },
  };
}

export const PERSISTED: SeamlessCallbackResult = { success: true, accepted: true, persisted: true };

export function refused(error: string): SeamlessCallbackResult {
  return { success: false, accepted: false, persisted: false, error };
}

export function noteFallback(context: SeamlessCallbackContext, result: CheckInResult): void {
  context.persistenceFallbackStep = result.fallbackStep ?? null;
  context.persistenceNeedsReview = result.needsReview === true;
  context.persistenceFallbackReason = result.fallbackReason ?? null;
}

/** Work that the attendance does not depend on. */
export async function ignoringFailure(work: () => unknown): Promise<void> {
  try {
    await work();
  } catch {
    // Told elsewhere, or made up for by the next synchronisation.
  }
}

export const findProject = ({ evaluation }: CallbackScope, projectId: string): BootstrapProject | undefined =>
  evaluation.assignment.projects.find(({ _id }) => _id === projectId);

export const isOpen = (entry: ServerTimeEntry | null | undefined): entry is ServerTimeEntry =>
  Boolean(entry) && !entry?.checkOut;
