import { type Href, router } from 'expo-router';

/**
 * Opens a screen and leaves nothing below it. A link opens the application on top of what is there, and that may be
 * another worker's, or the same screens once more.
 */
export function openAlone(screen: Href): void {
  if (router.canDismiss()) router.dismissAll();
  router.replace(screen);
}
