/*
 * Fills its parent from the bottom up to a share of the height, with two moving waves as the
 * surface. The layout event supplies the size, one animated value lifts the fill, and each wave
 * slides sideways on a phase of its own. With reduced motion the level is set at once and the
 * waves stand still at their offsets.
 */
import { useEffect, useState } from 'react';
import { Animated, Easing, StyleSheet, View } from 'react-native';
import Svg, { Path } from 'react-native-svg';
import { INK_SURFACES, withOpacity } from '@/theme/ink';
import { decorative } from '../../Icon';
import { useAnimatedValue } from '../../motion';
import { repeatFromHere } from './loop';

/**
 * Height of the wave strip, shared by the path, its Svg and the body below. The body starts at 21,
 * one unit inside the strip, so that no gap opens between them.
 */
const BAND = 22;

/**
 * Unequal durations make the two waves drift against each other. The offset also serves as the
 * React key, so it has to differ between entries.
 */
const WAVES = [
  { duration: 3400, offset: 0 },
  { duration: 5200, offset: 0.45 },
] as const;

/** Four waves on a band twice as wide as the fill, so that it can move by a whole width without a seam. */
export function wavePath(width: number): string {
  // With a width of 100 the waves start at 0, 50, 100 and 150, and the last one ends at 200. Each
  // swings up and then down around y = 10, and the path then closes along the bottom of the strip.
  const waves = [0, 1, 2, 3].map((place) => {
    const x = (place * width) / 2;
    const at = (part: number) => x + part * width;
    return `Q${at(1 / 8)} 0 ${at(1 / 4)} 10Q${at(3 / 8)} 20 ${at(1 / 2)} 10`;
  });
  return `M0 10${waves.join('')}V${BAND}H0Z`;
}

interface WaveFillProps {
  /** How much of the height is filled, from 0 to 1. */
  progress: number;
  color?: string;
  reducedMotion?: boolean;
}

export function WaveFill({
  progress,
  color = withOpacity(INK_SURFACES.text, 0.3),
  reducedMotion = false,
}: WaveFillProps) {
  // Until the first layout both are 0, so no wave is drawn and the fill has no height. Later a
  // height of 200 and a level of 0.25 give a fill of 50.
  const [{ width, height }, setSize] = useState({ width: 0, height: 0 });
  const part = Math.min(1, Math.max(0, progress));
  const rise = useAnimatedValue(0);

  useEffect(() => {
    if (reducedMotion) {
      rise.setValue(part);
      return;
    }
    const rising = Animated.timing(rise, {
      toValue: part,
      duration: 1400,
      easing: Easing.out(Easing.cubic),
      useNativeDriver: false,
    });
    rising.start();
    return () => rising.stop();
  }, [part, reducedMotion, rise]);

  return (
    <View {...decorative} onLayout={({ nativeEvent }) => setSize(nativeEvent.layout)} style={styles.layer}>
      <Animated.View style={[styles.fill, { height: Animated.multiply(rise, height) }]}>
        {width > 0 &&
          WAVES.map((wave) => <Wave key={wave.offset} {...wave} width={width} color={color} isStill={reducedMotion} />)}
        <View style={[styles.body, { backgroundColor: color }]} />
      </Animated.View>
    </View>
  );
}

interface WaveProps {
  duration: number;
  offset: number;
  width: number;
  color: string;
  isStill: boolean;
}

function Wave({ duration, offset, width, color, isStill }: WaveProps) {
  const phase = useAnimatedValue(offset);
  useEffect(() => {
    if (!isStill) return repeatFromHere(phase, offset + 1, duration);
  }, [isStill, offset, duration, phase]);

  // From an offset of 0.45 the phase runs to 1.45, and the modulo brings it back to 0 on the way.
  // That jump from -width to 0 can't be seen, because the pattern repeats every half width.
  const translateX = Animated.modulo(phase, 1).interpolate({ inputRange: [0, 1], outputRange: [0, -width] });
  return (
    <Animated.View style={[styles.wave, { transform: [{ translateX }] }]}>
      <Svg width={2 * width} height={BAND}>
        <Path d={wavePath(width)} fill={color} />
      </Svg>
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
  fill: { position: 'absolute', right: 0, bottom: 0, left: 0, overflow: 'hidden' },
  wave: { position: 'absolute', top: 0, left: 0 },
  body: { position: 'absolute', top: BAND - 1, right: 0, bottom: 0, left: 0 },
});
