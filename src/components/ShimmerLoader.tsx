/*
 * Draws placeholder blocks in the shape of content that is still loading. ShimmerLoader works out
 * the size of one block and, unless the phone asks for reduced motion, puts a looping Sweep inside
 * it. ShimmerCard and ShimmerListItem arrange such blocks as a card and as a list row.
 */
import { useEffect } from 'react';
import { Animated, type DimensionValue, Easing, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { colors } from '@/theme';
import { INK_SURFACES, withOpacity } from '@/theme/ink';
import { decorative } from './Icon';
import { onUiThread, useAnimatedValue } from './motion';
import { SafeLinearGradient } from './SafeLinearGradient';

/**
 * Both the width of the band and how far it travels to each side, so the two stay in step.
 */
const BAND = 200;

interface Preset {
  width?: number;
  height: number;
  borderRadius: number;
}

/**
 * Only the avatar has a width of its own; the others fill what they are given.
 */
const presets = {
  text: { height: 14, borderRadius: 4 },
  title: { height: 24, borderRadius: 6 },
  avatar: { width: 48, height: 48, borderRadius: 24 },
  card: { height: 120, borderRadius: 16 },
  button: { height: 44, borderRadius: 12 },
} as const satisfies Record<string, Preset>;

interface ShimmerLoaderProps {
  width?: number | `${number}%`;
  height?: number;
  borderRadius?: number;
  style?: StyleProp<ViewStyle>;
  variant?: keyof typeof presets;
}

/** Stands where something will be once it has loaded. A size other than the default wins over the variant's. */
export function ShimmerLoader({ width = '100%', height = 16, borderRadius = 8, style, variant }: ShimmerLoaderProps) {
  const reducedMotion = useReducedMotion();
  // Without a variant the given height and radius become the preset, so the choices below come out
  // the same either way.
  const preset: Preset = variant ? presets[variant] : { height, borderRadius };
  // The 100%, 16 and 8 here must match the defaults in the parameters, since they stand for "not
  // given". A title with width 60% becomes 60% by 24 with radius 6; a bare avatar becomes 48 by 48
  // with radius 24.
  const size = {
    width: (width === '100%' ? (preset.width ?? width) : width) as DimensionValue,
    height: height === 16 ? preset.height : height,
    borderRadius: borderRadius === 8 ? preset.borderRadius : borderRadius,
  };
  return (
    <View {...decorative} style={[styles.block, size, style]}>
      {!reducedMotion && <Sweep />}
    </View>
  );
}

/**
 * A component of its own, so that the animation exists only while motion is wanted and ends when
 * this is taken away.
 */
function Sweep() {
  const position = useAnimatedValue(-1);

  useEffect(() => {
    const sweep = Animated.loop(
      Animated.timing(position, {
        toValue: 1,
        duration: 1500,
        easing: Easing.inOut(Easing.ease),
        ...onUiThread,
      }),
    );
    sweep.start();
    // The loop has no end of its own and would run on after the block has gone.
    return () => sweep.stop();
  }, [position]);

  // At -1 the band lies 200 to the left, just outside the block, which clips it; at 0 it starts at
  // the left edge, and at 1 it starts 200 further right. Each round then begins again from the
  // left.
  const translateX = position.interpolate({ inputRange: [-1, 1], outputRange: [-BAND, BAND] });
  return (
    <Animated.View style={[styles.band, { transform: [{ translateX }] }]}>
      <SafeLinearGradient
        colors={['transparent', withOpacity(INK_SURFACES.text, 0.3), 'transparent']}
        style={StyleSheet.absoluteFill}
      />
    </Animated.View>
  );
}

/**
 * An avatar beside two short lines, then three lines that grow shorter like the end of a
 * paragraph.
 */
export function ShimmerCard() {
  return (
    <View style={styles.card}>
      <View style={styles.row}>
        <ShimmerLoader variant="avatar" />
        <View style={styles.beside}>
          <ShimmerLoader variant="title" width="60%" />
          <ShimmerLoader variant="text" width="40%" style={{ marginTop: 8 }} />
        </View>
      </View>
      <ShimmerLoader variant="text" style={{ marginTop: 16 }} />
      <ShimmerLoader variant="text" width="80%" style={{ marginTop: 8 }} />
      <ShimmerLoader variant="text" width="60%" style={{ marginTop: 8 }} />
    </View>
  );
}

/**
 * Its square names no variant, so it keeps the default radius of 8.
 */
export function ShimmerListItem() {
  return (
    <View style={styles.item}>
      <ShimmerLoader width={40} height={40} />
      <View style={styles.beside}>
        <ShimmerLoader variant="title" width="70%" />
        <ShimmerLoader variant="text" width="50%" style={{ marginTop: 4 }} />
      </View>
    </View>
  );
}

export default ShimmerLoader;

/**
 * The block must hide what overflows, or the band would show beside it. The band is tied to top
 * and bottom, so it fits a block of any height.
 */
const styles = StyleSheet.create({
  block: { backgroundColor: colors.slate[200], overflow: 'hidden' },
  band: { position: 'absolute', top: 0, bottom: 0, left: 0, width: BAND },
  card: { backgroundColor: INK_SURFACES.surface, borderRadius: 16, padding: 16 },
  row: { flexDirection: 'row', alignItems: 'center' },
  beside: { flex: 1, marginLeft: 12 },
  item: {
    flexDirection: 'row',
    alignItems: 'center',
    backgroundColor: INK_SURFACES.surface,
    borderRadius: 12,
    paddingVertical: 12,
    paddingHorizontal: 16,
    marginBottom: 8,
  },
});
