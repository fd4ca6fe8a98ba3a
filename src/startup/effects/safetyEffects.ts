import { appState } from '#platform/appState';
import { attendanceCoreSnapshotCoordinator } from '@/services/attendanceCore/snapshotCoordinator';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { runtimeDiagnosticsService } from '@/services/diagnostics/runtimeDiagnosticsService';
import { whenOnline } from '@/services/foundation/phoneOnline';
import { safetyIncidentRuntime } from '@/services/safety/incidents';
import { isCompleteOwner } from '@/store/authStore';
import { CapturedSession } from '@/store/signedIn';
import { runOnceMoreWhenAsked } from '@/utils/async';
import { errorText } from '@/utils/errorText';
import type { StartupEffect } from './runner';

/** A cycle comes every few seconds: told each time, one fault would soon be all that the journal holds. */
function createFaultJournal() {
  let latest: string | null = null;
  return {
    recovered() {
      latest = null;
    },
    failed(error: unknown) {
      const message = errorText(error);
      if (message === latest) return;
      latest = message;
      runtimeDiagnosticsService.record({
        source: 'root_layout',
        event: 'safety_incident_runtime_cycle_failed',
        severity: 'error',
        details: { message },
      });
    },
  };
}

/** Watches for a fall while the worker is checked in, and sends the incidents that wait. */
export const runSafetyIncidents: StartupEffect = {
  name: 'safety_incident_runtime',
  watches: ({ session }) => [
    session.hasTrackingConsent,
    session.trackingConsentAccepted,
    session.isAuthenticated,
    JSON.stringify(new CapturedSession(session)),
  ],
  start({ session }) {
    const worker = new CapturedSession(session);
    if (!session.isAuthenticated || !isCompleteOwner(worker)) {
      safetyIncidentRuntime.clearAuthenticatedContext();
      return undefined;
    }
    const hasConsent = session.hasTrackingConsent === true && session.trackingConsentAccepted === true;
    let isStopped = false;
    const faults = createFaultJournal();
    const cycle = runOnceMoreWhenAsked(async () => {
      if (isStopped) return;
      const mayDetect = hasConsent && appState.current() === 'active';
      await safetyIncidentRuntime.reconcile(worker, mayDetect).then(faults.recovered, faults.failed);
    });
    void cycle();
    // Nothing is sensed before the worker's hours are known, and a screen that a link has opened has no tabs to read them.
    void pontajModeService.initialize(worker.workerId).then(cycle);

    const stops = [
      appState.subscribe((state) => (state === 'active' ? void cycle() : safetyIncidentRuntime.stopMonitoring())),
      // The coordinator would wait for a promise, and attendance with it.
      attendanceCoreSnapshotCoordinator.subscribe({
        subscriberId: 'safety_incident_runtime',
        onSnapshot: () => void cycle(),
      }),
      whenOnline(cycle),
    ];
    return () => {
      isStopped = true;
      safetyIncidentRuntime.clearAuthenticatedContext();
      for (const stop of stops) stop();
    };
  },
};
