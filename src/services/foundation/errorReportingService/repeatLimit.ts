/*
 * Counts each message within a window that starts at its first arrival and does not slide; the
 * caller supplies the time.
 */
import { isWaitOver } from '@/utils/time';

export const RATE_LIMIT_WINDOW_MS = 60000;
export const MAX_SAME_ERROR_PER_WINDOW = 5;
const MAX_KEPT_MESSAGES = 100;
const WHOLE_KEY_LENGTH = 200;

function keyOf(message: string): string {
  // Longer texts are known by their first and last hundred characters, so those that differ only
  // in between share one count.
  return message.length <= WHOLE_KEY_LENGTH ? message : message.slice(0, 100) + message.slice(-100);
}

/**
 * The added millisecond keeps a message that comes exactly 60,000 ms after the first inside the
 * window.
 */
const hasEnded = ({ firstSeen }: { firstSeen: number }, now: number) =>
  isWaitOver({ since: firstSeen, lengthMs: RATE_LIMIT_WINDOW_MS + 1 }, now);

/** Lets a message pass a few times a minute, so that an error in a loop floods neither the log nor the reports. */
export class RepeatLimit {
  private readonly windows = new Map<string, { count: number; firstSeen: number }>();

  accepts(message: string, now: number): boolean {
    // Walks the map only when it has grown past the limit. Open windows stay, so it can hold more
    // than a hundred.
    if (this.windows.size > MAX_KEPT_MESSAGES) this.dropEndedWindows(now);
    const key = keyOf(message);
    const window = this.windows.get(key);
    if (!window || hasEnded(window, now)) {
      this.windows.set(key, { count: 1, firstSeen: now });
      return true;
    }
    // A refusal leaves count and start alone, so even an unbroken stream passes again once the
    // window ends.
    if (window.count >= MAX_SAME_ERROR_PER_WINDOW) return false;
    window.count += 1;
    return true;
  }

  clear(): void {
    this.windows.clear();
  }

  private dropEndedWindows(now: number): void {
    for (const [key, window] of this.windows) {
      if (hasEnded(window, now)) this.windows.delete(key);
    }
  }
}
