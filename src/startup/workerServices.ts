import { finishBegunCheckIn } from '@/screens/pontaj/state/photoCheckIn';
import { activityCollectionService } from '@/services/activity/activityCollectionService';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { checksInByHand } from '@/services/attendanceMode/checksInByHand';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { batteryOptimizationService } from '@/services/autoTracking/batteryOptimizationService';
import { trackingHealthReminderService } from '@/services/autoTracking/trackingHealthReminderService';
import { watchdogService } from '@/services/autoTracking/watchdogService';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { logStartupError, logStartupStage } from '@/services/foundation/startupCrashLogger';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { isKioskOpen } from '@/store/openKiosk';
import { timers } from '@/utils/time';
import { sleep } from '@/utils/timeLimit';

interface Shell {
  onSessionExpired(): void;
  /** Where the worker frees automatic attendance from the phone's battery saving. */
  openPermissions(): void;
}

type IsStopped = () => boolean;

const HELPERS_DELAY_MS = 12_000;
const ASK_CORE_AGAIN_MS = 60_000;

/** Starts what a worker on the tabs needs beside the screens. Answers its stop. */
export function startWorkerServices(workerId: string | null, shell: Shell): () => void {
  const details = { workerIdPresent: Boolean(workerId) };
  let hasStopped = false;
  const isStopped = () => hasStopped;

  startSessionGuard(shell, details, isStopped).catch((error) => {
    logStartupError('tabs_init_services_failed', error, { ...details, phase: 'light' });
    errorReportingService.captureException(error, { context: 'TabsLayout.initLight' });
  });

  finishBegunCheckIn().catch((error) => logStartupError('photo_checkin_not_finished', error));

  // The company's alerts are for the office, which has them from the ledger: none is kept waiting for a screen.
  offlineSyncService.setOnComplianceAlerts(() => undefined);

  const stopFollowingGps = watchdogService.subscribeGpsPermission((isLost) =>
    activityCollectionService.setGpsAvailable(!isLost),
  );

  logStartupStage('tabs_attendance_helpers_deferred', { delayMs: HELPERS_DELAY_MS });
  const timer = timers.setTimeout(() => {
    const start = async () => {
      if (workerId) await startAttendanceHelpers(shell, isStopped);
      if (!isStopped()) logStartupStage('tabs_init_services_done');
    };
    start().catch((error) => {
      logStartupError('tabs_init_services_failed', error, details);
      errorReportingService.captureException(error, { context: 'TabsLayout.initServices' });
    });
  }, HELPERS_DELAY_MS);

  return () => {
    hasStopped = true;
    timers.clearTimeout(timer);
    offlineSyncService.setOnSessionError(null);
    offlineSyncService.setOnComplianceAlerts(null);
    void pontajModeService.destroy();
    stopFollowingGps();
    watchdogService.stop();
    trackingHealthReminderService.stop();
  };
}

async function startSessionGuard(shell: Shell, details: object, isStopped: IsStopped): Promise<void> {
  logStartupStage('tabs_init_services_begin', { ...details });
  logStartupStage('tabs_init_error_reporting_start');
  await errorReportingService.initialize();
  logStartupStage('tabs_init_error_reporting_done');
  if (isStopped()) return;
  offlineSyncService.setOnSessionError(() => {
    logStartupStage('tabs_session_error_callback_triggered');
    shell.onSessionExpired();
  });
  logStartupStage('tabs_session_error_callback_set');
}

/** What keeps automatic attendance alive, once the first screens have had the phone to themselves. */
async function startAttendanceHelpers(shell: Shell, isStopped: IsStopped): Promise<void> {
  logStartupStage('tabs_attendance_helpers_start');
  attendanceCoreModule.requestImmediateBackgroundSync('tabs_layout_bootstrap').catch((error) => {
    logStartupError('tabs_background_sync_request_failed', error);
  });
  logStartupStage('tabs_background_sync_request_triggered');

  watchdogService.start();
  logStartupStage('tabs_watchdog_started');

  await trackingHealthReminderService.start();
  logStartupStage('tabs_tracking_health_reminder_started');

  // A core that is slow after the start is late with its answer, and has refused nothing.
  while (!isStopped() && (await batteryOptimizationService.isActuallyWhitelisted()) === null) {
    await sleep(ASK_CORE_AGAIN_MS);
  }
  if (!(await isTimeForPermissions()) || isStopped()) return;
  logStartupStage('tabs_battery_redirect_permissions');
  await batteryOptimizationService.recordPromptShown();
  await batteryOptimizationService.recordDismissal();
  if (!isStopped()) shell.openPermissions();
}

async function isTimeForPermissions(): Promise<boolean> {
  // Whoever records by hand is not led back to what only automatic attendance needs.
  if (checksInByHand()) return false;
  if (!(await batteryOptimizationService.shouldPromptVerified())) return false;
  // Before a kiosk stands anybody, who could choose there for its manager.
  return !(await isKioskOpen().catch(() => true));
}
