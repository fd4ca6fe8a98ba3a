/*
 * Draws a ring that fills with progress and centres its children in it. Arcs of one shape are
 * stacked in drawing order: a faint full track, a soft wider arc for the default colour only, and
 * the gradient arc on top.
 */
import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import Svg from 'react-native-svg';
import { COLORS } from '@/theme';
import { GN_ACCENTS, TONES } from '@/theme/ink';
import { Arc, fromTheTop } from '../Arc';
import { LinearBlend, useGradientId } from '../gradient';
import { decorative } from '../Icon';

interface RadialProgressProps {
  size: number;
  strokeWidth: number;
  /** From 0 to 1. */
  progress: number;
  /**
   * Only makes the track fainter, 0.03 instead of 0.05; it sets nothing in motion.
   */
  isWorking?: boolean;
  color?: string;
  /** Stands in the middle. */
  children?: ReactNode;
}

export function RadialProgress({
  size,
  strokeWidth,
  progress,
  isWorking = false,
  color = COLORS.orange,
  children,
}: RadialProgressProps) {
  const gradient = useGradientId();
  // A stroke lies half on each side of its radius, so the radius gives up half the stroke: size
  // 100 and stroke 10 give radius 45, and the outer edge lands on 50.
  const arc = { centre: size / 2, radius: (size - strokeWidth) / 2, part: progress };
  // Compares the text of the colour, so passing the default explicitly also counts. For another
  // colour the three gradient stops are equal and the arc looks flat.
  const isAccented = color === COLORS.orange;
  return (
    <View style={{ width: size, height: size }}>
      <View {...decorative}>
        <Svg width={size} height={size} style={fromTheTop}>
          <LinearBlend
            id={gradient}
            colors={[color, isAccented ? TONES.amber.base : color, color]}
            to={{ x: 1, y: 1 }}
          />
          <Arc
            {...arc}
            part={1}
            stroke={GN_ACCENTS.ink}
            strokeOpacity={isWorking ? 0.03 : 0.05}
            strokeWidth={strokeWidth}
          />
          {isAccented && <Arc {...arc} stroke={color} strokeOpacity={0.15} strokeWidth={strokeWidth + 4} />}
          <Arc {...arc} stroke={`url(#${gradient})`} strokeWidth={strokeWidth} />
        </Svg>
      </View>
      <View style={styles.middle}>{children}</View>
    </View>
  );
}

export default RadialProgress;

const styles = StyleSheet.create({
  middle: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center' },
});
