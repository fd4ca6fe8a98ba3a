/*
 * Tells the worker about a failing storage or a session that is about to expire. Both notices pass
 * through one wrapper, which waits for the language, does nothing on a phone without
 * notifications, and logs an error instead of rejecting. The texts are built inside the callbacks,
 * so they are read only once the language is there.
 */
import type { NotificationService } from '#platform/notifications';
import { copy, mobileLanguageReady } from '@/i18n';
import { NOTIFICATION_CHANNELS } from './channels';
import { getInstalledAppName } from './installedAppName';
import { replaceNotification } from './replaceable';
import { getNotifications } from './service';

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

/**
 * Getters look the text up at each read; plain values would be fixed when the module loads, before
 * the language is ready.
 */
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

/**
 * Only a count of 1 takes "zi"; 0, 2 and every other count take "zile". The word is translated by
 * itself before it is put into the sentence.
 */
export function tokenExpiryWarningBody(count: number): string {
  return copy('Conectează-te la internet în următoarele {{count}} {{days}} ca să păstrezi accesul în {{app}}.', {
    count,
    days: copy(count === 1 ? 'zi' : 'zile'),
    app: getInstalledAppName(),
  });
}

/**
 * The trigger is "now": the days only fill the text and delay nothing.
 */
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
