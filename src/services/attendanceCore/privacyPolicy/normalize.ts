/*
 * Turns policies and duty stops of unknown origin into typed values, or into null when anything in
 * them doesn't hold. Nothing is repaired: a policy is read from the top down, and one bad interval
 * or rule rejects all of it. The result is built anew from the known fields in a fixed order, on
 * which the comparison by JSON text in the history code depends. Results for policies are
 * remembered per object.
 */
import type {
  AttendanceContinuationRule,
  AttendancePrivacyDutyStop,
  AttendancePrivacyInterval,
  AttendancePrivacyPolicy,
} from '#platform/attendanceCore';
import { isFilled, isRecord } from '@/utils/plainData';

/** Of intervals and of rules in a policy, and of intervals in a whole history. */
export const MAX_ENTRIES = 1024;

function isAbsentOrText(value: unknown): value is string | undefined {
  return value === undefined || isFilled(value);
}

/** Whole epoch milliseconds. */
export function isInstant(value: unknown): value is number {
  // Zero, negative numbers, fractions and numbers beyond the safe range are refused.
  return Number.isSafeInteger(value) && (value as number) >= 1;
}

function normalizeInterval(value: unknown): AttendancePrivacyInterval | null {
  if (!isRecord(value)) return null;
  const { id, dutyId, projectId, startTsUtc, endTsUtc, source, continuationOperationId } = value;
  if (!isFilled(id) || !isAbsentOrText(dutyId) || !isFilled(projectId)) return null;
  // The end must lie after the start, so an empty interval is refused as well.
  if (!isInstant(startTsUtc) || !isInstant(endTsUtc) || endTsUtc <= startTsUtc) return null;
  if (source !== 'published_schedule' && source !== 'authorized_extension') return null;
  if (!isAbsentOrText(continuationOperationId)) return null;
  // Only an extension may name the operation that continued it, though it can do without one.
  if (continuationOperationId && source !== 'authorized_extension') return null;
  // Optional fields are left out and not set to undefined, so the object has just the keys that
  // carry a value.
  return {
    id,
    ...(dutyId ? { dutyId } : {}),
    projectId,
    startTsUtc,
    endTsUtc,
    source,
    ...(continuationOperationId ? { continuationOperationId } : {}),
  };
}

function normalizeRule(value: unknown, validUntil: number): AttendanceContinuationRule | null {
  if (!isRecord(value)) return null;
  const { ruleReceiptId, ruleRevision, dutyId, projectId, baseIntervalId } = value;
  const { baseEndTsUtc, earliestConfirmationTsUtc, maxEndTsUtc } = value;
  if (!isFilled(ruleReceiptId) || !isFilled(ruleRevision) || !isFilled(dutyId)) return null;
  if (!isFilled(projectId) || !isFilled(baseIntervalId)) return null;
  if (!isInstant(baseEndTsUtc) || !isInstant(earliestConfirmationTsUtc) || !isInstant(maxEndTsUtc)) return null;
  // The confirmation may open at the latest when the base interval ends, the extension must add
  // time, and it can't outlast the policy. With a base end at 13:00, a confirmation from 12:00 and
  // a maximum of 15:00 hold if the policy runs until 15:00 or longer.
  if (earliestConfirmationTsUtc > baseEndTsUtc || baseEndTsUtc >= maxEndTsUtc || maxEndTsUtc > validUntil) return null;
  return {
    ruleReceiptId,
    ruleRevision,
    dutyId,
    projectId,
    baseIntervalId,
    baseEndTsUtc,
    earliestConfirmationTsUtc,
    maxEndTsUtc,
  };
}

/** All entries, or null: one bad entry makes the whole list unusable. */
function normalizeEntries<T>(value: unknown, normalize: (entry: unknown) => T | null): T[] | null {
  // The length is checked first, so an oversized list is refused without reading its entries.
  if (!Array.isArray(value) || value.length > MAX_ENTRIES) return null;
  const entries: T[] = [];
  for (const entry of value) {
    const normalized = normalize(entry);
    if (!normalized) return null;
    entries.push(normalized);
  }
  return entries;
}

/** The policy with nothing but the known fields, always in the same order; null for one that can't be relied on. */
export function normalizeAttendancePrivacyPolicy(value: unknown): AttendancePrivacyPolicy | null {
  if (!isRecord(value)) return null;
  // Asks with has, because null is a remembered answer too: an unusable policy is not read again.
  // The key is the object itself, so a later change to it goes unnoticed, and an equal copy is
  // read afresh. All callers with the same object share one result and must not change it.
  if (!normalizedPolicies.has(value)) normalizedPolicies.set(value, readPolicy(value));
  return normalizedPolicies.get(value) ?? null;
}

/** Every sensor reading asks. A policy is replaced as a whole, never changed. */
const normalizedPolicies = new WeakMap<object, AttendancePrivacyPolicy | null>();

function readPolicy(value: Record<string, unknown>): AttendancePrivacyPolicy | null {
  if (value.version !== 1 || value.purpose !== 'attendance_only') return null;
  const { companyId, workerId, revision, issuedAt, validUntil } = value;
  if (!isFilled(companyId) || !isFilled(workerId) || !isFilled(revision)) return null;
  if (!isInstant(issuedAt) || !isInstant(validUntil) || validUntil <= issuedAt) return null;

  const intervals = normalizeEntries(value.intervals, normalizeInterval);
  // No rules and an empty list of rules are different policies: the key appears in the result only
  // if it was there. A null in its place is no list and rejects the policy.
  const hasRules = value.continuationRules !== undefined;
  const rules = hasRules ? normalizeEntries(value.continuationRules, (rule) => normalizeRule(rule, validUntil)) : [];
  if (!intervals || !rules) return null;

  return {
    version: 1,
    purpose: 'attendance_only',
    companyId,
    workerId,
    revision,
    issuedAt,
    validUntil,
    ...(value.localOnly === true ? { localOnly: true } : {}),
    intervals,
    ...(hasRules ? { continuationRules: rules } : {}),
  };
}

export function normalizeAttendancePrivacyDutyStop(value: unknown): AttendancePrivacyDutyStop | null {
  if (!isRecord(value)) return null;
  const { companyId, workerId, dutyId, stoppedAt } = value;
  if (!isFilled(companyId) || !isFilled(workerId) || !isInstant(stoppedAt)) return null;
  // A null duty must be stated; if the field is missing, the stop is refused.
  return dutyId === null || isFilled(dutyId) ? { companyId, workerId, dutyId, stoppedAt } : null;
}
