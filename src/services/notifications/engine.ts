import { mobileLanguageReady } from '@/i18n';
import { isSessionError } from '@/services/foundation/callFailure';
import { useAuthStore } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import type { SignIn } from '@/store/signedIn';
import { runDeriver } from './deriver';
import { isFeedOwner } from './feed';
import { postNews } from './poster';
import { syncEarlierReads } from './receipts';
import { buildSourceRows, type SourceAnswers } from './sourceRows';

/** Brings what the server answered to this worker into his feed, and its news into the phone's tray. Never rejects. */
export async function tellNews(answers: SourceAnswers, owner: SignIn): Promise<void> {
  if (!isFeedOwner(owner)) return;
  try {
    await mobileLanguageReady;
    await runDeriver(buildSourceRows(answers), owner);
    // The tray is tidied when the list changes, and by then has to hold the news.
    const show = async () => {
      await postNews(owner);
      await useNotificationStore.getState().refresh();
    };
    await Promise.all([show(), syncEarlierReads(owner)]);
  } catch (error) {
    console.warn('[Notifications] News could not be told:', error);
  }
}

/** A refused session is renewed, which brings the answers with the new token; whether it has ended, the refresh says. */
export function handleNotificationEngineError(error: unknown): boolean {
  const isRefused = isSessionError(error);
  if (isRefused)
    void useAuthStore
      .getState()
      .refreshSession()
      .catch(() => false);
  return isRefused;
}
