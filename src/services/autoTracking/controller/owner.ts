import { type AuthState, useAuthStore } from '@/store/authStore';
import { CapturedSession, isSameSignIn } from '@/store/signedIn';
import { trimmedOrNull } from '@/utils/plainData';

/** Whoever is signed in, and whether he has agreed to be recorded. */
export class TrackingOwner extends CapturedSession {
  readonly hasToken: boolean;
  readonly hasConsent: boolean;

  constructor(state: AuthState) {
    super(state);
    this.hasToken = trimmedOrNull(state.sessionToken) !== null;
    this.hasConsent = state.hasTrackingConsent === true && state.trackingConsentAccepted === true;
  }
}

export function readTrackingOwner(state: AuthState = useAuthStore.getState()): TrackingOwner {
  return new TrackingOwner(state);
}

/** The native core was configured for him, and for what he has agreed to. */
export function isSameTrackingOwner(one: TrackingOwner, other: TrackingOwner): boolean {
  return isSameSignIn(one, other) && one.hasConsent === other.hasConsent;
}
