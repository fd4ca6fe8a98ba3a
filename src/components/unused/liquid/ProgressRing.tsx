/*
 * Draws a ring whose coloured part grows to a given progress. The component clamps the progress,
 * animates one value towards it and turns that value into the length of a white arc inside an SVG
 * mask. The two-coloured sweep below the mask is drawn whole, and the mask decides how much of it
 * shows over the muted track. Without motion the value is set directly and nothing grows.
 */
import { type ReactNode, useEffect } from 'react';
import { Animated, Easing, StyleSheet, View } from 'react-native';
import Svg, { G, Mask } from 'react-native-svg';
import { useLiquidMotion } from '@/hooks/liquidMotion';
import { INK_SURFACES, TONES, type ToneName } from '@/theme/ink';
import { Arc, fromTheTop } from '../../Arc';
import { useGradientId } from '../../gradient';
import { useAnimatedValue, useValueNow } from '../../motion';

/** A sweep of colours around the ring, in steps too small to see: first, second and first again. */
const STEPS = 48;

interface ProgressRingProps {
  /** From 0 to 1. */
  progress: number;
  size?: number;
  strokeWidth?: number;
  tone?: ToneName;
  /** Stands in the middle. */
  children?: ReactNode;
}

export function ProgressRing({ progress, size = 92, strokeWidth = 10, tone = 'amber', children }: ProgressRingProps) {
  const { motionEnabled } = useLiquidMotion();
  const mask = useGradientId();
  // A progress of 1.3 counts as 1 and -0.2 as 0. The announced percentage comes from this target
  // and not from the moving value, so a reader hears the end result at once.
  const part = Math.min(1, Math.max(0, progress));
  const shown = useAnimatedValue(() => (motionEnabled ? 0 : part));

  useEffect(() => {
    if (!motionEnabled) {
      shown.setValue(part);
      return;
    }
    // A new progress during the growth stops the old run through the cleanup, and the next one
    // sets out from where the value stands.
    const growth = Animated.timing(shown, {
      toValue: part,
      duration: 900,
      easing: Easing.out(Easing.cubic),
      useNativeDriver: false,
    });
    growth.start();
    return () => growth.stop();
  }, [part, motionEnabled, shown]);

  const centre = size / 2;
  // Half the stroke lies outside the radius, so it is taken off along with one spare unit: a size
  // of 92 and a stroke of 10 give 40, and the outer edge at 45 stays inside the 46 available.
  const radius = centre - strokeWidth / 2 - 1;
  const ring = { centre, radius, strokeWidth };
  // The first colour fills the ring and the second lies over it in 48 arcs. Their opacity climbs
  // from about 0.02 at step 0 to 0.98 at steps 23 and 24 and falls back the same way, so both ends
  // meet at the top without a jump. Each arc is 1.2 steps long, which overlaps its neighbour and
  // hides the joints.
  const [first, second] = TONES[tone].gradient;
  return (
    <View
      accessible
      role="progressbar"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(part * 100)}
      style={{ width: size, height: size }}
    >
      <Svg width={size} height={size} style={fromTheTop}>
        <Mask id={mask}>
          <Reveal {...ring} shown={shown} initial={motionEnabled ? 0 : part} />
        </Mask>
        <Arc {...ring} part={1} stroke={INK_SURFACES.textMuted} />
        {part > 0 && (
          <G mask={`url(#${mask})`}>
            <Arc {...ring} part={1} stroke={first} />
            {Array.from({ length: STEPS }, (_, step) => (
              <Arc
                // biome-ignore lint/suspicious/noArrayIndexKey: a step is nothing but its place.
                key={step}
                {...ring}
                part={1.2 / STEPS}
                transform={`rotate(${(step / STEPS) * 360} ${centre} ${centre})`}
                stroke={second}
                strokeLinecap="butt"
                strokeOpacity={1 - Math.abs((2 * (step + 0.5)) / STEPS - 1)}
              />
            ))}
          </G>
        )}
      </Svg>
      <View style={styles.middle}>{children}</View>
    </View>
  );
}

interface RevealProps {
  centre: number;
  radius: number;
  strokeWidth: number;
  shown: Animated.Value;
  initial: number;
}

/**
 * Following the value in a component of its own keeps the renders of the growth to this one arc,
 * away from the 48 steps. White is what lets the masked content through.
 */
function Reveal({ shown, initial, ...ring }: RevealProps) {
  return <Arc {...ring} part={useValueNow(shown, initial)} stroke="white" />;
}

const styles = StyleSheet.create({
  middle: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center', pointerEvents: 'none' },
});
