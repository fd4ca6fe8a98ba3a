import { useEffect, useRef, useState } from 'react';
import {
  Animated,
  type GestureResponderHandlers,
  type NativeScrollEvent,
  type NativeSyntheticEvent,
  PanResponder,
  type PanResponderGestureState,
} from 'react-native';
import { useLatest } from '@/hooks/useLatest';
import { onUiThread, useAnimatedValue } from './motion';

const CLAIM_AFTER = 10;
const CLOSE_DISTANCE = 100;
/** Points a millisecond. */
const CLOSE_SPEED = 0.5;

interface DownwardSwipe {
  /** How far the sheet was pulled down. */
  offset: Animated.Value;
  panHandlers: GestureResponderHandlers;
  /** For the scrolling content: while it is scrolled down, a swipe belongs to it. */
  scrollProps: {
    onScroll: (event: NativeSyntheticEvent<NativeScrollEvent>) => void;
    scrollEventThrottle: number;
  };
}

/** Lets a sheet be pulled down, without taking touches away from the buttons on it. */
export function useDownwardSwipe({
  isEnabled,
  onSwipedAway,
  page,
}: {
  isEnabled: boolean;
  onSwipedAway: () => void;
  /** Of the scrolling content: another one begins at its top. */
  page?: string;
}): DownwardSwipe {
  const offset = useAnimatedValue(0);
  const latest = useLatest({ isEnabled, onSwipedAway });
  const scrolledBy = useRef(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: for each page
  useEffect(() => {
    scrolledBy.current = 0;
  }, [page]);

  const [gesture] = useState(() => {
    // `dy` begins anew once the sheet has the swipe. On a slow phone most of the way can lie before that.
    let pulledBefore = 0;
    const release = (swipe?: PanResponderGestureState) => {
      const isAway = !!swipe && (pulledBefore + swipe.dy > CLOSE_DISTANCE || swipe.vy > CLOSE_SPEED);
      if (isAway && latest.current.isEnabled) latest.current.onSwipedAway();
      else Animated.spring(offset, { toValue: 0, ...onUiThread }).start();
    };
    return {
      panHandlers: PanResponder.create({
        onMoveShouldSetPanResponder: (_event, { dy }) => {
          pulledBefore = dy;
          return latest.current.isEnabled && dy > CLAIM_AFTER && scrolledBy.current <= 0;
        },
        onPanResponderMove: (_event, { dy }) => offset.setValue(Math.max(0, pulledBefore + dy)),
        onPanResponderRelease: (_event, swipe) => release(swipe),
        onPanResponderTerminate: () => release(),
      }).panHandlers,
      scrollProps: {
        onScroll: ({ nativeEvent }: NativeSyntheticEvent<NativeScrollEvent>) => {
          scrolledBy.current = nativeEvent.contentOffset.y;
        },
        scrollEventThrottle: 16,
      },
    };
  });

  return { offset, ...gesture };
}
