import type { NotificationService } from '#platform/notifications';
import { copy, mobileLanguageReady } from '@/i18n';
import { getTrackingRunbookUrlsForCodes } from '../trackingHealthHelp';
import { classifyTrackingHealthTriage } from '../trackingHealthTriage';
import { NOTIFICATION_CHANNELS } from './channels';
import { getInstalledAppName } from './installedAppName';
import { cancelScheduledNotificationsByType, dismissNotificationsByType, replaceNotification } from './replaceable';
import { getNotifications, typeOf } from './service';
import { buildTrackingHealthBody, buildTrackingHealthTitle } from './trackingHealthTexts';

const ISSUE_TYPE = 'tracking_health_issue';
const REMINDER_TYPE = 'tracking_health_reminder';
const REMINDER_SECONDS = 1_800;

/** Waits for the worker's language, and leaves a notice that cannot be shown to the log. */
async function tell(failure: string, send: (service: NotificationService) => Promise<unknown>): Promise<void> {
  try {
    await mobileLanguageReady;
    const service = getNotifications();
    if (service) await send(service);
  } catch (error) {
    console.error(`[Notifications] Failed to ${failure}:`, error);
  }
}

export const STORAGE_FAILURE_COPY = {
  get title() {
    return copy('Atenție: datele nu se mai salvează pe telefon!');
  },
  get body() {
    return copy(
      'Repornește aplicația {{app}} cât mai curând. Până atunci, pontajul tău e ținut temporar în memorie — nu închide aplicația.',
      { app: getInstalledAppName() },
    );
  },
};

export function sendStorageFailureNotification(): Promise<void> {
  return tell('send storage failure notification', () => {
    const { title, body } = STORAGE_FAILURE_COPY;
    return replaceNotification({
      identifier: 'storage_failure',
      type: 'storage_failure',
      channelId: NOTIFICATION_CHANNELS.safety,
      content: { title, body, sound: true, categoryIdentifier: 'safety', priority: 'max' },
    });
  });
}

export function sendGpsDisabledNotification(): Promise<void> {
  return tell('send GPS disabled notification', () =>
    replaceNotification({
      identifier: 'gps_disabled',
      type: 'gps_disabled',
      channelId: NOTIFICATION_CHANNELS.safety,
      content: {
        title: copy('Activează GPS-ul'),
        body: copy('Orvanta are nevoie de GPS. Activează locația din setările telefonului.'),
        sound: true,
        categoryIdentifier: 'safety',
        priority: 'max',
      },
    }),
  );
}

export function tokenExpiryWarningBody(count: number): string {
  return copy('Conectează-te la internet în următoarele {{count}} {{days}} ca să păstrezi accesul în {{app}}.', {
    count,
    days: copy(count === 1 ? 'zi' : 'zile'),
    app: getInstalledAppName(),
  });
}

export function scheduleTokenExpiryWarning(days: number): Promise<void> {
  return tell('schedule token expiry warning', (service) =>
    service.post({
      channelId: NOTIFICATION_CHANNELS.default,
      content: {
        title: copy('Sesiunea expiră curând'),
        body: tokenExpiryWarningBody(days),
        sound: true,
        data: { type: 'token_expiry_warning' },
      },
      trigger: { type: 'now' },
    }),
  );
}

export function sendTrackingHealthIssueNotification(issues: readonly string[]): Promise<void> {
  return tell('send tracking health issue notification', () =>
    replaceNotification({
      identifier: ISSUE_TYPE,
      type: ISSUE_TYPE,
      channelId: NOTIFICATION_CHANNELS.tracking,
      content: {
        title: buildTrackingHealthTitle(issues),
        body: buildTrackingHealthBody(issues),
        sound: true,
        categoryIdentifier: 'tracking',
        priority: 'max',
        data: {
          issues,
          runbookUrls: getTrackingRunbookUrlsForCodes(issues),
          triage: classifyTrackingHealthTriage(issues),
        },
      },
    }),
  );
}

/** Reminds every half hour until it is cancelled. A reminder that is under way keeps its time. */
export function ensureTrackingHealthReminderLoop(): Promise<void> {
  return tell('ensure tracking health reminder loop', async (service) => {
    if ((await service.scheduled()).some((notification) => typeOf(notification) === REMINDER_TYPE)) return;
    await service.post({
      channelId: NOTIFICATION_CHANNELS.tracking,
      content: {
        title: copy('Orvanta are nevoie de tine'),
        body: copy('Orvanta nu mai rulează corect. Deschide aplicația ca să-l repornim.'),
        sound: true,
        categoryIdentifier: 'tracking',
        data: { type: REMINDER_TYPE },
      },
      trigger: { type: 'interval', seconds: REMINDER_SECONDS, repeats: true },
    });
  });
}

/** With what it and the notice of the issue have said: that is over. */
export async function cancelTrackingHealthReminderLoop(): Promise<void> {
  try {
    await cancelScheduledNotificationsByType(REMINDER_TYPE);
    for (const type of [ISSUE_TYPE, REMINDER_TYPE]) await dismissNotificationsByType(type);
  } catch (error) {
    console.error('[Notifications] Failed to cancel tracking health reminder loop:', error);
  }
}
