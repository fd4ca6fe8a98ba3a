/*
 * Draws progress as an arc that closes into a circle, in a large form with glow, bounce and tick
 * and in a small one with just a number. Both use the same inner ring, which eases the arc towards
 * a new progress. The large form first limits its progress to 0 to 1, and a hook then picks the
 * reaction from it: calm, glowing or celebrating.
 */
import { type ReactNode, type Ref, useEffect } from 'react';
import { Animated, StyleSheet, View } from 'react-native';
import Svg, { Circle, type CircleProps } from 'react-native-svg';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { GN_ACCENTS, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { fromTheTop } from '../../Arc';
import { between, move, swing, useAnimatedValue, useEasedValue } from '../../motion';
import { type } from '../../pageStyles';
import { FontScaleText } from '../../text';
import { disc, shapes } from './shapes';

const AMBER = TONES.amber.base;
/**
 * As a part of the goal: from here up to the goal the glow swings.
 */
const NEAR_THE_GOAL = 0.8;

// An animated component is handed `collapsable`, which a browser's circle does not know.
const AnimatedCircle = Animated.createAnimatedComponent(
  ({ collapsable: _, ...circle }: CircleProps & { collapsable?: boolean; ref?: Ref<Circle> }) => <Circle {...circle} />,
);

interface RingProps {
  /**
   * From 0 to 1; the ring itself does not limit it.
   */
  progress: number;
  size: number;
  strokeWidth: number;
  duration: number;
  children?: ReactNode;
}

function Ring({ progress, size, strokeWidth, duration, children }: RingProps) {
  const drawn = useEasedValue(progress, { duration, reducedMotion: useReducedMotion() });
  // A stroke lies half on each side of its circle, so the radius is reduced by half the stroke to
  // keep it inside. Size 200 with stroke 12 gives 94, and the outer edge is at 94 + 6 = 100.
  const circle = { cx: size / 2, cy: size / 2, r: (size - strokeWidth) / 2, fill: 'none', strokeWidth };
  // The arc is one dash as long as the whole circle, moved out of view by its offset. At radius 94
  // the length is about 591: progress 0 leaves an offset of 591 and no arc, 0.25 one of about 443,
  // and 1 leaves 0 and a full circle.
  const length = 2 * Math.PI * circle.r;
  return (
    <View style={disc(size)}>
      <View style={[StyleSheet.absoluteFill, fromTheTop]}>
        <Svg width={size} height={size}>
          <Circle {...circle} stroke={withOpacity(INK_SURFACES.text, 0.08)} />
          <AnimatedCircle
            {...circle}
            stroke={AMBER}
            strokeDasharray={[length]}
            strokeDashoffset={between(drawn, length, 0)}
            strokeLinecap="round"
          />
        </Svg>
      </View>
      {children}
    </View>
  );
}

interface ActivityRingProps {
  progress: number;
  size?: number;
  strokeWidth?: number;
  showPercentage?: boolean;
  goalHours?: number;
  currentHours?: number;
  /** Takes the place of the percentage. */
  children?: ReactNode;
}

/** The day's hours: it glows near the goal and bounces at it. */
export function ActivityRing(props: ActivityRingProps) {
  // `progress` is left out here because the next line defines it anew, limited.
  const { size = 200, strokeWidth = 12, showPercentage = false, goalHours = 8, currentHours = 0, children } = props;
  // A progress that is no number passes through both limits and becomes 0 at the end.
  const progress = Math.min(1, Math.max(0, props.progress)) || 0;
  const { glowOpacity, glowScale, scale } = useCelebration(progress);
  // Becomes false when the percentage is off, which React draws as nothing. The hours are shown as
  // given and are not checked against `progress`.
  const percentage = showPercentage && (
    <>
      <FontScaleText style={type.title}>{`${Math.round(progress * 100)}%`}</FontScaleText>
      <FontScaleText style={type.small}>{`${currentHours.toFixed(1)} / ${goalHours}h`}</FontScaleText>
    </>
  );
  const glow = { opacity: glowOpacity, transform: [{ scale: glowScale }] };
  // The bounce scales the outermost view, so glow, ring and tick move together. The tick depends
  // on progress alone and therefore also appears with reduced motion.
  return (
    <Animated.View style={[disc(size), { transform: [{ scale }] }]}>
      <Animated.View style={[disc(size + 20, AMBER), shapes.behind, glow]} />
      <Ring {...{ progress, size, strokeWidth }} duration={800}>
        {children ?? percentage}
      </Ring>
      {progress >= 1 && (
        <View style={[disc(32, AMBER), styles.done]}>
          <FontScaleText allowFontScaling={false} style={[type.strong, { color: GN_ACCENTS.ink }]}>
            ✓
          </FontScaleText>
        </View>
      )}
    </Animated.View>
  );
}

/**
 * Owns the three animated values and returns them for the caller to put into styles. As progress
 * arrives limited, going further past the goal changes nothing and does not repeat the bounce.
 */
function useCelebration(progress: number) {
  const reducedMotion = useReducedMotion();
  const glowOpacity = useAnimatedValue(0);
  const glowScale = useAnimatedValue(1);
  const scale = useAnimatedValue(1);
  useEffect(() => {
    const react = () => {
      // Fades any glow left from an earlier progress. Reduced motion always ends here, even at the
      // goal.
      if (reducedMotion || progress < NEAR_THE_GOAL) {
        return Animated.parallel([move(glowOpacity, 0, { duration: 300 }), move(glowScale, 1, { duration: 300 })]);
      }
      if (progress < 1) {
        const leg = { duration: 800 };
        return Animated.parallel([swing(glowOpacity, [0.5, 0.2], leg), swing(glowScale, [1.05, 1], leg)]);
      }
      // At the goal the glow is set to a steady state at once, and only the ring moves: up to 1.1
      // and back to 1, one after the other.
      glowOpacity.setValue(0.6);
      glowScale.setValue(1);
      return Animated.sequence([
        move(scale, 1.1, { damping: 6, stiffness: 200 }),
        move(scale, 1, { damping: 10, stiffness: 150 }),
      ]);
    };
    const reaction = react();
    reaction.start();
    // Stops the running reaction before the next one starts, so that two do not drive the same
    // values. A bounce cut short would leave the ring enlarged, hence the reset; the glow keeps
    // its value, from which the next reaction carries on.
    return () => {
      reaction.stop();
      scale.setValue(1);
    };
  }, [progress, reducedMotion, glowOpacity, glowScale, scale]);
  return { glowOpacity, glowScale, scale };
}

interface MiniActivityRingProps {
  progress: number;
  size?: number;
  strokeWidth?: number;
  label?: string;
}

/**
 * Uses `progress` as it comes for both arc and number, so the caller keeps it from 0 to 1. The
 * number has no percent sign: 0.42 is drawn as 42.
 */
export function MiniActivityRing({ progress, size = 60, strokeWidth = 6, label }: MiniActivityRingProps) {
  return (
    <View style={[shapes.centre, styles.mini]}>
      <Ring {...{ progress, size, strokeWidth }} duration={600}>
        <FontScaleText style={type.strong}>{Math.round(progress * 100)}</FontScaleText>
      </Ring>
      {!!label && <FontScaleText style={type.kicker}>{label.toUpperCase()}</FontScaleText>}
    </View>
  );
}

/**
 * `done` pins the tick to the bottom right of the ring's square, over the arc and outside the
 * flow, so the content in the middle does not shift when it appears.
 */
const styles = StyleSheet.create({ done: { position: 'absolute', right: 0, bottom: 0 }, mini: { gap: 6 } });
