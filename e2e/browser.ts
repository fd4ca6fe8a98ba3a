import { type Browser, chromium } from 'playwright-core';

/** Without a graphics card its emulation draws the page, and once in many runs it never finishes: the page stands still. */
const DRAWN_BY_PROCESSOR = ['--disable-gpu-compositing', '--disable-gpu-rasterization'];
/** Debian's Chromium as root, as in a container, has no sandbox to offer. */
const AS_ROOT = ['--no-sandbox'];

export const launchBrowser = (): Promise<Browser> =>
  chromium.launch({
    executablePath: process.env.ORVANTA_CHROMIUM,
    args: [...DRAWN_BY_PROCESSOR, ...(process.getuid?.() === 0 ? AS_ROOT : [])],
  });
