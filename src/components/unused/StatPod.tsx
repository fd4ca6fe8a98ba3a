/*
 * Shows figures as tiles that rise and fade in after a delay and shrink slightly under the finger.
 * A row gives its tiles growing delays, so they appear one after another. Each tile keeps its own
 * animated values: the entrance effect drives offset and opacity, the press handlers drive the
 * scale.
 */
import { type ReactElement, useEffect } from 'react';
import { Animated, Easing, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { haptics } from '#platform/haptics';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { COLORS } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { shadow } from '@/theme/shadow';
import { settle, useAnimatedValue, usePressScale } from '../motion';
import { Pressable } from '../Pressable';
import { FontScaleText } from '../text';

interface StatPodProps {
  value: string | number;
  label: string;
  icon?: ReactElement;
  /** "#" and six digits. */
  color?: string;
  /** Milliseconds before it rises. */
  delay?: number;
  style?: StyleProp<ViewStyle>;
  onPress?: () => void;
}

/**
 * The tile background appends 08 to the colour as a hexadecimal alpha, about 3 percent: "#112233"
 * becomes "#11223308". A colour name or a short form would not survive that.
 */
export function StatPod({ value, label, icon, color = COLORS.orange, delay = 0, style, onPress }: StatPodProps) {
  const reducedMotion = useReducedMotion();
  // Starts 20 below its place and, with the opacity beside it, invisible until the effect runs.
  const rise = useAnimatedValue(20);
  const opacity = useAnimatedValue(0);
  const { scale, ...press } = usePressScale(0.95, { duration: 100 }, { duration: 150 });
  // `Easing.back` inside `Easing.out` carries the tile a little above its place before it comes to
  // rest at 0. The fade is done after 400 ms, the rise after 500. A changed delay or motion
  // setting runs the effect again.
  useEffect(() => {
    settle(
      [
        [rise, 0, { duration: 500, easing: Easing.out(Easing.back(1.5)) }],
        [opacity, 1, { duration: 400 }],
      ],
      { delay, reducedMotion },
    );
  }, [delay, reducedMotion, rise, opacity]);

  // The offset comes before the scale, so pressing does not shrink the distance still to rise.
  // `style` comes last: an opacity or transform in it would replace the animated one.
  return (
    <Animated.View style={[{ opacity, transform: [{ translateY: rise }, { scale }] }, style]}>
      <Pressable
        accessibilityRole={onPress && 'button'}
        onPress={onPress}
        onPressIn={() => {
          // The handler does not depend on `onPress`, so a tile without an action is given the
          // same feedback.
          haptics.impact('light');
          press.onPressIn();
        }}
        onPressOut={press.onPressOut}
        style={[styles.tile, { backgroundColor: `${color}08` }]}
      >
        {icon && <View style={styles.icon}>{icon}</View>}
        <FontScaleText style={styles.value}>{value}</FontScaleText>
        <FontScaleText style={[styles.label, { color }]}>{label}</FontScaleText>
      </Pressable>
    </Animated.View>
  );
}

interface StatPodRowProps {
  /** Their labels differ. */
  stats: readonly Pick<StatPodProps, 'value' | 'label' | 'icon' | 'color'>[];
  style?: StyleProp<ViewStyle>;
}

/** Tiles that rise one after another. */
export function StatPodRow({ stats, style }: StatPodRowProps) {
  // The tiles start at 500, 580, 660 ms and so on. The label is the React key, which is why labels
  // must differ, and `share` gives the tiles equal widths.
  return (
    <View style={[styles.row, style]}>
      {stats.map((stat, place) => (
        <StatPod key={stat.label} {...stat} delay={500 + 80 * place} style={styles.share} />
      ))}
    </View>
  );
}

export default StatPod;

const styles = StyleSheet.create({
  tile: {
    alignItems: 'center',
    paddingVertical: 16,
    paddingHorizontal: 12,
    borderRadius: 20,
    overflow: 'hidden',
    ...shadow(GN_ACCENTS.ink, 4, 0.08, 12, 4),
  },
  icon: { marginBottom: 6 },
  value: {
    fontFamily: FONTS.bold,
    fontWeight: '700',
    fontSize: 24,
    fontVariant: ['tabular-nums'],
    color: INK_SURFACES.text,
  },
  label: {
    fontFamily: FONTS.black,
    fontWeight: '900',
    fontSize: 10,
    letterSpacing: 1,
    textTransform: 'uppercase',
    textAlign: 'center',
    marginTop: 4,
  },
  row: { flexDirection: 'row', gap: 12 },
  share: { flex: 1 },
});
