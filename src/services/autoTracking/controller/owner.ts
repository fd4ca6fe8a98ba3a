import { type AuthState, consentOwner, useAuthStore } from '@/store/authStore';
import type { TrackingOwner } from './types';

export function readTrackingOwner(session: AuthState = useAuthStore.getState()): TrackingOwner {
  const { sessionToken, sessionGeneration, hasTrackingConsent, trackingConsentAccepted } = session;
  return { ...consentOwner(session), sessionToken, sessionGeneration, hasTrackingConsent, trackingConsentAccepted };
}

export function hasConsent({ hasTrackingConsent, trackingConsentAccepted }: TrackingOwner): boolean {
  return hasTrackingConsent === true && trackingConsentAccepted === true;
}

/** Null where the session has none that can be compared. */
export function wholeGeneration({ sessionGeneration }: TrackingOwner): number | null {
  return typeof sessionGeneration === 'number' && Number.isFinite(sessionGeneration)
    ? Math.trunc(sessionGeneration)
    : null;
}

/** The session token may be renewed while the worker and what he agreed to stay. */
export function isSameTrackingOwner(one: TrackingOwner, other: TrackingOwner): boolean {
  return (
    one.companyId === other.companyId &&
    one.workerId === other.workerId &&
    one.sessionGeneration === other.sessionGeneration &&
    one.hasTrackingConsent === other.hasTrackingConsent &&
    one.trackingConsentAccepted === other.trackingConsentAccepted
  );
}
