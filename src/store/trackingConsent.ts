/** Asked before anything is sensed; without an answer of the session store there is no consent. */
export async function hasTrackingConsentAccepted(): Promise<boolean> {
  try {
    // At the first call: the tracking services are loaded before a session can be.
    const { useAuthStore } = require('./authStore') as typeof import('./authStore');
    return useAuthStore.getState().trackingConsentAccepted === true;
  } catch {
    return false;
  }
}
