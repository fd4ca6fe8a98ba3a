/*
 * Draws tab bar icons that hop when their tab becomes the current one. Both exported components
 * own their animated values and start them from an effect on focus, with hop building the spring
 * for size and lift. CentreBox draws the coloured square that the centre variant and the
 * attendance button share. With reduced motion the values go straight to rest, and focus shows
 * through the background colour alone.
 */
import { type ReactElement, useEffect } from 'react';
import { Animated, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { COLORS } from '@/theme';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { shadow } from '@/theme/shadow';
import { move, useAnimatedValue } from '../motion';

/**
 * Shared by the centre variant, which puts it on CentreBox, and by the attendance button, which
 * puts it on its animated wrapper.
 */
const raised = shadow(GN_ACCENTS.ink, 8, 0.3, 12, 12);

/** Springs out to a peak and back to rest; to rest alone when nothing hops. */
function hop(isHopping: boolean, value: Animated.Value, peak: number, rest: number, [lively, calm] = [10, 15]) {
  if (!isHopping) return move(value, rest, { damping: 15, stiffness: 300 });
  return Animated.sequence([
    move(value, peak, { damping: lively, stiffness: 400 }),
    move(value, rest, { damping: calm, stiffness: 300 }),
  ]);
}

interface AnimatedTabIconProps {
  icon: ReactElement;
  /** Whether its tab is the current one. */
  focused: boolean;
  /**
   * For the default variant; the centre one takes its colours from CentreBox.
   */
  activeBackgroundColor?: string;
  size?: number;
  /** Behind a focused icon in the centre. */
  showGlow?: boolean;
  /**
   * Comes last on the outer view, so a transform in it would replace the hop.
   */
  style?: StyleProp<ViewStyle>;
  variant?: 'default' | 'center';
}

/** Hops when its tab comes to the front. */
export function AnimatedTabIcon({
  icon,
  focused,
  activeBackgroundColor = `${COLORS.yellow}50`,
  size = 44,
  showGlow = false,
  style,
  variant = 'default',
}: AnimatedTabIconProps) {
  const reducedMotion = useReducedMotion();
  const scale = useAnimatedValue(1);
  const lift = useAnimatedValue(0);
  const glow = useAnimatedValue(0);

  // Runs on mounting too, so an icon that starts out focused hops at once. Starting an animation
  // on a value ends the one still running on it, so a quick change of tab carries on from where
  // the icon stands. Size and lift return to rest, while the glow stays at 0.5 as long as the tab
  // is current.
  useEffect(() => {
    const isHopping = focused && !reducedMotion;
    Animated.parallel([
      hop(isHopping, scale, 1.15, 1),
      hop(isHopping, lift, -3, 0),
      isHopping && showGlow ? move(glow, 0.5, { duration: 200 }) : move(glow, 0, { duration: 150 }),
    ]).start();
  }, [focused, showGlow, reducedMotion, scale, lift, glow]);

  const isCentre = variant === 'center';
  // One value drives both opacity and size of the glow: halfway, at 0.25, it is a quarter opaque
  // and at its natural size.
  const glowScale = glow.interpolate({ inputRange: [0, 0.5], outputRange: [0.8, 1.2], extrapolate: 'clamp' });
  return (
    <Animated.View style={[styles.box, { transform: [{ translateY: lift }, { scale }] }, style]}>
      {isCentre && showGlow && focused && (
        <Animated.View style={[styles.glow, { opacity: glow, transform: [{ scale: glowScale }] }]} />
      )}
      {isCentre ? (
        <CentreBox size={size} focused={focused} style={raised}>
          {icon}
        </CentreBox>
      ) : (
        <View
          style={[
            styles.box,
            { width: size, height: size, borderRadius: size / 4 },
            focused && { backgroundColor: activeBackgroundColor },
          ]}
        >
          {icon}
        </View>
      )}
    </Animated.View>
  );
}

/**
 * The corner radius follows the size, so a box of 48 gets 16.
 */
function CentreBox({
  size,
  focused,
  style,
  children,
}: {
  size: number;
  focused: boolean;
  style?: ViewStyle;
  children: ReactElement;
}) {
  const backgroundColor = focused ? COLORS.yellow : INK_SURFACES.surfaceRaised;
  return (
    <View style={[styles.box, { width: size, height: size, borderRadius: size / 3, backgroundColor }, style]}>
      {children}
    </View>
  );
}

/** The attendance button, which rises above the tab bar. */
export function AnimatedPontajIcon({
  icon,
  focused,
  size = 64,
}: {
  icon: ReactElement;
  focused: boolean;
  size?: number;
}) {
  const reducedMotion = useReducedMotion();
  const scale = useAnimatedValue(1);
  // Starts at the resting opacity of the effect below, so an unfocused button does not change on
  // mounting.
  const shadowOpacity = useAnimatedValue(0.3);

  useEffect(() => {
    const isHopping = focused && !reducedMotion;
    Animated.parallel([
      hop(isHopping, scale, 1.1, 1, [8, 12]),
      isHopping ? move(shadowOpacity, 0.5, { duration: 200 }) : move(shadowOpacity, 0.3, { duration: 150 }),
    ]).start();
  }, [focused, reducedMotion, scale, shadowOpacity]);

  // The shadow sits on this wrapper and not on CentreBox because its opacity is animated, which
  // needs an Animated.View. shadowOpacity has to follow raised, or a fixed opacity in there would
  // win.
  return (
    <Animated.View style={[styles.box, styles.above, raised, { shadowOpacity, transform: [{ scale }] }]}>
      <CentreBox size={size} focused={focused}>
        {icon}
      </CentreBox>
    </Animated.View>
  );
}

export default AnimatedTabIcon;

const styles = StyleSheet.create({
  box: { alignItems: 'center', justifyContent: 'center' },
  glow: { position: 'absolute', width: 80, height: 80, borderRadius: 40, backgroundColor: COLORS.yellow },
  above: { top: -32 },
});
