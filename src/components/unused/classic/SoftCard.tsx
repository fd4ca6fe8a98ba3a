/*
 * Draws a rounded card that fades in while rising into place, and that can shrink a little under a
 * press. Three animated values carry this: opacity and offset belong to the entry, scale to the
 * press. The entry runs from an effect after mounting, and the press handlers exist only when the
 * card has something to do on a press.
 */
import { type ReactNode, useEffect } from 'react';
import { Animated, Easing, type GestureResponderEvent, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { theme } from '@/theme';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { shadow } from '@/theme/shadow';
import type { SpacingStep } from '@/theme/spacing';
import { onUiThread, useAnimatedValue } from '../../motion';
import { Pressable } from '../../Pressable';

interface SoftCardProps {
  children?: ReactNode;
  style?: StyleProp<ViewStyle>;
  dark?: boolean;
  /** Milliseconds before it comes in. */
  delay?: number;
  /** Lets it shrink a little while it is pressed. */
  hover?: boolean;
  onPress?: (event: GestureResponderEvent) => void;
  padding?: SpacingStep;
  /**
   * When false, the card stands in its final place without an entry, and `delay` has no effect.
   */
  animated?: boolean;
}

export function SoftCard({
  children,
  style,
  dark = false,
  delay = 0,
  hover = true,
  onPress,
  padding = 6,
  animated = true,
}: SoftCardProps) {
  // The card starts out invisible and 20 below its place, so the effect below has to run before
  // anything is seen.
  const opacity = useAnimatedValue(0);
  const offset = useAnimatedValue(20);
  const scale = useAnimatedValue(1);

  useEffect(() => {
    if (!animated) {
      opacity.setValue(1);
      offset.setValue(0);
      return;
    }
    // Shared by both timings so that fade and rise start and end together, 600 ms after the delay.
    const entry = { duration: 600, delay, easing: Easing.out(Easing.cubic), ...onUiThread };
    Animated.parallel([
      Animated.timing(opacity, { toValue: 1, ...entry }),
      Animated.timing(offset, { toValue: 0, ...entry }),
    ]).start();
  }, [animated, delay, opacity, offset]);

  // With `hover` off the scale is never touched and stays at 1.
  const springTo = (toValue: number) => {
    if (hover) Animated.spring(scale, { toValue, friction: 8, ...onUiThread }).start();
  };

  const motion = { opacity, transform: [{ translateY: offset }, { scale }] };
  // The caller's style comes last, so it can replace the background and the padding.
  const look = [styles.card, dark ? styles.dark : styles.light, { padding: theme.spacing[padding] }, style];
  // A plain card takes look and motion on one view, with the motion last so that a caller's
  // opacity or transform cannot undo the entry. A pressable card carries the motion on an outer
  // view, so the whole button moves and shrinks as one.
  if (!onPress) return <Animated.View style={[look, motion]}>{children}</Animated.View>;
  return (
    <Animated.View style={motion}>
      <Pressable
        accessibilityRole="button"
        onPress={onPress}
        onPressIn={() => springTo(0.98)}
        onPressOut={() => springTo(1)}
        style={look}
      >
        {children}
      </Pressable>
    </Animated.View>
  );
}

export default SoftCard;

const styles = StyleSheet.create({
  card: { borderRadius: theme.borderRadius.lg_card, overflow: 'hidden' },
  light: { backgroundColor: INK_SURFACES.surface, ...shadow(GN_ACCENTS.ink, 2, 0.05, 8, 3) },
  dark: { backgroundColor: INK_SURFACES.surfaceRaised, ...shadow(GN_ACCENTS.ink, 8, 0.25, 24, 12) },
});
