import { answerWithin } from '@/utils/timeLimit';
import { useAuthStore } from './authStore';

/** Longer than the session store waits for the server's word on a stored session. */
const STORED_SESSION_LIMIT_MS = 15_000;

/** For background work, which starts while the stored session is still being restored. */
export async function waitForStoredSession(): Promise<void> {
  if (!useAuthStore.getState().isLoading) return;
  let stop = () => {};
  const restored = new Promise<void>((resolve) => {
    stop = useAuthStore.subscribe(({ isLoading }) => {
      if (!isLoading) resolve();
    });
  });
  await answerWithin(restored, STORED_SESSION_LIMIT_MS);
  stop();
}
