import { router, usePathname } from 'expo-router';
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { Gesture, GestureDetector } from 'react-native-gesture-handler';
import { isTabSwipe, resolveWorkerTabSwipeRoute } from './workerTabs';

/** Takes the worker to the next tab with the finger. What scrolls up and down keeps its own gesture. */
export function TabSwipe({ children }: { children: ReactNode }) {
  const pathname = usePathname();
  const swipe = Gesture.Pan()
    .runOnJS(true)
    .activeOffsetX([-24, 24])
    .failOffsetY([-28, 28])
    .onEnd(({ translationX, translationY }) => {
      const route = isTabSwipe(translationX, translationY) && resolveWorkerTabSwipeRoute(pathname, translationX);
      if (route) router.navigate(route);
    });
  return (
    <GestureDetector gesture={swipe} touchAction="pan-y">
      <View style={styles.host}>{children}</View>
    </GestureDetector>
  );
}

const styles = StyleSheet.create({ host: { flex: 1 } });
