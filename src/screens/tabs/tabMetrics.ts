import { createContext } from 'react';

export const TAB_LABEL_LINE_HEIGHT = 18;

/** How far the banners over the tab screens reach below the top inset: screens leave that much room. */
export const TopBannerOffsetContext = createContext(0);

/** The tab bar floats: what scrolls below it needs this much room at its end. */
export function getWorkerTabBarHeight(fontScale: number, bottomInset: number): number {
  const scale = Math.max(1, fontScale);
  const labelLines = scale > 1.3 ? 2 : 1;
  return 64 + Math.ceil(TAB_LABEL_LINE_HEIGHT * scale * labelLines) + Math.max(bottomInset, 12);
}

export function resolveBannerContentOffset(height: number, topInset: number): number {
  if (!Number.isFinite(height) || height <= 0) return 0;
  return Math.max(0, Math.round(height - (Number.isFinite(topInset) ? topInset : 0)));
}
