const LONGEST_DAY_MINUTES = 16 * 60;

/** A day's work in hours, from one minute to sixteen hours. Undefined when nothing is typed, null when it is no such time. */
export function parseWorkerDuration(hoursText: string, minutesText: string): number | null | undefined {
  const [hours, minutes] = [hoursText.trim(), minutesText.trim()];
  if (!hours && !minutes) return undefined;
  if (![hours, minutes].every((text) => /^\d{0,2}$/.test(text))) return null;
  const total = Number(hours) * 60 + Number(minutes);
  return Number(minutes) > 59 || total <= 0 || total > LONGEST_DAY_MINUTES ? null : total / 60;
}
