/*
 * Registers a background task that adds to a stored count and reports it with the process id.
 */
import { appState } from '#platform/appState';
import { backgroundTasks } from '#platform/backgroundTasks';
import { keyValue } from '#platform/keyValue';

backgroundTasks.register('Count', async ({ by }) => {
  const count = await keyValue.update('count', (current) => String(Number(current ?? 0) + Number(by)));
  return { count, state: appState.current(), process: process.pid };
});
