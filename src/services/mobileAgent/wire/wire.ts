/*
 * Holds what the modules that talk to the backend share: the bounded calls to convex, the
 * session's signature on them, and the small checks for untyped answers. A call made through
 * callOf gets a token and the device id first, then on the production wire passes the online check
 * and the time limit. The checks either return a usable value or throw an error named after the
 * label they were given.
 */
import { withTokenOf } from '@/services/foundation/callAs';
import { networkLoss } from '@/services/foundation/callFailure';
import { type BackendArguments, convex } from '@/services/foundation/convex';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { withTimeLimit } from '@/utils/timeLimit';
import { PHONE_OFFLINE } from '../runtime/coordinator';
import type { MobileAgentSession } from '../runtime/transport';

type Call = (name: string, args: BackendArguments) => Promise<unknown>;

/** Functions are named "namespace:function". */
export type MobileAgentWire = Record<'query' | 'mutation' | 'action', Call>;

const CALL_LIMIT_MS = 30_000;

/** Without a connection the client waits for ever. It may still deliver a call that was given up; none does harm twice. */
const bounded =
  (kind: keyof MobileAgentWire): Call =>
  async (name, args) => {
    // Asked before the client gets the call, so an offline failure means that this call was not
    // handed over.
    if (!(await phoneIsOnline())) throw networkLoss(PHONE_OFFLINE, 'ENETDOWN');
    const silence = () => networkLoss('mobile_agent_call_timeout', 'ETIMEDOUT');
    return withTimeLimit(convex[kind](name, args), CALL_LIMIT_MS, silence);
  };

export const productionWire: MobileAgentWire = {
  query: bounded('query'),
  mutation: bounded('mutation'),
  action: bounded('action'),
};

export const controlPlane = (name: string) => `mobileAgentControlPlane:${name}`;

/** The same call as this worker, from this phone. */
export const callOf =
  (session: MobileAgentSession, call: Call): Call =>
  (name, args) =>
    withTokenOf(session, (sessionToken) => call(name, { sessionToken, deviceId: session.deviceId, ...args }));

/**
 * Lets a reader take members from any answer: null or a list gives undefined members, which then
 * fail under their own label.
 */
export const recordOrEmpty = (value: unknown): PlainRecord => (isRecord(value) ? value : {});

/**
 * The label 'cancelled_at' gives mobile_agent_cancelled_at_invalid.
 */
export const invalid = (label: string) => new Error(`mobile_agent_${label}_invalid`);

/** Trimmed. */
export function requiredText(value: unknown, label: string): string {
  const text = trimmedOrNull(value);
  if (text === null) throw invalid(label);
  return text;
}

/**
 * Only null and undefined count as absent. A value that is there but is not usable text throws
 * instead of passing as null.
 */
export const optionalText = (value: unknown, label: string) =>
  value === null || value === undefined ? null : requiredText(value, label);

/**
 * No conversion takes place, so the text '5' is refused, and so are 0, negative numbers and NaN.
 */
export const isInstant = (value: unknown): value is number => Number.isFinite(value) && (value as number) > 0;
