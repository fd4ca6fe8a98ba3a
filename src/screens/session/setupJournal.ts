import { type RuntimeEventInput, runtimeDiagnosticsService } from '@/services/diagnostics/runtimeDiagnosticsService';

type Step = Pick<RuntimeEventInput, 'event' | 'severity' | 'details'>;

function recordStep(routeId: string, step: Step): void {
  runtimeDiagnosticsService.record({ ...step, source: 'root_layout', category: 'lifecycle', routeId });
}

/** Nothing is recorded yet while the worker chooses, and so no visit or session is named. */
export function recordConsentStep({ details, ...step }: Step): void {
  recordStep('tracking-consent', { ...step, details: { ...details, activeSession: null, runtimeSession: null } });
}

export const recordPermissionsStep = (step: Step): void => recordStep('permissions-setup', step);
