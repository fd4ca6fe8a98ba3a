/*
 * Compares two sign-ins by worker and session generation; two null generations count as equal.
 */
import { isSameWorker, type MobileAgentWorker } from '@/database/mobileAgentV1';

type SignIn = MobileAgentWorker & { sessionGeneration: number | null };

export { isSameWorker };

export const isSameSignIn = (one: SignIn, other: SignIn) =>
  isSameWorker(one, other) && one.sessionGeneration === other.sessionGeneration;
