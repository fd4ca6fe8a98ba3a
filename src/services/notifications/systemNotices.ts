/*
 * Words and posts two notices about the application itself: that storage on the phone fails, and
 * that the session is about to expire. Both wait for the language before they look up a text, then
 * hand the finished notice to postNotice under a fixed name.
 */
import { copy, mobileLanguageReady } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { getInstalledAppName, NOTIFICATION_CHANNELS } from '@/utils/notifications';
import { postNotice } from './post';

/** Looked up each time it is read. */
export const STORAGE_FAILURE_COPY = {
  // A getter, because a plain value would be looked up while the module loads, possibly before the
  // language is ready.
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

/** The store goes on in memory, which ends with the process. */
export async function sendStorageFailureNotification(): Promise<void> {
  await mobileLanguageReady;
  await postNotice('storage_failure', {
    channelId: NOTIFICATION_CHANNELS.safety,
    title: STORAGE_FAILURE_COPY.title,
    body: STORAGE_FAILURE_COPY.body,
    sound: true,
    categoryIdentifier: 'safety',
    priority: 'max',
  });
}

/**
 * The word for days is translated by itself and then inserted: a count of 1 takes "zi", 3 takes
 * "zile".
 */
const tokenExpiryWarningBody = (count: number) =>
  copy('Conectează-te la internet în următoarele {{count}} {{days}} ca să păstrezi accesul în {{app}}.', {
    count,
    days: copy(count === 1 ? 'zi' : 'zile'),
    app: getInstalledAppName(),
  });

export async function scheduleTokenExpiryWarning(count: number): Promise<void> {
  await mobileLanguageReady;
  // The expiry time is read from the store after the wait above, so it is the one that holds when
  // the notice is posted.
  await postNotice('token_expiry_warning', {
    channelId: NOTIFICATION_CHANNELS.default,
    title: copy('Sesiunea expiră curând'),
    body: tokenExpiryWarningBody(count),
    sound: true,
    data: { expiresAt: useAuthStore.getState().sessionExpiresAt },
  });
}
