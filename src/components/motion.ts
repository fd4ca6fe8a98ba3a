import { useState } from 'react';
import { Animated, Platform } from 'react-native';

/** Spread into an animation: it then runs beside the application's own thread, which a browser cannot do. */
export const onUiThread = { useNativeDriver: Platform.OS !== 'web' };

export function useAnimatedValue(initial: number | (() => number)): Animated.Value {
  const [value] = useState(() => new Animated.Value(typeof initial === 'function' ? initial() : initial));
  return value;
}
