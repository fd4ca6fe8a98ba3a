/*
 * Wraps a section in an animated view that brings it in when it mounts, driven by one value that
 * runs from 0 to 1.
 */
import { type ReactNode, useEffect } from 'react';
import { Animated, type ViewProps } from 'react-native';
import { between, settle, useAnimatedValue } from '@/components/motion';
import { shouldDisableShellAnimatedTransitions } from '@/config/featureFlags';
import { useReducedMotion } from '@/hooks/useReducedMotion';

interface EnteringProps extends Pick<ViewProps, 'accessibilityRole' | 'style'> {
  delay?: number;
  /** Only fades in, over this time. */
  fadeMs?: number;
  children: ReactNode;
}

/** A section that fades in while it slides down to its place. */
export function Entering({ delay = 0, fadeMs, style, ...view }: EnteringProps) {
  const isStill = useReducedMotion() || shouldDisableShellAnimatedTransitions();
  // With motion reduced or switched off it starts at 1, so the section is in place from the first
  // render.
  const arrival = useAnimatedValue(isStill ? 1 : 0);
  useEffect(() => {
    // A fade time gives a timed change with no slide; without one, or with 0, a spring brings the
    // section down from 14 above its place.
    const movement = fadeMs ? { duration: fadeMs } : { damping: 18, stiffness: 140 };
    settle([[arrival, 1, movement]], { delay, reducedMotion: isStill });
  }, [arrival, delay, fadeMs, isStill]);
  const transform = [{ translateY: between(arrival, fadeMs ? 0 : -14, 0) }];
  return <Animated.View {...view} style={[style, { opacity: arrival, transform }]} />;
}
