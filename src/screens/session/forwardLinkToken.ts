import { router } from 'expo-router';
import { errorText } from '@/utils/errorText';
import { timers } from '@/utils/time';

const NOT_READY = 'Attempted to navigate before mounting the Root Layout component';
const RETRY_MS = 50;
const MAX_RETRIES = 20;

/**
 * Hands the token of a sign-in link to the screen that uses it, as soon as there are screens to open; a link can be
 * quicker than the first of them. Answers its stop.
 */
export function forwardLinkToken(token: string, noteForwarded: (isForwarded: boolean) => void): () => void {
  let retries = 0;
  const open = () => {
    noteForwarded(true);
    try {
      router.replace({ pathname: '/magic-link', params: { token } });
    } catch (error) {
      noteForwarded(false);
      if (retries < MAX_RETRIES && errorText(error).includes(NOT_READY)) {
        retries += 1;
        timer = timers.setTimeout(open, RETRY_MS);
      } else {
        console.error('[DeepLink] Failed to redirect login token to magic-link:', error);
      }
    }
  };
  let timer = timers.setTimeout(open, 0);
  return () => timers.clearTimeout(timer);
}
