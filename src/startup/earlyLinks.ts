import { links } from '#platform/links';

const early: string[] = [];
let stop: (() => void) | null = null;

/**
 * Android tells of a link once, and nobody listens before the first screen is drawn. A worker who taps his sign-in link
 * while the application still starts must get in all the same.
 */
export function holdEarlyLinks(): void {
  stop ??= links.subscribe((url) => early.push(url));
}

/** Those that came until now, to whoever listens from here on. */
export function takeEarlyLinks(): string[] {
  stop?.();
  stop = null;
  return early.splice(0);
}
