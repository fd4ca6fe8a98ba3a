import { until } from '@simulator/testing/until';
import { keyValue } from '#platform/keyValue';

/** Those that the next start would ask about. */
export const countNotedPresses = async () =>
  (await keyValue.getAllKeys()).filter((key) => key.includes('checkin_begun')).length;

/** Nobody waits for the note of a press: Android ends the application once it is there. */
export async function dieOncePressIsNoted(): Promise<void> {
  await until(async () => {
    if ((await countNotedPresses()) === 0) throw new Error('No press is noted');
  });
  process.kill(process.pid, 'SIGKILL');
}
