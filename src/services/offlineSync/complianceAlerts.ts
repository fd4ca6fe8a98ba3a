/*
 * Passes alerts about a check-in on to whoever can show them, and stores them for the company.
 * Both paths first put the raw input through the same normalization. Alerts for display go
 * straight to the registered callback, or wait on the engine until one is registered. Storing is
 * separate from showing, and its failures are not passed on to the caller.
 */
import type { ComplianceAlert } from '@/database/offlineV2';
import { sanitizePolicyAlert } from '@/database/offlineV2/store/policyViolations';
import { ensureOperationId } from '@/services/foundation/reliability/operationId';
import { type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import type { OfflineSyncService } from './offlineSyncService';

const MAX_WAITING_ALERTS = 8;

/** What the company's rules had to say about a check-in, and where it was said. */
export interface PolicyViolations {
  alerts: unknown;
  /** The signed-in worker's when absent. */
  companyId?: unknown;
  workerId: unknown;
  operationId?: unknown;
  projectId?: unknown;
  entryId?: unknown;
  sessionId?: unknown;
  source: string;
  complianceMode?: string | null;
  metadata?: PlainRecord;
}

/**
 * Anything but an array counts as no alerts. Entries that the sanitizer answers with null are left
 * out, and the rest keep their order.
 */
export function normalizeComplianceAlerts(value: unknown): ComplianceAlert[] {
  return Array.isArray(value) ? value.map(sanitizePolicyAlert).filter((alert) => alert !== null) : [];
}

/**
 * Two alerts with the same key count as one while they wait; `blockCheckIn` does not tell them
 * apart.
 */
function keyOf({ type, severity, title, message }: ComplianceAlert): string {
  return [type, severity, title, message].join(':');
}

/** Without a screen to show them, the last few wait for one. */
export function emitComplianceAlertsForUi(engine: OfflineSyncService, given: unknown): void {
  const alerts = engine.normalizeComplianceAlerts(given);
  if (alerts.length === 0) return;
  if (engine.onComplianceAlertsCallback) {
    // A callback that throws is logged and must not disturb the caller. These alerts do not join
    // the waiting list.
    try {
      engine.onComplianceAlertsCallback(alerts);
    } catch (error) {
      console.error('[OfflineSyncService] Compliance alerts could not be shown:', error);
    }
    return;
  }
  // A Map keeps a key's first position but its latest value: a, b and then a newer a become newer
  // a, b. With ten distinct alerts, the slice drops the first two.
  const waiting = new Map([...engine.pendingComplianceAlerts, ...alerts].map((alert) => [keyOf(alert), alert]));
  engine.pendingComplianceAlerts = [...waiting.values()].slice(-MAX_WAITING_ALERTS);
}

export function setOnComplianceAlerts(
  engine: OfflineSyncService,
  callback: ((alerts: ComplianceAlert[]) => void) | null,
): void {
  engine.onComplianceAlertsCallback = callback;
  const waiting = engine.pendingComplianceAlerts;
  if (!callback || waiting.length === 0) return;
  // Emptied before the call, so that a callback which registers again from within does not get the
  // same list twice. If it throws, the list is put back for the next registration.
  engine.pendingComplianceAlerts = [];
  try {
    callback(waiting);
  } catch {
    engine.pendingComplianceAlerts = waiting;
  }
}

/** Keeps alerts for the company's review. Answers how many are new; never rejects. */
export async function persistPolicyViolations(
  engine: OfflineSyncService,
  violations: PolicyViolations,
): Promise<number> {
  const store = engine.offlineV2Store;
  const alerts = engine.normalizeComplianceAlerts(violations.alerts);
  // A missing company falls back to the signed-in one. The worker has no such fallback, and
  // without one nothing is stored.
  const companyId = trimmedOrNull(violations.companyId) ?? engine.getAuthenticatedCompanyId();
  const workerId = trimmedOrNull(violations.workerId);
  if (!store || !companyId || !workerId || alerts.length === 0) return 0;
  const { operationId, projectId, entryId, sessionId, source, complianceMode, metadata } = violations;
  try {
    const { inserted } = await store.persistPolicyViolations({
      companyId,
      operationId: ensureOperationId(operationId, 'checkin'),
      workerId,
      projectId: trimmedOrNull(projectId),
      entryId: trimmedOrNull(entryId),
      sessionId: trimmedOrNull(sessionId),
      source,
      alerts,
      complianceMode,
      metadata,
    });
    return inserted;
  } catch {
    // A failed write answers 0 too, so callers cannot tell it from having nothing new to store.
    return 0;
  }
}
