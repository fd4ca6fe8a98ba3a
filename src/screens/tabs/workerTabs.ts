import type { IconName } from '@/components/Icon';
import { hapticService } from '@/services/feedback';

export interface WorkerTab {
  route: string;
  /** The tabs without a button are reached by their paths only. */
  button?: { title: string; testID: string; icon: IconName; isRaised?: boolean };
}

export const WORKER_TABS: readonly WorkerTab[] = [
  { route: 'index', button: { title: 'Acasă', testID: 'tab-home', icon: 'grid-outline' } },
  { route: 'projects' },
  {
    route: 'pontaj',
    button: { title: 'Navigare pontaj', testID: 'tab-pontaj', icon: 'time-outline', isRaised: true },
  },
  { route: 'daily-log' },
  { route: 'replay' },
  { route: 'privacy' },
  { route: 'calibration' },
  { route: 'debug' },
  { route: 'profile', button: { title: 'Profil', testID: 'tab-profile', icon: 'person-outline' } },
];

/** The tabs with buttons, in the order in which a swipe goes through them. */
export const WORKER_TAB_ROUTES = ['/', '/pontaj', '/profile'] as const;

export type WorkerTabRoute = (typeof WORKER_TAB_ROUTES)[number];

/** Whatever is neither attendance nor the profile counts as the home tab. */
export function getWorkerTabIndex(path: string): number {
  if (path.includes('profile')) return 2;
  return path.includes('pontaj') ? 1 : 0;
}

/** The tab that a finger reaches from the tab of this path, or none at the end of the row. */
export function resolveWorkerTabSwipeRoute(path: string, dx: number): WorkerTabRoute | null {
  return WORKER_TAB_ROUTES[getWorkerTabIndex(path) + (dx < 0 ? 1 : -1)] ?? null;
}

/** A swipe from tab to tab is long, and goes sideways rather than up or down. */
export function isTabSwipe(dx: number, dy: number): boolean {
  return Math.abs(dx) > 55 && Math.abs(dx) > 1.3 * Math.abs(dy);
}

export function shouldTriggerWorkerTabHaptic(route: string): boolean {
  return WORKER_TABS.some((tab) => tab.route === route && tab.button);
}

export function triggerWorkerTabHaptic(route: string, trigger: () => unknown = () => hapticService.selection()): void {
  if (shouldTriggerWorkerTabHaptic(route)) trigger();
}
