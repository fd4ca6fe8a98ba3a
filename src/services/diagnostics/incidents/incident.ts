import { isRecord, trimmedOrNull } from '@/utils/plainData';
import type { DIAGNOSTICS_INCIDENT_SCHEMA_VERSION, DiagnosticsSnapshotDigest } from '../schemas';

/** For whom something was found. The session's generation plays no part: an incident outlives a sign-out. */
export interface IncidentOwner {
  companyId: string;
  workerId: string;
}

export type IncidentDigest = Partial<DiagnosticsSnapshotDigest>;
export type IncidentStatus = 'open' | 'resolved';
export type IncidentSeverity = 'medium' | 'high';

/** A condition that keeps a phone from its work. However often it is found again, it stays one incident. */
export interface DiagnosticsIncident {
  incidentId: string;
  /** Missing where nobody can be told of it: such an incident never leaves the phone. */
  captureOwner?: IncidentOwner;
  schemaVersion: typeof DIAGNOSTICS_INCIDENT_SCHEMA_VERSION;
  incidentKey: string;
  localIncidentKey: string;
  class: string;
  status: IncidentStatus;
  severity: IncidentSeverity;
  firstSeenAt: number;
  lastSeenAt: number;
  occurrences: number;
  latestReasonCode: string;
  latestSnapshotDigest: IncidentDigest | null;
  latestSessionId: string | null;
  deviceBuild: string;
  entityType: string;
  entityId: string;
  reasonCode: string;
  projectId: string | null;
  operationId: string | null;
  syncedAt: number | null;
  /** The office has not heard of its last change. */
  unsynced: boolean;
  occurrenceDigests: IncidentDigest[];
  reasonEvents: { ts: number; reasonCode: string; sessionId: string | null; event: string }[];
}

export interface IncidentCapture {
  captureOwner?: IncidentOwner | null;
  class: string;
  severity: IncidentSeverity;
  entityType: string;
  entityId: string;
  reasonCode: string;
  sessionId: string | null;
  snapshotDigest?: IncidentDigest | null;
  event?: string;
  projectId?: string | null;
  operationId?: string | null;
  /** Without one, an incident stays as it was. */
  status?: IncidentStatus;
}

export function normalizeDiagnosticsIncidentOwner(value: unknown): IncidentOwner | null {
  if (!isRecord(value)) return null;
  const companyId = trimmedOrNull(value.companyId);
  const workerId = trimmedOrNull(value.workerId);
  return companyId && workerId ? { companyId, workerId } : null;
}

/** One condition seen with two reasons makes two incidents. */
export function buildLocalIncidentKey(
  incident: Pick<IncidentCapture, 'class' | 'entityType' | 'entityId' | 'reasonCode' | 'projectId' | 'operationId'>,
): string {
  const { class: className, entityType, entityId, reasonCode, projectId, operationId } = incident;
  return [className, entityType, entityId, reasonCode, projectId ?? '', operationId ?? ''].join('::');
}
