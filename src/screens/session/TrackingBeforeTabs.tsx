import { useNavigationState } from 'expo-router/react-navigation';
import { useSeamlessTracking } from '@/hooks/useSeamlessTracking';

/** Whoever has agreed, and puts his phone away before he has come to the tabs, is recorded all the same. */
export function TrackingBeforeTabs() {
  const areTabsOpen = useNavigationState(({ routes }) => routes.some(({ name }) => name === '(tabs)'));
  return areTabsOpen ? null : <Tracking />;
}

function Tracking() {
  useSeamlessTracking();
  return null;
}
