import type { AttendancePrivacyInterval, PrivacySensingPermission } from '#platform/attendanceCore';
import { attempt } from '@/utils/attempt';
import { finiteOrNull, isRecord } from '@/utils/plainData';
import type { AttendancePrivacyRequest } from '../privacyPolicy';

/** They say when the core looked, not what it decided. */
const EVALUATION_TIMES = ['evaluatedAt', 'evaluatedElapsedMs'];

function isSameDecision(one: PrivacySensingPermission | null, other: PrivacySensingPermission | null): boolean {
  if (!one || !other) return one === other;
  const fields = new Set([...Object.keys(one), ...Object.keys(other)]);
  for (const field of EVALUATION_TIMES) fields.delete(field);
  return [...fields].every(
    (field) => field in one && field in other && Object.is(Reflect.get(one, field), Reflect.get(other, field)),
  );
}

/** The native core's latest decision, and who wants to know when it changes. */
class HeldSensingPermission {
  readonly listeners = new Set<() => void>();
  private held: PrivacySensingPermission | null = null;
  private latestElapsedMs = -1;

  accept(value: unknown): void {
    const permission = isRecord(value) ? ({ ...value } as PrivacySensingPermission) : null;
    const elapsedMs = finiteOrNull(permission?.evaluatedElapsedMs);
    if (elapsedMs !== null) {
      // Delivered late: a newer evaluation is already known.
      if (elapsedMs < this.latestElapsedMs) return;
      this.latestElapsedMs = elapsedMs;
    }
    const earlier = this.held;
    this.held = permission;
    if (isSameDecision(earlier, permission)) return;
    for (const listener of [...this.listeners]) attempt(listener);
  }

  of(owner: { companyId: string; workerId: string }): PrivacySensingPermission | null {
    const { held } = this;
    return held?.companyId === owner.companyId && held.workerId === owner.workerId ? held : null;
  }
}

export const nativeSensingPermission = new HeldSensingPermission();

/** When the permission ends at the latest; an end that the core left out sets no bound. */
export function endOf({ cutoffAt, endTsUtc }: PrivacySensingPermission): number {
  return Math.min(finiteOrNull(cutoffAt) ?? Infinity, finiteOrNull(endTsUtc) ?? Infinity);
}

/** Does the core forbid what the policy on the phone allows? Its word only counts under the same policy. */
export function isVetoed(
  permission: PrivacySensingPermission,
  request: AttendancePrivacyRequest,
  interval: AttendancePrivacyInterval,
  policyRevision: unknown,
): boolean {
  const { allowed, projectId } = permission;
  const concerns = projectId === (request.projectId || interval.projectId) || (allowed === false && !projectId);
  if (!concerns || permission.policyRevision !== policyRevision) return false;
  return allowed !== true || request.at >= endOf(permission);
}

/** A native permission names the sign-in for which it was given. */
export function isPermissionOfSession(
  permission: PrivacySensingPermission,
  companyId: string | null,
  workerId: string | null,
  sessionGeneration: number | null,
): boolean {
  const { generation } = permission;
  return typeof generation === 'string' && generation.startsWith(`${companyId}|${workerId}|${sessionGeneration}|`);
}
