import { useAuthStore } from '@/store/authStore';
import { trimmedOrNull } from '@/utils/plainData';
import type { OfflineSyncService } from './offlineSyncService';

/** The signed-in worker as far as known. */
export interface CriticalTelemetryContext {
  workerId?: string;
  companyId?: string;
  sessionGeneration?: number;
}

/** A worker or company id as owners are compared: trimmed, and null for a blank or anything but a text. */
export function normalizeWorkerScopeId(value: unknown): string | null {
  return trimmedOrNull(value);
}

export function resolveCriticalTelemetryContext(): CriticalTelemetryContext {
  try {
    const { user, workerId, sessionGeneration } = useAuthStore.getState();
    const worker = [workerId, user?.workerId, user?.id].map(normalizeWorkerScopeId).find((id) => id !== null);
    return {
      workerId: worker ?? undefined,
      companyId: normalizeWorkerScopeId(user?.companyId) ?? undefined,
      sessionGeneration: Number.isFinite(sessionGeneration) ? Math.trunc(sessionGeneration!) : undefined,
    };
  } catch {
    return {};
  }
}

export function getAuthenticatedWorkerId(engine: OfflineSyncService): string | null {
  return engine.resolveCriticalTelemetryContext().workerId ?? null;
}

export function getAuthenticatedCompanyId(engine: OfflineSyncService): string | null {
  return engine.resolveCriticalTelemetryContext().companyId ?? null;
}

export function getAuthenticatedSessionGeneration(engine: OfflineSyncService): number | null {
  return engine.resolveCriticalTelemetryContext().sessionGeneration ?? null;
}

/** The token that goes with the owner at this very moment. Read both together, before each row that is sent. */
export function readSessionToken(): string | null {
  try {
    return trimmedOrNull(useAuthStore.getState().sessionToken);
  } catch {
    return null;
  }
}

export function hasUsableServerSession(): boolean {
  try {
    const { sessionToken, needsReLogin } = useAuthStore.getState();
    return Boolean(sessionToken) && needsReLogin !== true;
  } catch {
    return false;
  }
}

export function setOnSessionError(engine: OfflineSyncService, callback: (() => void) | null): void {
  engine.onSessionErrorCallback = callback;
  if (callback && engine.pendingSessionErrorNotification) engine.notifySessionError();
}

/** Without anybody to tell, the error waits for the next one who asks to be told. */
export function notifySessionError(engine: OfflineSyncService): void {
  const callback = engine.onSessionErrorCallback;
  engine.pendingSessionErrorNotification = !callback;
  callback?.();
}
