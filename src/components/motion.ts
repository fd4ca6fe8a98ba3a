import { useEffect, useState } from 'react';
import { Animated, Easing, Platform } from 'react-native';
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

/** There and back again without end, each leg from where the last one ended. */
export function swing(value: Animated.Value, [there, back]: readonly [number, number], movement: Movement) {
  const legs = Animated.sequence([move(value, there, movement), move(value, back, movement)]);
  return Animated.loop(legs, { resetBeforeIteration: false });
}

/** Runs from 0 to 1 and back while it is on, and rests at 0. */
export function usePulse(isOn: boolean, legMs: number): Animated.Value {
  const pulse = useAnimatedValue(0);
  useEffect(() => {
    if (!isOn) return;
    const pulsing = swing(pulse, [1, 0], { duration: legMs });
    pulsing.start();
    return () => {
      pulsing.stop();
      pulse.setValue(0);
    };
  }, [isOn, legMs, pulse]);
  return pulse;
}

/** What a value that runs from 0 to 1 stands for. */
export function between<End extends number | string>(value: Animated.Value, from: End, to: End) {
  return value.interpolate<End>({ inputRange: [0, 1], outputRange: [from, to] as number[] | string[] });
}

interface Approach {
  duration: number;
  delay?: number;
  /** Where it stands at first. */
  from?: number;
  reducedMotion: boolean;
}

/** Follows its target and slows down towards it. For sizes and drawings, which only the application's thread can move. */
export function useEasedValue(
  target: number,
  { duration, delay = 0, from = 0, reducedMotion }: Approach,
): Animated.Value {
  const value = useAnimatedValue(reducedMotion ? target : from);
  useEffect(() => {
    if (reducedMotion) return value.setValue(target);
    const easing = Easing.out(Easing.cubic);
    const movement = Animated.timing(value, { toValue: target, duration, delay, easing, useNativeDriver: false });
    movement.start();
    return () => movement.stop();
  }, [target, duration, delay, reducedMotion, value]);
  return value;
}
