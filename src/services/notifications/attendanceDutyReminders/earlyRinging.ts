import { keyValue } from '#platform/keyValue';
import type { PlannedNotice } from '@/utils/notifications';
import { officeTime, phoneTime } from '@/utils/time';

const KEY = '@attendance_duty_reminders';

/** Whoever is asked some minutes before his time and says that he has finished means it. */
const TOO_EARLY_MS = 3_600_000;

interface Reminder {
  /** By the phone's clock as it stood then. */
  at: number;
  dueAt: number;
}

/** A phone whose clock is set ahead rings at once what was planned for hours later. */
function rungTooEarly(stored: string | null): Reminder[] {
  const planned: Reminder[] = JSON.parse(stored ?? '[]');
  return planned.filter(({ at, dueAt }) => at <= phoneTime.now() && dueAt > officeTime.now() + TOO_EARLY_MS);
}

/** The phone itself forgets what has rung and was tapped. */
export async function rememberReminders(plan: readonly PlannedNotice[]): Promise<void> {
  const planned = plan.flatMap(({ trigger, content }) =>
    trigger.type === 'date' ? [{ at: trigger.at, dueAt: content.data?.dueAt }] : [],
  );
  await keyValue.update(KEY, (stored) =>
    planned.length > 0 ? JSON.stringify([...rungTooEarly(stored), ...planned]) : null,
  );
}

/** Whether the worker who says that he has finished was asked before it was time. */
export async function wasAskedTooEarly(): Promise<boolean> {
  return rungTooEarly(await keyValue.getItem(KEY)).length > 0;
}

/** It excuses him once: when his visit has ended, and he is checked in again, he means it. Never rejects. */
export async function forgetEarlyRinging(): Promise<void> {
  if (await wasAskedTooEarly().catch(() => false)) await keyValue.removeItem(KEY).catch(() => undefined);
}
