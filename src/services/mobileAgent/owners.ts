import type { MobileAgentWorker } from '@/database/mobileAgentV1';

type SignIn = MobileAgentWorker & { sessionGeneration: number | null };

export const isSameWorker = (one: MobileAgentWorker, other: MobileAgentWorker) =>
  one.companyId === other.companyId && one.workerId === other.workerId;

export const isSameSignIn = (one: SignIn, other: SignIn) =>
  isSameWorker(one, other) && one.sessionGeneration === other.sessionGeneration;
