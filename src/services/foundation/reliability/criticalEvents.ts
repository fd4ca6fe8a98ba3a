/*
 * Builds and arranges the entries of a journal of critical operations, without storing anything
 * itself. A report from the orchestrator is first put into the journal's terms by
 * describeReliabilityEvent, and createCriticalEvent then turns such an input into a complete,
 * redacted event. The other two functions work on lists of these events: one trims a list to its
 * limit, the other groups it into timelines by operation. They return new lists and leave the
 * given ones as they are.
 */
import { crypto } from '#platform/crypto';
import { redactSecretsDeep } from '@/config/redaction';
import { copyPlainRecord, type PlainRecord, toCode, toToken } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { ensureOperationId } from './operationId';
import type { ReliabilityEvent } from './vocabulary';

/**
 * The optional fields are undefined where the input had no usable token. A worker id " w1 " is
 * kept as "w1", while a company id of blanks becomes undefined and so vanishes from the stored
 * JSON.
 */
export interface CriticalOperationEvent {
  id: string;
  operationId: string;
  operationType: string;
  /** The backend function or component concerned, as namespace.function. */
  mutation: string;
  stage: string;
  /** "success", "failure" or "info". */
  outcome: string;
  errorCode?: string;
  fallbackStep?: string;
  workerId?: string;
  companyId?: string;
  projectId?: string;
  metadata: PlainRecord;
  timestamp: number;
  /** 1 once the upload has taken it. */
  synced: 0 | 1;
}

/**
 * Only the outcome is required, and it is taken over as given. createCriticalEvent fills or
 * normalises the rest.
 */
export interface CriticalEventInput {
  operationId?: string | null;
  operationType?: string | null;
  mutation?: string | null;
  stage?: string | null;
  outcome: string;
  errorCode?: string | null;
  fallbackStep?: string | null;
  workerId?: string | null;
  companyId?: string | null;
  projectId?: string | null;
  metadata?: PlainRecord | null;
  timestamp?: number | null;
}

export interface ReliabilityCaptureInput {
  event: ReliabilityEvent;
  mutation?: string | null;
  metadata?: PlainRecord | null;
  workerId?: string | null;
  companyId?: string | null;
  projectId?: string | null;
}

export interface OperationTimeline {
  operationId: string;
  operationType: string;
  startedAt: number;
  endedAt: number;
  fallbackChain: string[];
  stages: Pick<CriticalOperationEvent, 'timestamp' | 'stage' | 'outcome' | 'mutation' | 'errorCode' | 'fallbackStep'>[];
}

const MAX_EVENTS = 750;

const MUTATIONS_BY_TYPE: Readonly<Record<string, string>> = {
  checkin: 'timeEntries.checkIn',
  checkout: 'timeEntries.checkOut',
  sync_push: 'mobileSync.syncTimeEntry',
  sync_pull: 'mobileSync.pullData',
};

const normalizeOperationType = (type: unknown) => toCode(type, 40, 'sync_push');

/**
 * Keeps upper and lower case, because backend function names depend on it: " time entries.check In
 * " becomes "time_entries.check_In". Text that is blank or no string at all ends as
 * "mobile.unknown".
 */
function normalizeMutation(mutation: unknown): string {
  const text = typeof mutation === 'string' ? mutation : '';
  return text.trim().replace(/\s+/g, '_').slice(0, 120) || 'mobile.unknown';
}

export function createCriticalEvent(input: CriticalEventInput, context: PlainRecord): CriticalOperationEvent {
  // Needed before the event is built, because a replacement operation id is made from it:
  // "Tracking Health!" gives "tracking_health" and an id that begins with "op_tracking_health_".
  const operationType = normalizeOperationType(input.operationType);
  // A timestamp of 0 is a given time and stays; only null or undefined takes the phone's clock.
  const timestamp = input.timestamp ?? phoneTime.now();
  // Redaction runs over the finished event, so it covers the context and the caller's metadata
  // alike. Where both have the same metadata field, the caller's wins. The random part of the id
  // tells events of one millisecond apart.
  return redactSecretsDeep({
    id: `crit_evt_${timestamp}_${crypto.random().toString(36).slice(2, 8)}`,
    operationId: ensureOperationId(input.operationId, operationType),
    operationType,
    mutation: normalizeMutation(input.mutation),
    stage: toCode(input.stage, 80, 'unknown_stage'),
    outcome: input.outcome,
    errorCode: toToken(input.errorCode),
    fallbackStep: toToken(input.fallbackStep),
    workerId: toToken(input.workerId),
    companyId: toToken(input.companyId),
    projectId: toToken(input.projectId),
    metadata: { ...context, ...copyPlainRecord(input.metadata) },
    timestamp,
    synced: 0,
  });
}

/** What the orchestrator reports, in the terms of the journal. */
export function describeReliabilityEvent(input: ReliabilityCaptureInput): CriticalEventInput {
  const { event } = input;
  // The fields of the capture come last and win over those of the event itself.
  const metadata = { ...copyPlainRecord(event.metadata), ...copyPlainRecord(input.metadata) };
  // The own-property check keeps a type such as "constructor" from finding something that every
  // object inherits. An unlisted type such as "location_fix" becomes "mobile.location_fix" below.
  const knownMutation = Object.hasOwn(MUTATIONS_BY_TYPE, event.type) ? MUTATIONS_BY_TYPE[event.type] : undefined;
  // Any other stage, "fallback" for instance, is reported as "info".
  const outcomes: Partial<Record<string, string>> = { failed: 'failure', success: 'success' };
  // Without a project of its own, the capture takes the one in the merged metadata, where " p1 "
  // counts as "p1".
  return {
    operationId: event.operationId,
    operationType: event.type,
    mutation: input.mutation || knownMutation || `mobile.${normalizeOperationType(event.type)}`,
    stage: event.stage,
    outcome: outcomes[event.stage] ?? 'info',
    errorCode: event.errorCode,
    fallbackStep: event.fallbackStep,
    workerId: input.workerId,
    companyId: input.companyId,
    projectId: input.projectId || toToken(metadata.projectId),
    metadata,
    timestamp: event.timestamp,
  };
}

/** Makes room by dropping what has been uploaded, then what was captured first. */
export function keepWithinLimit(events: CriticalOperationEvent[]): CriticalOperationEvent[] {
  // The floor of zero matters for the slice at the end: 400 events would otherwise give -350, and
  // slice(-350) would throw away the oldest 50.
  let excess = Math.max(0, events.length - MAX_EVENTS);
  // Goes from the front, so the uploaded events that were captured earliest go first, and only as
  // many as needed.
  const kept = events.filter((event) => {
    const isDropped = excess > 0 && event.synced === 1;
    if (isDropped) excess -= 1;
    return !isDropped;
  });
  // What is still in excess was never uploaded and is cut from the front. With 751 events of which
  // one is uploaded, nothing is left to cut here; with none uploaded, the first one goes.
  return kept.slice(excess);
}

/** The operations with the newest events, each with its newest events, oldest of these first. */
export function buildTimelines(
  events: readonly CriticalOperationEvent[],
  operationLimit: number,
  perOperationLimit: number,
): OperationTimeline[] {
  // Sorts a copy, as sort works in place. The Set below keeps the first appearance of each id,
  // which puts the operations in the order of their newest events.
  const newestFirst = [...events].sort((a, b) => b.timestamp - a.timestamp);
  const operationIds = [...new Set(newestFirst.map((event) => event.operationId))].slice(0, operationLimit);
  return operationIds.map((operationId) => {
    const kept = events
      .filter((event) => event.operationId === operationId)
      .sort((a, b) => a.timestamp - b.timestamp)
      .slice(-perOperationLimit);
    // All figures come from the kept events alone. Of five events at times 1 to 5 with a limit of
    // 4, startedAt is 2, and fallback steps A, B, none, B, C give the chain B, C.
    return {
      operationId,
      operationType: kept[0]?.operationType ?? 'unknown',
      startedAt: kept[0]?.timestamp ?? 0,
      endedAt: kept.at(-1)?.timestamp ?? 0,
      fallbackChain: [...new Set(kept.flatMap((event) => toToken(event.fallbackStep) ?? []))],
      stages: kept.map(({ timestamp, stage, outcome, mutation, errorCode, fallbackStep }) => ({
        timestamp,
        stage,
        outcome,
        mutation,
        errorCode,
        fallbackStep,
      })),
    };
  });
}
