import { type Href, router } from 'expo-router';

interface TabGroup {
  routes: readonly string[];
  isOnTop(): boolean;
  /** The address of the page in front of all others, where it has a form. */
  formOnTop(): string | null;
}

let tabGroup: TabGroup | null = null;
/** What has made room for a tab, and for which. */
let closedForm: { page: string; tab: string } | null = null;
let hasOpened = false;

/** For as long as the worker's tabs are open, on top or below other screens. Answers its end. */
export function announceTabGroup(group: TabGroup): () => void {
  tabGroup = group;
  return () => {
    if (tabGroup !== group) return;
    tabGroup = null;
    closedForm = null;
  };
}

export const formOnTop = (): string | null => tabGroup?.formOnTop() ?? null;

/** In this process. Before its worker presses anything, only a notice that he has tapped opens one. */
export const hasOpenedScreen = (): boolean => hasOpened;

/** Goes back from the tab in front to the form that has made room for it. Answers whether there was one. */
export function reopenClosedForm(): boolean {
  const form = closedForm;
  closedForm = null;
  if (form) router.push(form.page as Href);
  return form !== null;
}

/** Whoever has gone on to something else is not led back hours later. */
export function forgetClosedForm(leftPath: string): void {
  if (closedForm?.tab === leftPath) closedForm = null;
}

/**
 * Opens a screen that is or may be a tab. There is one tab group, and the worker's services live as long as it does:
 * from a screen above it, the way to a tab leads back to it, where the router by itself would open a second one.
 */
export function openScreen(screen: Href, way: 'push' | 'navigate' = 'push'): void {
  hasOpened = true;
  const path = typeof screen === 'string' ? screen : screen.pathname;
  const route = /^(?:\/\(tabs\))?\/?([^?#]*)/.exec(path)![1] || 'index';
  if (tabGroup?.routes.includes(route) && !tabGroup.isOnTop()) {
    const page = formOnTop();
    closedForm = page ? { page, tab: route === 'index' ? '/' : `/${route}` } : null;
    router.dismissTo(screen);
  } else router[way](screen);
}
