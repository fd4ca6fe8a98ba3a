/*
 * Wraps a pressable in a squash that follows one animated value: 0 at rest, 1 under the finger,
 * and briefly below 0 when it is let go. With reduced motion the value is left alone and no
 * transform is applied, but the feedback on touch remains.
 */
import type { ReactNode } from 'react';
import { Animated, type StyleProp, type ViewStyle } from 'react-native';
import { SPRINGS } from '@/hooks/liquidMotion';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { feedback } from '@/services/feedback';
import { onUiThread, useAnimatedValue } from './motion';
import { Pressable } from './Pressable';

interface LiquidPressableProps {
  onPress?: () => void;
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
  /** Strength of the squash. */
  intensity?: number;
  disabled?: boolean;
  accessibilityLabel?: string;
  accessibilityHint?: string;
  testID?: string;
}

// A spring counts as settled once nobody sees it move, so that the rebound flows on without a halt.
const lively = { restDisplacementThreshold: 0.05, restSpeedThreshold: 1.5, ...onUiThread };

/** A surface that gives way like jelly under the finger. */
export function LiquidPressable({ style, children, intensity = 1, disabled = false, ...props }: LiquidPressableProps) {
  const reducedMotion = useReducedMotion();
  const press = useAnimatedValue(0);

  // At full intensity a press gives 1.035 by 0.945. Interpolation goes on beyond its range, so the
  // -0.45 of the rebound gives about 0.984 by 1.025: narrower and taller than at rest.
  const squash = {
    transform: [
      { scaleX: press.interpolate({ inputRange: [0, 1], outputRange: [1, 1 + 0.035 * intensity] }) },
      { scaleY: press.interpolate({ inputRange: [0, 1], outputRange: [1, 1 - 0.055 * intensity] }) },
    ],
  };

  return (
    <AnimatedPressable
      {...props}
      accessibilityRole="button"
      disabled={disabled}
      onPressIn={() => {
        feedback('navigate');
        if (!reducedMotion) Animated.spring(press, { toValue: 1, ...SPRINGS.jellyIn, ...lively }).start();
      }}
      onPressOut={() => {
        if (reducedMotion) return;
        // Starting a spring stops the one that still runs on the same value, so a quick tap
        // rebounds from wherever the squash had got to, and a new press cuts the rebound short.
        Animated.sequence([
          Animated.spring(press, { toValue: -0.45, ...SPRINGS.jellyOut, ...lively }),
          Animated.spring(press, { toValue: 0, ...SPRINGS.settle, ...lively }),
        ]).start();
      }}
      style={[style, !reducedMotion && squash]}
    >
      {children}
    </AnimatedPressable>
  );
}

/**
 * Made once for the module; made during a render, it would be a new component type each time and
 * would mount its children anew.
 */
const AnimatedPressable = Animated.createAnimatedComponent(Pressable);

export default LiquidPressable;
