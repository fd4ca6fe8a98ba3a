import { appState } from '#platform/appState';
import { clock } from '#platform/clock';

/**
 * Resolves when the worker has left the application and come back, or when it turns out that nobody left. To be started
 * before the phone's settings are opened, so that the departure is seen.
 */
export function waitForAppReturn({ leaveWithinMs = 2000, maxMs = 180_000 } = {}): Promise<void> {
  return new Promise((resolve) => {
    let hasLeft = appState.current() === 'background';
    const finish = () => {
      clock.clearTimeout(departureLimit);
      clock.clearTimeout(returnLimit);
      unsubscribe();
      resolve();
    };
    const departureLimit = clock.setTimeout(() => {
      if (!hasLeft) finish();
    }, leaveWithinMs);
    const returnLimit = clock.setTimeout(finish, maxMs);
    const unsubscribe = appState.subscribe((state) => {
      if (state !== 'active') hasLeft = true;
      else if (hasLeft) finish();
    });
  });
}
