/*
 * Runs one value from 0 to 1 after mounting and derives both opacity and position from it, so the
 * two can't drift apart.
 */
import { useEffect } from 'react';
import { Animated, type ViewProps } from 'react-native';
import { between, settle, useAnimatedValue } from '@/components/motion';
import { useReducedMotion } from '@/hooks/useReducedMotion';

/**
 * Starting distance as x and y: above begins 20 higher, right begins 24 to the right, and both end
 * at 0.
 */
const OFFSETS = { nowhere: [0, 0], above: [0, -20], below: [0, 20], right: [24, 0] } as const;

interface AppearingProps extends Pick<ViewProps, 'style' | 'children'> {
  from?: keyof typeof OFFSETS;
  delay?: number;
  duration?: number | 'spring';
}

/** Fades in on the way to its place. */
export function Appearing({ from = 'nowhere', delay = 0, duration = 400, style, children }: AppearingProps) {
  const reducedMotion = useReducedMotion();
  // With reduced motion the value starts at 1, so the first frame already shows the children in
  // place.
  const arrival = useAnimatedValue(reducedMotion ? 1 : 0);
  useEffect(() => {
    const movement = duration === 'spring' ? { damping: 18, stiffness: 140 } : { duration };
    settle([[arrival, 1, movement]], { delay, reducedMotion });
  }, [arrival, delay, duration, reducedMotion]);
  const [x, y] = OFFSETS[from];
  const transform = [{ translateX: between<number>(arrival, x, 0) }, { translateY: between<number>(arrival, y, 0) }];
  return <Animated.View style={[style, { opacity: arrival, transform }]}>{children}</Animated.View>;
}
