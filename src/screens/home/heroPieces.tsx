/*
 * Draws the thin progress bar of the hero card: a track, a coloured fill that eases to its share
 * of the width, and a sheen that brightens towards the fill's right end. Only the fill's width is
 * animated; the sheen is a drawing of fixed size that the growing fill uncovers.
 */
import { Animated, StyleSheet, View } from 'react-native';
import Svg, { Defs, LinearGradient, Rect, Stop } from 'react-native-svg';
import { useGradientId } from '@/components/gradient';
import { between, useEasedValue } from '@/components/motion';
import { INK_SURFACES, RADII, withOpacity } from '@/theme/ink';
import { shadow } from '@/theme/shadow';

/**
 * Size of the drawing, with its height also setting that of the track and the fill. It is anchored
 * to the right of the fill and clipped, so a narrow fill shows the bright end and not a squeezed
 * gradient.
 */
const SHEEN = { width: 360, height: 6 };

interface HeroFillBarProps {
  /** From 0 to 1. */
  progress: number;
  /**
   * Tints both the fill and the glow around it.
   */
  color: string;
  reducedMotion?: boolean;
}

export function HeroFillBar({ progress, color, reducedMotion = false }: HeroFillBarProps) {
  // Clamped before easing, so 1.4 fills the track and -0.2 leaves it empty; the fill cannot run
  // past its track.
  const filled = useEasedValue(Math.min(1, Math.max(0, progress)), { duration: 1000, reducedMotion });
  // Links the Rect to its gradient: the id on the definition and the one in url(#…) must be the
  // same.
  const gradient = useGradientId();
  // The width is a share of the track, so 0.5 gives 50% whatever the track measures.
  const fill = { width: between(filled, '0%', '100%'), backgroundColor: color };
  return (
    <View style={styles.track}>
      <Animated.View style={[styles.fill, shadow(color, 0, 0.6, 8, 0), fill]}>
        <View style={styles.sheen}>
          <Svg {...SHEEN}>
            <Defs>
              <LinearGradient id={gradient} x1={0} y1={0} x2={1} y2={0}>
                <Stop offset={0} stopColor={INK_SURFACES.text} stopOpacity={0} />
                <Stop offset={0.55} stopColor={INK_SURFACES.text} stopOpacity={0.12} />
                <Stop offset={1} stopColor={INK_SURFACES.text} stopOpacity={0.5} />
              </LinearGradient>
            </Defs>
            <Rect {...SHEEN} fill={`url(#${gradient})`} />
          </Svg>
        </View>
      </Animated.View>
    </View>
  );
}

const styles = StyleSheet.create({
  track: { height: SHEEN.height, borderRadius: RADII.pill, backgroundColor: withOpacity(INK_SURFACES.text, 0.13) },
  fill: { height: SHEEN.height, borderRadius: RADII.pill },
  sheen: { ...StyleSheet.absoluteFill, alignItems: 'flex-end', borderRadius: RADII.pill, overflow: 'hidden' },
});
