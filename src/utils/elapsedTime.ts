/** Whole seconds; 0 while the phone's clock is behind the beginning. */
export function secondsSince(beginning: number, now: number): number {
  return Math.max(0, Math.floor((now - beginning) / 1000));
}

/** "hours:minutes:seconds", each with two digits at least. */
export function formatSeconds(seconds: number): string {
  const parts = [seconds / 3600, (seconds % 3600) / 60, seconds % 60];
  return parts.map((part) => String(Math.floor(part)).padStart(2, '0')).join(':');
}
