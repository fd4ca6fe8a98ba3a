import { useEffect, useState } from 'react';
import { Animated, Platform } from 'react-native';
import { useReducedMotion } from '@/hooks/useReducedMotion';

/** Spread into an animation: it then runs beside the application's own thread, which a browser cannot do. */
export const onUiThread = { useNativeDriver: Platform.OS !== 'web' };

export function useAnimatedValue(initial: number | (() => number)): Animated.Value {
  const [value] = useState(() => new Animated.Value(typeof initial === 'function' ? initial() : initial));
  return value;
}

/** The value as it moves, for drawings that cannot follow it by themselves. */
export function useValueNow(value: Animated.Value, initial: number): number {
  const [now, setNow] = useState(initial);
  useEffect(() => {
    const listener = value.addListener(({ value: latest }) => setNow(latest));
    return () => value.removeListener(listener);
  }, [value]);
  return now;
}

/** A timed movement when it has a duration, else a spring. */
type Movement = Partial<
  Omit<Animated.TimingAnimationConfig & Animated.SpringAnimationConfig, 'toValue' | 'useNativeDriver'>
>;

export function move(value: Animated.Value, toValue: number, movement: Movement): Animated.CompositeAnimation {
  const config = { ...movement, toValue, ...onUiThread };
  return movement.duration === undefined ? Animated.spring(value, config) : Animated.timing(value, config);
}

/** Brings the parts of something that appears to their places; at once for a worker who wants less motion. */
export function settle(
  parts: readonly (readonly [value: Animated.Value, toValue: number, movement: Movement])[],
  { delay = 0, reducedMotion }: { delay?: number; reducedMotion: boolean },
): void {
  if (reducedMotion) {
    for (const [value, toValue] of parts) value.setValue(toValue);
    return;
  }
  const movements = parts.map(([value, toValue, movement]) => move(value, toValue, movement));
  Animated.sequence([Animated.delay(delay), Animated.parallel(movements)]).start();
}

/** Lets a surface give way under the finger, unless the worker wants less motion. */
export function usePressScale(smallest: number, shrink: Movement, grow: Movement) {
  const reducedMotion = useReducedMotion();
  const scale = useAnimatedValue(1);
  const scaleTo = (toValue: number, movement: Movement) => () => {
    if (!reducedMotion) move(scale, toValue, movement).start();
  };
  return { scale, onPressIn: scaleTo(smallest, shrink), onPressOut: scaleTo(1, grow) };
}
