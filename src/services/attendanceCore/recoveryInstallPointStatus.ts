/**
 * Checks the core's JSON text about the recovery status before the app uses it. The text is
 * bounded in length, parsed, then tested field by field, and a single failing test makes the whole
 * answer throw. The owner and the last complete point may be absent, but a point without an owner
 * is refused.
 */
const STATUSES = ['not_started', 'disabled', 'authorization_required', 'capturing', 'partial', 'complete'] as const;
const MAX_STATUS_LENGTH = 8192;
const REASON = /^recovery_[a-z_]{1,80}$/;
const OWNER_ID = /^[A-Za-z0-9_:-]{1,256}$/;
const SHA_256 = /^[0-9a-f]{64}$/;

export interface RecoveryInstallPointStatus {
  scope: 'server_inventory';
  localCoverage: 'not_assessed';
  status: (typeof STATUSES)[number];
  projectCount: number;
  lastVerifiedAt: number | null;
  newerDataPending: boolean;
  noProgress: boolean;
  reason: string | null;
  owner?: { companyId: string; workerId: string; installKeyId: string } | null;
  lastComplete?: { pointId: string; inventoryHash: string; verifiedAt: number } | null;
}

/**
 * The type test matters because RegExp.test turns its argument into text: null would become the
 * word "null" and pass as an owner id.
 */
const matches = (pattern: RegExp, value: unknown): boolean => typeof value === 'string' && pattern.test(value);

const isWhole = (value: unknown, least: number): boolean => Number.isSafeInteger(value) && (value as number) >= least;

/** The core's answer, passed on only when every part of it can be relied on. */
export function checkedInstallPointStatus(answer: unknown): RecoveryInstallPointStatus {
  if (typeof answer === 'string' && answer.length <= MAX_STATUS_LENGTH) {
    const status = JSON.parse(answer) as RecoveryInstallPointStatus | null;
    // Null is valid JSON, but isValid would throw a TypeError on destructuring it.
    if (status && isValid(status)) return status;
  }
  throw new Error('recovery_inventory_status_invalid');
}

/**
 * A last complete point must agree with the top-level time: with lastVerifiedAt 500, a verifiedAt
 * of 400 fails, and so does any point while lastVerifiedAt is null.
 */
function isValid({ owner, lastComplete, ...status }: RecoveryInstallPointStatus): boolean {
  return (
    status.scope === 'server_inventory' &&
    status.localCoverage === 'not_assessed' &&
    STATUSES.includes(status.status) &&
    isWhole(status.projectCount, 0) &&
    (status.lastVerifiedAt === null || isWhole(status.lastVerifiedAt, 1)) &&
    typeof status.newerDataPending === 'boolean' &&
    typeof status.noProgress === 'boolean' &&
    (status.reason === null || matches(REASON, status.reason)) &&
    (!isPresent(owner) ||
      [owner.companyId, owner.workerId, owner.installKeyId].every((value) => matches(OWNER_ID, value))) &&
    (!isPresent(lastComplete) ||
      (isPresent(owner) &&
        matches(SHA_256, lastComplete.pointId) &&
        matches(SHA_256, lastComplete.inventoryHash) &&
        isWhole(lastComplete.verifiedAt, 1) &&
        lastComplete.verifiedAt === status.lastVerifiedAt))
  );
}

function isPresent<T>(value: T | null | undefined): value is T {
  return value !== null && value !== undefined;
}
