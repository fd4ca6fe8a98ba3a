import { router } from 'expo-router';

/** For pages that a link or a notice can open, with nothing below them. */
export function goBack(): void {
  if (router.canGoBack()) router.back();
  else router.replace('/(tabs)');
}
