/*
 * Decides what a failed send of a safety report means: wait for a session, try again, or leave it
 * to a person. The error's message and data are joined into one text and matched against an
 * ordered list of patterns, and whatever matches none is retried. The same joined text serves the
 * caller as the stored message.
 */
import { wasUnheard } from '@/services/foundation/callFailure';
import { attempt } from '@/utils/attempt';
import { errorText } from '@/utils/errorText';

export interface SendErrorClass {
  kind: 'blocked_auth' | 'retry' | 'review';
  code: string;
}

const RETRY: SendErrorClass = { kind: 'retry', code: 'network_unknown' };
const review = (code: string): SendErrorClass => ({ kind: 'review', code });

/** The first match counts: what may be the doing of the network or of an ended session is never given up. */
const CLASSES: [RegExp, SendErrorClass][] = [
  [/invalid worker session|unauthorized|session expired/, { kind: 'blocked_auth', code: 'blocked_auth' }],
  [/network|fetch|timeout|connection|offline|websocket/, RETRY],
  [/identity_conflict|operation_collision/, review('identity_conflict')],
  [/semantic_conflict/, review('semantic_conflict')],
  [/worker not found/, review('worker_unavailable')],
  [/project not found|project not assigned/, review('project_unavailable')],
  [/invalid incident location/, review('invalid_location')],
  [/safety_report_v2_identity_invalid/, review('identity_invalid')],
  [/safety_report_v2_occurred_at_invalid/, review('occurred_at_invalid')],
  [/safety_report_v2_payload_invalid/, review('payload_invalid')],
];

export function failureText(error: unknown): string {
  if (error === null || error === undefined) return 'unknown_safety_error';
  // Data that is absent stringifies to undefined and adds nothing to the text.
  const data = attempt(() => JSON.stringify((error as { data?: unknown }).data));
  return `${errorText(error)} ${data ?? ''}`.trim();
}

export function classifySafetyIncidentSendError(error: unknown): SendErrorClass {
  if (wasUnheard(error)) return RETRY;
  // The patterns are written in lower case, so the text has to be as well.
  const text = failureText(error).toLowerCase();
  return CLASSES.find(([pattern]) => pattern.test(text))?.[1] ?? RETRY;
}

/**
 * Waits 30 s after the first failure, then 60, 120, 240 and 480 s, and 15 minutes from there on.
 */
export const backOffMs = (earlierFailures: number) => Math.min(900_000, 30_000 * 2 ** Math.min(5, earlierFailures));
