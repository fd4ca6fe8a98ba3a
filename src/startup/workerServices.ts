import { errorReportingService } from '../services/errorReportingService';
import { offlineSyncService } from '../services/offlineSyncService';
import { logStartupError, logStartupStage } from '../services/startupCrashLogger';

/** Starts what a worker on the tabs needs beside the screens. Answers its stop. */
export function startWorkerServices(workerId: string | null, onSessionExpired: () => void): () => void {
  const details = { workerIdPresent: Boolean(workerId) };
  let isStopped = false;

  const start = async () => {
    logStartupStage('tabs_init_services_begin', details);
    logStartupStage('tabs_init_error_reporting_start');
    await errorReportingService.initialize();
    logStartupStage('tabs_init_error_reporting_done');
    if (isStopped) return;
    offlineSyncService.setOnSessionError(() => {
      logStartupStage('tabs_session_error_callback_triggered');
      onSessionExpired();
    });
    logStartupStage('tabs_session_error_callback_set');
  };
  start().catch((error) => {
    logStartupError('tabs_init_services_failed', error, { ...details, phase: 'light' });
    errorReportingService.captureException(error, { context: 'TabsLayout.initLight' });
  });

  return () => {
    isStopped = true;
    offlineSyncService.setOnSessionError(null);
  };
}
