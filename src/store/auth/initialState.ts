/*
 * A signed-out state that still counts as loading: isLoading starts as true, and loadStoredAuth
 * makes sure it is false once the stored session has been looked at.
 */
import type { AuthFields } from './types';

export const INITIAL_AUTH_FIELDS: AuthFields = {
  user: null,
  isAuthenticated: false,
  isLoading: true,
  token: null,
  sessionToken: null,
  sessionExpiresAt: null,
  workerId: null,
  sessionGeneration: null,
  needsReLogin: false,
  authValidationStatus: null,
  upgradeRequired: false,
  minimumVersion: null,
  upgradeMessage: null,
  hasTrackingConsent: null,
  trackingConsentAccepted: null,
  trackingConsentVersion: null,
  workerNotice: null,
};
