/*
 * Draws a round figure with an icon whose colours and movement depend on a state, and a small disc
 * in the same state's colour. Both look the state up in one table, where a row also holds a
 * function that builds the animation. The hook below keeps five animated values for the life of a
 * figure, hands them to the current row and stops the old animation before another begins. The
 * figure binds those values to its styles, so movement needs no new render.
 */
import { useEffect, useState } from 'react';
import { Animated, Easing, StyleSheet, View } from 'react-native';
import { haptics } from '#platform/haptics';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { COLORS } from '@/theme';
import { DEPTH, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { Icon, type IconName } from '../../Icon';
import { between, move, swing } from '../../motion';
import { Pressable } from '../../Pressable';
import { disc, shapes } from './shapes';

export type CharacterState = 'idle' | 'working' | 'sleeping' | 'celebrating' | 'wave' | 'thinking';

/**
 * A mood gets all five but drives just those it picks out; the rest stay where the hook or an
 * earlier mood left them.
 */
type Values = Record<'scale' | 'offset' | 'degrees' | 'glowOpacity' | 'glowScale', Animated.Value>;

interface Mood {
  body: string;
  icon: IconName;
  dot: string;
  indicator: string;
  motion(values: Values): Animated.CompositeAnimation;
}

const { amber, blue, green } = TONES;
const { text, textMuted, surfaceRaised } = INK_SURFACES;
/**
 * Pairs of degrees and milliseconds. One pass adds up to 900 ms and ends at 0, so passes can
 * follow one another without a jump.
 */
const WAVE = [
  [8, 200],
  [-8, 200],
  [5, 150],
  [-5, 150],
  [0, 200],
] as const;

/**
 * The rows live at module level, so a state gives the same object at every render. The effect in
 * useMotionOf depends on that: a row built while rendering would restart the movement each time.
 */
const MOODS: Readonly<Record<CharacterState, Mood>> = {
  idle: {
    body: surfaceRaised,
    icon: 'person-outline',
    dot: amber.tint,
    indicator: blue.base,
    motion: ({ scale }) => swing(scale, [1.03, 1], { duration: 2000 }),
  },
  working: {
    body: green.tint,
    icon: 'time-outline',
    dot: green.tint,
    indicator: green.base,
    motion: ({ scale, glowOpacity, glowScale }) =>
      Animated.parallel([
        swing(scale, [1.04, 1], { duration: 800 }),
        swing(glowOpacity, [0.6, 0.3], { duration: 1000 }),
        swing(glowScale, [1.1, 1], { duration: 1000 }),
      ]),
  },
  sleeping: {
    body: textMuted,
    icon: 'moon-outline',
    dot: textMuted,
    indicator: textMuted,
    motion: ({ scale }) => swing(scale, [1.02, 0.98], { duration: 3000 }),
  },
  celebrating: {
    body: amber.tint,
    icon: 'sparkles-outline',
    dot: amber.tint,
    indicator: amber.base,
    motion: ({ offset }) => swing(offset, [-12, 0], { damping: 4, stiffness: 200 }),
  },
  wave: {
    body: blue.tint,
    icon: 'hand-left-outline',
    dot: amber.tint,
    indicator: blue.base,
    // Three passes make 2700 ms, after which the figure rests upright.
    motion: ({ degrees }) =>
      Animated.sequence([...WAVE, ...WAVE, ...WAVE].map(([to, duration]) => move(degrees, to, { duration }))),
  },
  thinking: {
    body: blue.tint,
    icon: 'reload-outline',
    dot: amber.tint,
    indicator: blue.base,
    // A full turn ends looking as it began, and the linear easing keeps the speed even across that
    // seam.
    motion: ({ degrees }) => Animated.loop(move(degrees, 360, { duration: 2000, easing: Easing.linear })),
  },
};

interface CharacterProps {
  state?: CharacterState;
  size?: number;
  onPress?(): void;
  /** Of the glow while it works. */
  accentColor?: string;
  /** Both draw nothing: a ring is laid around the figure by whoever wants one. */
  showRing?: boolean;
  progress?: number;
}

/** The round figure that stands for the worker. */
export function Character({ state = 'idle', size = 120, onPress, accentColor = COLORS.accent }: CharacterProps) {
  const mood = MOODS[state];
  const { scale, offset, degrees, glowOpacity, glowScale } = useMotionOf(mood);
  // The value counts whole degrees, so the mapping has to go on past its end: 8 must give 8deg and
  // 360 a full turn.
  const transform = [{ scale }, { translateY: offset }, { rotate: between(degrees, '0deg', '1deg') }];
  const glow = { opacity: glowOpacity, transform: [{ scale: glowScale }] };
  // At the default size of 120 the glow is 144 wide, so 12 show on every side, and the icon is 42.
  // A body in the muted colour takes the raised surface colour for its icon instead of the text
  // colour.
  const figure = (
    <Animated.View style={[disc(size), { transform }]}>
      {state === 'working' && <Animated.View style={[disc(size + 24, accentColor), shapes.behind, glow]} />}
      <View style={[disc(size, mood.body), DEPTH.card]}>
        <View style={[disc(size - 8), styles.innerRing]}>
          <Icon name={mood.icon} size={size * 0.35} color={mood.body === textMuted ? surfaceRaised : text} />
        </View>
        <View style={[disc(16, mood.dot), styles.dot]} />
      </View>
    </Animated.View>
  );
  // Without a handler the figure is a plain view: no button role and no haptics.
  if (!onPress) return figure;
  const press = () => {
    haptics.impact('light');
    onPress();
  };
  return (
    <Pressable accessibilityRole="button" onPress={press}>
      {figure}
    </Pressable>
  );
}

function useMotionOf(mood: Mood): Values {
  const reducedMotion = useReducedMotion();
  const [values] = useState<Values>(() => ({
    scale: new Animated.Value(1),
    offset: new Animated.Value(0),
    degrees: new Animated.Value(0),
    glowOpacity: new Animated.Value(0.3),
    glowScale: new Animated.Value(1),
  }));
  useEffect(() => {
    // Stopping an animation leaves its value where it was. Without these resets a figure that
    // stopped thinking at 200 degrees would stay tilted in the next mood. They come before the
    // check for reduced motion so that a still figure also stands straight.
    values.scale.setValue(1);
    values.offset.setValue(0);
    values.degrees.setValue(0);
    if (reducedMotion) return;
    const motion = mood.motion(values);
    motion.start();
    return () => motion.stop();
  }, [mood, reducedMotion, values]);
  return values;
}

export function StatusIndicator({ state, size = 24 }: { state: CharacterState; size?: number }) {
  // Two hex digits are appended below as the alpha, about 13 percent, so the colour has to be in
  // the #rrggbb form.
  const color = MOODS[state].indicator;
  return (
    <View style={[disc(size, `${color}20`), { borderWidth: 2, borderColor: color }]}>
      <Icon name="radio-button-on" size={size * 0.6} color={color} />
    </View>
  );
}

const styles = StyleSheet.create({
  innerRing: { borderWidth: 2, borderColor: withOpacity(text, 0.1) },
  dot: { position: 'absolute', right: 4, bottom: 4, borderWidth: 3, borderColor: text },
});
