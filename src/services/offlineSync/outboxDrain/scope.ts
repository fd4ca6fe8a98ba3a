import type { OutboxRowV2 } from '@/database/offlineV2';
import type { SignIn } from '@/store/signedIn';
import { finiteOrNull, type PlainRecord } from '@/utils/plainData';
import { type EffectiveOwner, resolveEffectiveOwner } from '../receiptWire';

/** Whose operation a row is, as it was captured. */
export interface RowIdentity extends EffectiveOwner {
  /** Of the payload, else of the row. */
  sessionGeneration: number | null;
  payloadGeneration: number | null;
}

export function identifyRow(row: OutboxRowV2, payload: PlainRecord): RowIdentity {
  const given = finiteOrNull(payload.session_generation) ?? finiteOrNull(payload.sessionGeneration);
  const payloadGeneration = given === null ? null : Math.trunc(given);
  return {
    ...resolveEffectiveOwner(row, payload),
    payloadGeneration,
    sessionGeneration: payloadGeneration ?? row.sessionGeneration ?? null,
  };
}

interface Scope {
  row: OutboxRowV2;
  identity: RowIdentity;
  signedIn: SignIn;
}

function isWorker({ identity, signedIn }: Scope): boolean {
  return signedIn.workerId !== null && signedIn.workerId === identity.effectiveWorkerId;
}

function isCompany({ identity, signedIn }: Scope): boolean {
  return signedIn.companyId !== null && signedIn.companyId === identity.effectiveCompanyId;
}

/**
 * In this order: what the row says of itself, then whose it is, then of which sign-in. The server decides about an
 * earlier sign-in of the same worker; the sign-in of somebody else never lends its token.
 */
const CHECKS: readonly [problem: string, fails: (scope: Scope) => boolean][] = [
  [
    'SYNC_SCOPE:worker_mismatch',
    ({ row, identity }) => Boolean(row.workerId) && row.workerId !== identity.effectiveWorkerId,
  ],
  [
    'SYNC_SCOPE:company_mismatch',
    ({ row, identity }) => Boolean(row.companyId) && row.companyId !== identity.effectiveCompanyId,
  ],
  ['SYNC_SCOPE:worker_missing', ({ identity, signedIn }) => Boolean(signedIn.workerId) && !identity.effectiveWorkerId],
  ['SYNC_SCOPE:worker_mismatch', (scope) => Boolean(scope.signedIn.workerId) && !isWorker(scope)],
  [
    'SYNC_SCOPE:company_missing',
    ({ identity, signedIn }) => Boolean(signedIn.companyId) && !identity.effectiveCompanyId,
  ],
  ['SYNC_SCOPE:company_mismatch', (scope) => Boolean(scope.signedIn.companyId) && !isCompany(scope)],
  [
    'SYNC_SCOPE:session_generation_missing',
    (scope) =>
      scope.signedIn.sessionGeneration !== null &&
      scope.identity.sessionGeneration === null &&
      !(isWorker(scope) && (!scope.signedIn.companyId || isCompany(scope))),
  ],
  [
    'SYNC_SCOPE:session_generation_mismatch',
    (scope) => {
      const { row, identity, signedIn } = scope;
      const { payloadGeneration, sessionGeneration } = identity;
      const contradicts =
        row.sessionGeneration !== null && payloadGeneration !== null && row.sessionGeneration !== payloadGeneration;
      const isOfOtherSignIn =
        signedIn.sessionGeneration !== null &&
        sessionGeneration !== null &&
        sessionGeneration !== signedIn.sessionGeneration;
      return contradicts || (isOfOtherSignIn && !(isWorker(scope) && isCompany(scope)));
    },
  ],
];

/** Why a row must not go out under the present session; null when it may. */
export function findScopeProblem(row: OutboxRowV2, identity: RowIdentity, signedIn: SignIn): string | null {
  return CHECKS.find(([, fails]) => fails({ row, identity, signedIn }))?.[0] ?? null;
}

/** A sound row whose worker is simply not the one who is signed in. */
export function isOfAnotherWorker(row: OutboxRowV2, identity: RowIdentity, signedIn: SignIn): boolean {
  return (
    findScopeProblem(row, identity, signedIn) === 'SYNC_SCOPE:worker_mismatch' &&
    row.workerId === identity.effectiveWorkerId
  );
}
