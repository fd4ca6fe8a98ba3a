import type { AutomationLifecycle } from './pontajConfigBuilder';

/** Whether the worker's schedule checks him in and out. */
export function scheduledAutoEligible(config: {
  mode?: string | null;
  automationLifecycle?: Partial<AutomationLifecycle> | null;
}): boolean {
  return config.mode === 'scheduled_auto' && config.automationLifecycle?.kind !== 'manual_only';
}

export default scheduledAutoEligible;
