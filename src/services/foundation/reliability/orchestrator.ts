/*
 * Carries a request through attempts, waits and fallbacks to either a result or a rejected error.
 * Actions and waits go through outcomeOf, which turns a rejection into a value, so execute can
 * keep the last error and decide what comes next. The retry policy and the step order depend on
 * the operation type, while the error catalogue decides whether another attempt makes sense. Runs
 * on one instance share nothing but the sink, so they may overlap.
 */
import { crypto } from '#platform/crypto';
import { type PlainRecord, toText } from '@/utils/plainData';
import { phoneTime, timers } from '@/utils/time';
import { getErrorDescriptor, inferReliabilityErrorCode } from './errorCatalogue';
import { ensureOperationId } from './operationId';
import { type FallbackStepId, getFallbackGraph, getRetryPolicy, type RetryPolicy } from './retryPolicies';
import type { ReliabilityEvent, ReliabilityStage } from './vocabulary';

export interface OperationRequest<T> {
  type: string;
  operationId?: string;
  retryPolicy?: Partial<RetryPolicy>;
  metadata?: PlainRecord;
  primary: () => Promise<T>;
  /**
   * Step A is excluded because the primary action takes that place.
   */
  fallbacks?: Partial<Record<Exclude<FallbackStepId, 'A'>, () => Promise<T>>>;
  abortSignal?: AbortSignal;
}

export interface OperationResult<T> {
  value: T;
  operationId: string;
  /**
   * The real attempt number when the primary succeeds; after a fallback it is the policy's
   * maximum, even if the attempts ended early.
   */
  attempts: number;
  fallbackUsed?: FallbackStepId;
}

type Outcome<T> = { succeeded: true; value: T } | { succeeded: false; error: unknown };

async function outcomeOf<T>(action: () => Promise<T>): Promise<Outcome<T>> {
  try {
    // Awaiting inside the try also catches an action that throws before it returns a promise.
    return { succeeded: true, value: await action() };
  } catch (error) {
    return { succeeded: false, error };
  }
}

function createAbortError(): Error {
  const error = new Error('Operation aborted');
  error.name = 'AbortError';
  return error;
}

function isAbortError(error: unknown): boolean {
  // Goes by name, so abort errors of any class match, and a rejection with null or undefined is
  // tolerated.
  return (error as { name?: unknown } | null | undefined)?.name === 'AbortError';
}

function waitBetweenAttempts(delayMs: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    // A signal that has already aborted sends no new event, so without this check the wait would
    // run its full length.
    if (signal?.aborted) {
      reject(createAbortError());
      return;
    }
    const abort = () => {
      timers.clearTimeout(timer);
      reject(createAbortError());
    };
    const timer = timers.setTimeout(() => {
      // Otherwise each finished wait would leave a listener on a signal that may outlive the run.
      signal?.removeEventListener('abort', abort);
      resolve();
    }, delayMs);
    signal?.addEventListener('abort', abort, { once: true });
  });
}

function delayAfter(attempt: number, policy: RetryPolicy): number {
  // Doubles from the base up to the cap: a checkin waits 600, 1200 and 2400 ms after attempts 1, 2
  // and 3, before jitter.
  const delay = Math.min(policy.baseDelayMs * 2 ** (attempt - 1), policy.maxDelayMs);
  return delay + Math.floor(crypto.random() * policy.jitterMs);
}

/**
 * Runs one critical operation to its end: its primary action under the retry policy of its type, then the caller's
 * fallbacks in the order of the type's flow. Reports every stage to the sink, which must not throw.
 */
export class OperationOrchestrator {
  private readonly sink?: (event: ReliabilityEvent) => void;

  constructor(sink?: (event: ReliabilityEvent) => void) {
    this.sink = sink;
  }

  emit(event: ReliabilityEvent): void {
    this.sink?.(event);
  }

  /** Rejects with the last error, which then carries `operationId` and `errorCode`. */
  async execute<T>(request: OperationRequest<T>): Promise<OperationResult<T>> {
    const { type, metadata, abortSignal } = request;
    const operationId = ensureOperationId(request.operationId, type);
    const policy = { ...getRetryPolicy(type), ...heldFields(request.retryPolicy) };
    // The details are spread last, so a fallback's metadata replaces the request's own.
    const report = (stage: ReliabilityStage, attempt: number, details: Partial<ReliabilityEvent> = {}) =>
      this.emit({ operationId, type, stage, attempt, timestamp: phoneTime.now(), metadata, ...details });

    let lastError: unknown;
    report('start', 0);

    for (let attempt = 1; attempt <= policy.maxAttempts; attempt += 1) {
      // Checked before the first attempt too: a signal aborted beforehand yields "start" and
      // "failed" with no attempt between them.
      if (abortSignal?.aborted) {
        lastError = createAbortError();
        break;
      }
      report('attempt', attempt, { fallbackStep: 'A' });
      const outcome = await outcomeOf(request.primary);
      if (outcome.succeeded) {
        report('success', attempt, { fallbackStep: 'A' });
        return { value: outcome.value, operationId, attempts: attempt };
      }
      lastError = outcome.error;
      const isRetryable = getErrorDescriptor(inferReliabilityErrorCode(lastError)).retryable;
      // Leaving on the last attempt avoids a pointless wait before the fallbacks.
      if (isAbortError(lastError) || !isRetryable || attempt >= policy.maxAttempts) break;
      const wait = await outcomeOf(() => waitBetweenAttempts(delayAfter(attempt, policy), abortSignal));
      if (!wait.succeeded) {
        lastError = wait.error;
        break;
      }
    }

    // The type's flow sets the order, whatever the key order of the request's fallbacks.
    for (const step of getFallbackGraph(type)) {
      const action = step.id === 'A' ? undefined : request.fallbacks?.[step.id];
      if (!action) continue;
      if (abortSignal?.aborted) {
        lastError = createAbortError();
        break;
      }
      report('fallback', policy.maxAttempts, {
        fallbackStep: step.id,
        metadata: { ...metadata, fallbackAction: step.actionKey },
      });
      const outcome = await outcomeOf(action);
      if (outcome.succeeded) {
        report('success', policy.maxAttempts, { fallbackStep: step.id });
        return { value: outcome.value, operationId, attempts: policy.maxAttempts, fallbackUsed: step.id };
      }
      lastError = outcome.error;
      // An abort error here ends the run, whereas one thrown by the primary still lets the
      // fallbacks run unless the signal itself has aborted.
      if (isAbortError(lastError)) break;
    }

    const { code, retryable } = getErrorDescriptor(inferReliabilityErrorCode(lastError));
    report('failed', policy.maxAttempts, { errorCode: code, retryable });
    const error =
      lastError instanceof Error ? lastError : new Error(toText(lastError || 'Unknown reliability execution error'));
    // Adds the fields to the thrown error object itself when it is an Error, which keeps its
    // message, name and stack.
    throw Object.assign(error, { operationId, errorCode: code });
  }
}

/**
 * Drops undefined fields, since spreading them would blank out the type's own numbers. Zero is
 * kept.
 */
function heldFields(policy: Partial<RetryPolicy> = {}): Partial<RetryPolicy> {
  return Object.fromEntries(Object.entries(policy).filter(([, value]) => value !== undefined));
}

/** Without a sink: its events go nowhere. */
export const operationOrchestrator = new OperationOrchestrator();
