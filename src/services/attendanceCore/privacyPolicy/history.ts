import type { AttendancePrivacyPolicy } from '#platform/attendanceCore';
import { MAX_ENTRIES, normalizeAttendancePrivacyPolicy } from './normalize';

/** Newest first, each interval only in the newest policy that holds it; made one by one, as far as the reader goes. */
export function* retainedPolicies(
  history: unknown,
  newer: readonly unknown[] = [],
): Generator<AttendancePrivacyPolicy> {
  const candidates = [...newer, ...(Array.isArray(history) ? history.slice(0, MAX_ENTRIES) : [])];
  const seen = new Set<string>();
  for (const candidate of candidates) {
    if (seen.size === MAX_ENTRIES) return;
    const policy = normalizeAttendancePrivacyPolicy(candidate);
    if (!policy) continue;
    const intervals = policy.intervals.filter((interval) => {
      const identity = JSON.stringify([policy.companyId, policy.workerId, policy.localOnly === true, interval]);
      if (seen.has(identity) || seen.size === MAX_ENTRIES) return false;
      seen.add(identity);
      return true;
    });
    if (intervals.length > 0) yield { ...policy, intervals };
  }
}

export function retainAttendancePrivacyHistory(history: unknown, ...newer: unknown[]): AttendancePrivacyPolicy[] {
  return [...retainedPolicies(history, newer)];
}

/** True when two policies grant the same, whenever each was issued. */
export function sameAttendancePrivacyGrant(one: unknown, other: unknown): boolean {
  return grantText(one) === grantText(other);
}

function grantText(value: unknown): string | null {
  const policy = normalizeAttendancePrivacyPolicy(value);
  return policy && JSON.stringify({ ...policy, issuedAt: 0 });
}
