/*
 * Fills its parent with a gradient over which up to three soft, coloured blobs drift. The layer
 * measures itself first, since the blobs' size and paths are worked out in pixels. One looping
 * clock is shared by all the blobs, and each turns it into its own position through a table taken
 * from its orbit.
 */
import { useState } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import Svg, { Circle, Defs, RadialGradient, Rect, Stop } from 'react-native-svg';
import { toTransparent } from '@/theme/ink';
import { LinearBlend, useGradientId } from '../../gradient';
import { decorative } from '../../Icon';
import { resolveInkGlowLayoutSize } from '../../InkGlow';
import { useAmbientLoop } from './loop';

interface Orbit {
  /** Centre and reach, as parts of the width (x) and the height (y). */
  x: number;
  y: number;
  ax: number;
  ay: number;
  /** Turns a loop. */
  fx: number;
  fy: number;
  phase: number;
}

/**
 * The third orbit, for example, keeps its centre between 0.35 and 0.75 of the width. The x values
 * must differ, as they serve as keys.
 */
export const ORBITS: readonly Orbit[] = [
  { x: 0.28, y: 0.3, ax: 0.16, ay: 0.18, fx: 1, fy: 0.8, phase: 0 },
  { x: 0.74, y: 0.7, ax: 0.14, ay: 0.2, fx: 0.9, fy: 1.1, phase: 1.7 },
  { x: 0.55, y: 0.45, ax: 0.2, ay: 0.22, fx: 0.6, fy: 0.7, phase: 3.1 },
];

/** The parts of the width and the height at which a blob stands at a moment of the loop. */
export function blobPlace({ x, y, ax, ay, fx, fy, phase }: Orbit, t: number): { x: number; y: number } {
  // At t = 0 the first orbit gives x = 0.28 + 0 and y = 0.3 + 0.18, that is 0.48.
  return { x: x + Math.sin(t * fx + phase) * ax, y: y + Math.cos(t * fy + phase) * ay };
}

// The orbits as tables, which the phone follows without asking the application at every frame.
const moments = Array.from({ length: 65 }, (_, step) => (step / 64) * 2 * Math.PI);

interface LiquidBackgroundProps {
  base: readonly string[];
  /** Only the first three are drawn. */
  blobs: readonly string[];
  borderRadius?: number;
  /** Milliseconds for one round. */
  duration?: number;
  blobOpacity?: number;
}

export function LiquidBackground({
  base,
  blobs,
  borderRadius = 0,
  duration = 9000,
  blobOpacity = 0.85,
}: LiquidBackgroundProps) {
  // Zero until the first layout, and nothing is drawn while either side is zero.
  const [{ w, h }, setSize] = useState({ w: 0, h: 0 });
  const clock = useAmbientLoop(duration);
  const gradient = useGradientId();
  // The orbits are cut to the number of colours, so a blob that is drawn has one: two colours give
  // two blobs, and five still give three.
  return (
    <View
      {...decorative}
      onLayout={({ nativeEvent }) => setSize((previous) => resolveInkGlowLayoutSize(previous, nativeEvent.layout))}
      style={[styles.layer, { borderRadius }]}
    >
      {w > 0 && h > 0 && (
        <>
          <Svg width={w} height={h}>
            <LinearBlend id={gradient} colors={base} to={{ x: 1, y: 1 }} />
            <Rect width={w} height={h} fill={`url(#${gradient})`} />
          </Svg>
          {ORBITS.slice(0, blobs.length).map((orbit, place) => (
            <Blob key={orbit.x} color={blobs[place]!} opacity={blobOpacity} orbit={orbit} clock={clock} w={w} h={h} />
          ))}
        </>
      )}
    </View>
  );
}

interface BlobProps {
  color: string;
  opacity: number;
  orbit: Orbit;
  /**
   * Read as radians from 0 to a full turn, the range the tables cover.
   */
  clock: Animated.Value;
  w: number;
  h: number;
}

function Blob({ color, opacity, orbit, clock, w, h }: BlobProps) {
  // The fill finds its gradient by this id, so blobs that shared one could end up with the same
  // colour.
  const gradient = useGradientId();
  // Measured on the longer side: a layer of 400 by 800 gets a radius of 336.
  const radius = 0.42 * Math.max(w, h);
  const places = moments.map((t) => blobPlace(orbit, t));
  // The transform moves the top left corner, so the radius is taken off to put the centre on the
  // orbit. With a width of 400 and a radius of 336, a place of 0.28 gives 112 - 336 = -224. Both
  // ranges come from the same moments and so have equal lengths, as interpolation requires.
  const translateX = clock.interpolate({ inputRange: moments, outputRange: places.map(({ x }) => x * w - radius) });
  const translateY = clock.interpolate({ inputRange: moments, outputRange: places.map(({ y }) => y * h - radius) });
  return (
    <Animated.View style={[styles.blob, { opacity, transform: [{ translateX }, { translateY }] }]}>
      <Svg width={2 * radius} height={2 * radius}>
        <Defs>
          <RadialGradient id={gradient}>
            <Stop offset={0} stopColor={color} />
            <Stop offset={1} stopColor={toTransparent(color)} />
          </RadialGradient>
        </Defs>
        <Circle cx={radius} cy={radius} r={radius} fill={`url(#${gradient})`} />
      </Svg>
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, overflow: 'hidden', pointerEvents: 'none' },
  blob: { position: 'absolute', top: 0, left: 0 },
});
