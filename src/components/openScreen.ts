import { type Href, router } from 'expo-router';

interface TabGroup {
  routes: readonly string[];
  isOnTop(): boolean;
  /** The address of the page in front of all others, where it has a form. */
  formOnTop(): string | null;
}

let tabGroup: TabGroup | null = null;
let closedForm: string | null = null;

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

/** The form that has made room for the tab in front, once. */
export function takeClosedForm(): string | null {
  const form = closedForm;
  closedForm = null;
  return form;
}

/**
 * Opens a screen that is or may be a tab. There is one tab group, and the worker's services live as long as it does:
 * from a screen above it, the way to a tab leads back to it, where the router by itself would open a second one.
 */
export function openScreen(screen: Href, way: 'push' | 'navigate' = 'push'): void {
  const path = typeof screen === 'string' ? screen : screen.pathname;
  const route = /^(?:\/\(tabs\))?\/?([^?#]*)/.exec(path)![1] || 'index';
  if (tabGroup?.routes.includes(route) && !tabGroup.isOnTop()) {
    closedForm = formOnTop();
    router.dismissTo(screen);
  } else router[way](screen);
}
