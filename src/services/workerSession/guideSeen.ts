import { keyValue } from '#platform/keyValue';

/** Holds "true" once somebody has read the guide on this phone. */
export const GUIDE_SEEN_KEY = '@onboarding_guide_seen_v1';

export function markGuideSeen(): void {
  keyValue.setItem(GUIDE_SEEN_KEY, 'true').catch(() => undefined);
}

/** A phone that cannot tell does not keep the worker from going on. */
export async function isGuideSeen(): Promise<boolean> {
  return (await keyValue.getItem(GUIDE_SEEN_KEY).catch(() => 'true')) === 'true';
}
