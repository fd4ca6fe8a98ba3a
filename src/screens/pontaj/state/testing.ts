import { until } from '@simulator/testing/until';
import { keyValue } from '#platform/keyValue';
import { alertService } from '@/services/feedback/alertService';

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

/** Presses that button of each alert from now on: the first is the way out. Answers their titles, also of those to come. */
export function answerAlerts(button: 'first' | 'last'): string[] {
  const told: string[] = [];
  alertService.subscribe(() => {
    const alert = alertService.current();
    if (!alert) return;
    told.push(alert.title);
    setImmediate(() => alert.answer(button === 'first' ? 0 : (alert.buttons?.length ?? 1) - 1));
  });
  return told;
}
