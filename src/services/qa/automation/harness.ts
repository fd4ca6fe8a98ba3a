import { findConfiguredExtra, readEnvironmentSetting } from '@/config/buildSettings';

const SWITCHED_ON = ['1', 'true', 'yes', 'on'];

/** Whether this build may be put under a preset by a link. Asked anew at every use; no shipped build says so. */
export function isAutomationHarnessEnabled(): boolean {
  const extra = findConfiguredExtra('automationHarnessEnabled');
  if (extra === true || extra === 'true' || extra === 1) return true;
  return SWITCHED_ON.includes(readEnvironmentSetting('AUTOMATION_HARNESS')?.toLowerCase() ?? '');
}
