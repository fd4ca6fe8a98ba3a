/*
 * Sets the badge to 0 on request and whenever the application becomes active; a missing
 * notification service or a failed call is ignored.
 */
import { appState } from '#platform/appState';
import { getNotifications } from './service';

export async function resetBadgeCount(): Promise<void> {
  await getNotifications()
    ?.setBadge(0)
    .catch(() => undefined);
}

/** Answers its stop. */
export function setupBadgeResetOnForeground(): () => void {
  return appState.subscribe((state) => {
    if (state === 'active') void resetBadgeCount();
  });
}
