import type { PontajConfigView } from './pontajModeService';

/** How a visit begins: the phone records it alone, the worker does and the phone stands by, or only the worker does. */
export type AttendanceStart = 'alone' | 'backed_up' | 'by_hand';

/**
 * By the company's settings and the worker's own choice; null until both are known. Who has to press a button must
 * never read that his phone does it.
 */
export function resolveAttendanceStart(
  config: Partial<Pick<PontajConfigView, 'mode' | 'automationLifecycle' | 'runtimeConfigHydration'>> | null,
  isConsentAccepted: boolean | null,
): AttendanceStart | null {
  if (isConsentAccepted === false) return 'by_hand';
  if (isConsentAccepted === null || config?.runtimeConfigHydration !== 'resolved') return null;
  const { mode, automationLifecycle } = config;
  if (automationLifecycle?.kind === 'manual_only') return 'by_hand';
  if (mode === 'full_auto' || mode === 'scheduled_auto') return 'alone';
  return mode === 'semi_auto' ? 'backed_up' : 'by_hand';
}
