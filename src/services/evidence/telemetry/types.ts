import type { CompleteSession } from '@/store/signedIn';

// What the uploads read of the diagnostics, which hand their service over at the start of the application.

export interface RuntimeSyncSummary {
  queueDepth?: number;
  failedItems?: number;
  pendingAttendanceOutboxDepth?: number;
  syncTruthCode?: 'online' | 'offline';
}

type Members<Known> = { [Name in keyof Known]?: Known[Name] | null };

/** A snapshot is uploaded whole; these members decide whether it says anything new. */
export type ReportedRuntimeHealth = Members<{
  permissions: Members<{
    foregroundGranted: boolean;
    backgroundGranted: boolean;
    preciseGranted: boolean;
    trackingConsentAccepted: boolean;
  }>;
  servicesEnabled: boolean;
  providerRuntime: Members<{
    batteryRestricted: boolean;
    batteryOptimizationRisk: boolean;
    allowlistState: string;
    backgroundRestrictionState: string;
    degradedOfflineModeActive: boolean;
    lastLocationAgeMs: number;
  }>;
  nativeProjection: Members<{ blockingReasonCode: string }>;
  foregroundServiceStartFailed: boolean;
  sync: Members<{
    failedItems: number;
    nativeOutboxStale: boolean;
    pendingAttendanceOutboxDepth: number;
    pendingDecisionEvidenceDepth: number;
    pendingDiagnosticsDepth: number;
  }>;
  summaryHash: string;
  sloEligibility: Members<{ eligible: boolean }>;
  decisionDeadlineWake: object;
  rebootRecovery: object;
  nativeRuntimeCounterObservation: object;
}>;

export interface IncidentOwner {
  companyId: string;
  workerId: string;
}

export interface UnsyncedIncidents {
  /** Uploaded whole. */
  envelopes: { incident: { localIncidentKey: string } }[];
  localIncidentKeys: string[];
}

export interface IncidentMarkOptions {
  /** Each incident's JSON as it was sent, by its key: one that changed since stays unsent. */
  expectedSnapshots: Record<string, string>;
  /** Whether the worker who sent them is still signed in. */
  isScopeCurrent(): boolean;
  owner: IncidentOwner;
}

export interface DiagnosticsSource {
  getRuntimeHealthSnapshot(summary: RuntimeSyncSummary, scope: CompleteSession): Promise<ReportedRuntimeHealth>;
  getUnsyncedEnvelopes(limit: number, owner: IncidentOwner): Promise<UnsyncedIncidents>;
  markSynced(localIncidentKeys: string[], options: IncidentMarkOptions): Promise<unknown>;
}
