import { appState } from '#platform/appState';
import { timers } from '@/utils/time';

/**
 * Resolves when the worker has left the application and come back, or when it turns out that nobody left. To be started
 * before the phone's settings are opened, so that the departure is seen.
 */
export function waitForAppReturn({ leaveWithinMs = 2000, maxMs = 180_000 } = {}): Promise<void> {
  return new Promise((resolve) => {
    let hasLeft = appState.current() === 'background';
    const finish = () => {
      timers.clearTimeout(departureLimit);
      timers.clearTimeout(returnLimit);
      unsubscribe();
      resolve();
    };
    const departureLimit = timers.setTimeout(() => {
      if (!hasLeft) finish();
    }, leaveWithinMs);
    const returnLimit = timers.setTimeout(finish, maxMs);
    const unsubscribe = appState.subscribe((state) => {
      if (state !== 'active') hasLeft = true;
      else if (hasLeft) finish();
    });
  });
}
