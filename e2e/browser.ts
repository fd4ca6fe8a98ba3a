import { type Browser, chromium } from 'playwright-core';

/** Debian's Chromium as root, as in a container, has no sandbox to offer. */
export const launchBrowser = (): Promise<Browser> =>
  chromium.launch({
    executablePath: process.env.ORVANTA_CHROMIUM,
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  });
