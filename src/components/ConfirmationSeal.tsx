/*
 * Draws a round badge, two gradient circles with a tick on top, and lets it fade in while it grows
 * slightly. One animated value, reveal, drives both opacity and scale, so the two cannot drift
 * apart. With reduced motion the value stands at 1 and the seal is simply there.
 */
import { useEffect } from 'react';
import { Animated, Easing, StyleSheet, View } from 'react-native';
import Svg, { Circle, Path } from 'react-native-svg';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { LinearBlend, useGradientId } from './gradient';
import { decorative } from './Icon';
import { onUiThread, useAnimatedValue } from './motion';

/**
 * Width of the coloured ring: the face is a circle with a radius smaller by this much, laid over
 * the rim's full circle.
 */
const RIM = 1.5;

/** The round seal with a tick that confirms a step of the working day. */
export function ConfirmationSeal({ size = 96 }: { size?: number }) {
  const reducedMotion = useReducedMotion();
  // Starts at the end value under reduced motion, so that the first drawing is already complete;
  // the effect below runs only after it.
  const reveal = useAnimatedValue(() => (reducedMotion ? 1 : 0));
  const rim = useGradientId();
  const face = useGradientId();

  useEffect(() => {
    // The setting can change while the seal is on screen. The cleanup has then stopped the growth,
    // and this sets the value to its end instead of leaving it halfway.
    if (reducedMotion) {
      reveal.setValue(1);
      return;
    }
    const growth = Animated.timing(reveal, {
      toValue: 1,
      duration: 320,
      easing: Easing.out(Easing.cubic),
      ...onUiThread,
    });
    growth.start();
    return () => growth.stop();
  }, [reducedMotion, reveal]);

  const scale = reveal.interpolate({ inputRange: [0, 1], outputRange: [0.94, 1] });
  const centre = size / 2;
  // At the default size of 96 the centre lies at 48, the face has a radius of 46.5 and the tick's
  // box measures 40.32.
  const tick = size * 0.42;
  return (
    <Animated.View {...decorative} style={{ width: size, height: size, opacity: reveal, transform: [{ scale }] }}>
      <Svg width={size} height={size}>
        <LinearBlend id={rim} colors={[GN_ACCENTS.steel, GN_ACCENTS.steelSoft, GN_ACCENTS.lime]} to={{ x: 1, y: 1 }} />
        <LinearBlend id={face} colors={[INK_SURFACES.surfaceRaised, INK_SURFACES.surface]} to={{ x: 0.8, y: 1 }} />
        <Circle cx={centre} cy={centre} r={centre} fill={`url(#${rim})`} />
        <Circle cx={centre} cy={centre} r={centre - RIM} fill={`url(#${face})`} />
      </Svg>
      <View style={styles.centre}>
        <Svg width={tick} height={tick} viewBox="0 0 24 24">
          <Path
            d="M20 6 9 17l-5-5"
            fill="none"
            stroke={GN_ACCENTS.lime}
            strokeWidth={2.4}
            strokeLinecap="round"
            strokeLinejoin="round"
          />
        </Svg>
      </View>
    </Animated.View>
  );
}

export default ConfirmationSeal;

const styles = StyleSheet.create({
  centre: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center' },
});
