import type { PontajConfig } from './pontajModeService';

export const SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE =
  'Acest muncitor poate fi pontat doar din kiosk sau de pe dispozitivul supervizorului';

/** Whether the worker may check in and out on his own phone. */
export interface ManualSelfCheckPolicy {
  canSelfClock: boolean;
  requiresSupervisorApproval: boolean;
  selfCheckBlocked: boolean;
  /** What the worker is told when he may not. */
  blockMessage: string | null;
}

export function resolveManualSelfCheckPolicy(
  config: Partial<Pick<PontajConfig, 'canSelfClock' | 'requiresSupervisorApproval'>> | null | undefined,
): ManualSelfCheckPolicy {
  const canSelfClock = config?.canSelfClock !== false;
  return {
    canSelfClock,
    requiresSupervisorApproval: config?.requiresSupervisorApproval === true,
    selfCheckBlocked: !canSelfClock,
    blockMessage: canSelfClock ? null : SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE,
  };
}
