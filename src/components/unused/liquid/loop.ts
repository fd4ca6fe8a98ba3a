import { useEffect } from 'react';
import { Animated, Easing } from 'react-native';
import { useLiquidMotion } from '@/hooks/liquidMotion';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { onUiThread, useAnimatedValue } from '../../motion';

/** Runs a value to its end again and again, each time from where it stood at first. Answers what stops it. */
export function repeatFromHere(value: Animated.Value, toValue: number, duration: number): () => void {
  let isStopped = false;
  value.stopAnimation((start) => {
    const leg = () => {
      if (isStopped) return;
      value.setValue(start);
      Animated.timing(value, { toValue, duration, easing: Easing.linear, ...onUiThread }).start(
        ({ finished }) => finished && leg(),
      );
    };
    leg();
  });
  return () => {
    isStopped = true;
    value.stopAnimation();
  };
}

/** A clock that runs only while its screen is in front and motion is wanted; it goes on from where it stood. */
export function useAmbientLoop(duration: number, period = 2 * Math.PI): Animated.Value {
  const clock = useAnimatedValue(0);
  const { motionEnabled } = useLiquidMotion();
  const isRunning = useIsScreenFocused() && motionEnabled;
  useEffect(() => {
    if (isRunning) return repeatFromHere(clock, period, duration);
  }, [isRunning, period, duration, clock]);
  return clock;
}
