/*
 * Passes the auth store's events to telemetry under one source name. A failed capture is
 * swallowed, so callers can await an event in the middle of a sign-in without risking it.
 */
import {
  type AuthTransitionInput,
  authTransitionTelemetryService,
} from '@/services/workerSession/authTransitionTelemetryService';
import type { PlainRecord } from '@/utils/plainData';
import type { AuthFields } from './types';

export interface SessionEvent {
  code: string;
  workerId?: unknown;
  companyId?: unknown;
  metadata?: PlainRecord;
  severity?: AuthTransitionInput['severity'];
}

/**
 * Ids may come straight from a server answer; anything but text is left out.
 */
function textOrNone(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

export async function captureAuthTransitionEvent(event: SessionEvent): Promise<void> {
  const { code, workerId, companyId, metadata, severity } = event;
  await authTransitionTelemetryService
    .captureEvent({
      eventCode: code,
      source: 'auth_store',
      workerId: textOrNone(workerId),
      companyId: textOrNone(companyId),
      metadata,
      severity,
    })
    .catch(() => undefined);
}

/**
 * Without a user the company id is undefined, while the worker id may be null; both are dropped on
 * capture.
 */
export function ownerOf(state: AuthFields): Pick<SessionEvent, 'workerId' | 'companyId'> {
  return { workerId: state.workerId, companyId: state.user?.companyId };
}
