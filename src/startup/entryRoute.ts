import { attendanceCoreModule } from '@/services/attendanceCore';
import { logStartupStage } from '@/services/foundation/startupCrashLogger';
import {
  readAndroidBackgroundPermissions,
  resolveOsCriticalLocationGranted,
} from '@/services/workerSession/permissionState';
import { beginStartupHandoff } from './startupHandoff';

export type EntryTargetRoute = '/(auth)/login' | '/tracking-consent' | '/permissions-setup' | '/(tabs)';

export interface EntryRouteInput {
  isAuthenticated: boolean;
  /** Null while that cannot be known yet. */
  isKioskOpen: boolean | null;
  permissionsChecked: boolean;
  /** The worker's choice has been loaded, or has taken too long. */
  consentChecked: boolean;
  needsPermissions: boolean;
  hasTrackingConsent: boolean | null;
  trackingConsentAccepted: boolean | null;
  workerNoticeState: string | null;
  platform?: string;
  /** Counts on "ios" alone: false where automatic sensing will never be ready, so nothing needs to be allowed. */
  iosAutoSensingReady?: boolean | null;
}

export interface EntryHandoffDetails {
  targetRoute: EntryTargetRoute;
  isAuthenticated: boolean;
  permissionsChecked: boolean;
  consentChecked: boolean;
  needsPermissions: boolean;
  hasTrackingConsent: boolean | 'unknown';
}

/** Whether the worker has yet to say how his attendance is recorded. */
export const mustChooseAttendance = ({
  hasTrackingConsent,
  workerNoticeState,
}: Pick<EntryRouteInput, 'hasTrackingConsent' | 'workerNoticeState'>) =>
  hasTrackingConsent !== true || workerNoticeState === 'needs_acknowledgment';

/** The screen that comes first; null while that cannot be known yet. */
export function resolveEntryTargetRoute({
  isAuthenticated,
  isKioskOpen,
  permissionsChecked,
  consentChecked,
  needsPermissions,
  hasTrackingConsent,
  trackingConsentAccepted,
  workerNoticeState,
  platform = 'android',
  iosAutoSensingReady = null,
}: EntryRouteInput): EntryTargetRoute | null {
  if (isKioskOpen === null) return null;
  // Her sign-in and what she has yet to choose wait until its manager has left it: before a kiosk stands anybody.
  if (isKioskOpen) return '/(tabs)';
  if (!isAuthenticated) return '/(auth)/login';
  if (!permissionsChecked || !consentChecked) return null;
  if (mustChooseAttendance({ hasTrackingConsent, workerNoticeState })) return '/tracking-consent';
  // Attendance by hand needs no permission.
  if (trackingConsentAccepted === false) return '/(tabs)';
  if (needsPermissions && (platform !== 'ios' || iosAutoSensingReady !== false)) return '/permissions-setup';
  return '/(tabs)';
}

/** Whether the phone still refuses something that automatic attendance cannot do without. */
export async function readNeedsPermissions(): Promise<boolean> {
  const health = attendanceCoreModule.getHealthSnapshot().catch(() => null);
  // At the same time: the worker waits for his first screen as long as the core may take.
  const [snapshot, backgroundStates] = await Promise.all([health, readAndroidBackgroundPermissions(health)]);
  const { foreground, background, precise } = snapshot?.permissions ?? {};
  const hasLocation =
    (foreground === true && background === true && precise === true) || (await resolveOsCriticalLocationGranted());
  if (!hasLocation) return true;
  // A core that is late has refused nothing, and the worker could do nothing about it.
  if (!snapshot) return false;
  return snapshot.servicesEnabled !== true || Object.values(backgroundStates).some((status) => status !== 'granted');
}

export function recordEntryRouteHandoff(targetRoute: EntryTargetRoute, details: EntryHandoffDetails): void {
  beginStartupHandoff({ targetRoute, details: { ...details } });
  logStartupStage('entry_route_handoff_started', { ...details });
}
