import { useAuthStore } from '@/store/authStore';
import { type CapturedSession, captureSession, hasUsableSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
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
  const session = attempt(captureSession);
  return {
    workerId: session?.workerId ?? undefined,
    companyId: session?.companyId ?? undefined,
    sessionGeneration: session?.sessionGeneration ?? undefined,
  };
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

export function hasUsableServerSession(): boolean {
  return attempt(() => hasUsableSession()) ?? false;
}

export function setOnSessionError(engine: OfflineSyncService, callback: (() => void) | null): void {
  engine.onSessionErrorCallback = callback;
  tellOfRefusedSession(engine);
}

/** Without anybody to tell, it waits for the next one who asks to be told. */
export function notifySessionError(engine: OfflineSyncService, session: CapturedSession = captureSession()): void {
  engine.refusedSession = session;
  tellOfRefusedSession(engine);
}

/** Whoever has signed in since has nothing to do with it. Whether the session has ended is for the refresh to say. */
function tellOfRefusedSession(engine: OfflineSyncService): void {
  const { onSessionErrorCallback: tell, refusedSession } = engine;
  if (!tell || !refusedSession) return;
  engine.refusedSession = null;
  const hasEnded = useAuthStore.getState().authValidationStatus === 'needs_relogin';
  if (refusedSession.isCurrent() && hasEnded) tell();
}
