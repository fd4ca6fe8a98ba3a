import { router } from 'expo-router';
import { reopenClosedForm } from './openScreen';

/** Also for pages that a link or a notice can open, with nothing below them. */
export function goBack(): void {
  if (reopenClosedForm()) return;
  if (router.canGoBack()) router.back();
  else router.replace('/(tabs)');
}
