/*
 * Wires diagnostics to two sources: the incident engine judges a fresh runtime for auto tracking,
 * and each reported change of visibility becomes a runtime record that nobody waits for.
 */
import { registerIncidentEvaluation } from '@/services/autoTracking/controller/publication';
import { diagnosticsIncidentEngine } from '@/services/diagnostics/incidents/engine';
import { runtimeDiagnosticsService } from '@/services/diagnostics/runtimeDiagnosticsService';
import { routeVisibilityService } from '@/services/foundation/routeVisibilityService';

export function connectDiagnostics(): void {
  registerIncidentEvaluation((sessionId, owner) => diagnosticsIncidentEngine.evaluateFreshRuntime(sessionId, owner));
  // A change of route records only the screen; other changes also record the banner, modal and
  // dialog.
  routeVisibilityService.onChange = ({ routeId, screenId, bannerId, topModalId, topDialogId }, what) =>
    void runtimeDiagnosticsService.record({
      source: 'route_visibility_service',
      event: 'route_visibility_changed',
      routeId,
      details: what === 'route' ? { screenId } : { screenId, bannerId, topModalId, topDialogId },
    });
}
