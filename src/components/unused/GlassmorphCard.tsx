/*
 * Draws cards from see-through layers of a theme colour, a statistic card built on them, and a
 * background of coloured bands that can trail the scrolling. A card with neither an action nor
 * `pressable` is a plain view; otherwise the same content and outer style go to a wrapper that
 * shrinks and changes its shadow while a finger is down. The statistic card passes on no action,
 * so it stays a plain view. Reduced motion stops the shadow change and the trailing bands here,
 * while the press scale is left to the shared motion hook.
 */
import type { ReactElement, ReactNode } from 'react';
import {
  Animated,
  Dimensions,
  type DimensionValue,
  type StyleProp,
  StyleSheet,
  View,
  type ViewStyle,
} from 'react-native';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { colors } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { shadow } from '@/theme/shadow';
import { move, useAnimatedValue, usePressScale } from '../motion';
import { Pressable } from '../Pressable';
import { FontScaleText } from '../text';

/**
 * The module calls this while it loads, so the tints and the sheen are fixed strings and are not
 * worked out again on each render.
 */
const glass = (opacity: number) => withOpacity(INK_SURFACES.text, opacity);

// The words on the glass are as light as the glass itself, so there is little of it.
const tints = {
  light: { fill: glass(0.075), border: glass(0.3) },
  dark: { fill: glass(0.065), border: glass(0.1) },
  primary: { fill: glass(0.05), border: glass(0.15) },
  accent: { fill: withOpacity(TONES.amber.base, 0.15), border: withOpacity(TONES.amber.base, 0.3) },
} as const;

interface GlassmorphCardProps {
  children?: ReactNode;
  style?: StyleProp<ViewStyle>;
  tint?: keyof typeof tints;
  /** These three are taken for the sake of older callers: what lies behind the card is never blurred. */
  blur?: unknown;
  blurIntensity?: unknown;
  useNativeBlur?: unknown;
  borderWidth?: number;
  /** A sheen behind the content. */
  gradientBorder?: boolean;
  padding?: number;
  borderRadius?: number;
  onPress?: () => void;
  /** Gives way under the finger even without an action. */
  pressable?: boolean;
  testID?: string;
}

/**
 * Builds the visible content once and then chooses what to wrap it in, so both variants look alike
 * at rest.
 */
export function GlassmorphCard({
  children,
  style,
  tint = 'light',
  borderWidth = 1,
  gradientBorder = false,
  padding = 16,
  borderRadius = 20,
  onPress,
  pressable = false,
  testID,
}: GlassmorphCardProps) {
  const { fill, border } = tints[tint];
  // The shadow sits on this outer box and the clipping on the view inside it, because on iOS a
  // view that hides its overflow also cuts off its own shadow. The caller's style comes last and
  // can override both radius and shadow, but a radius given there does not reach the clipped fill;
  // that takes the `borderRadius` prop.
  const box = [{ borderRadius }, shadow(GN_ACCENTS.ink, 4, 0.1, 12, 5), style];
  // The sheen comes before the padded view and is therefore painted behind the children. It is
  // inset by 1 on each side, so its radius is one less than the card's: 19 for the default 20.
  const content = (
    <View style={[styles.clip, { backgroundColor: fill, borderColor: border, borderWidth, borderRadius }]}>
      {gradientBorder && <View style={[styles.sheen, { borderRadius: borderRadius - 1 }]} />}
      <View style={{ padding }}>{children}</View>
    </View>
  );
  // Either prop alone is enough for the pressable variant. The press hooks live in PressableBox,
  // so a plain card sets up no animated values.
  if (!pressable && !onPress) {
    return (
      <View style={box} testID={testID}>
        {content}
      </View>
    );
  }
  return (
    <PressableBox box={box} onPress={onPress} testID={testID}>
      {content}
    </PressableBox>
  );
}

/**
 * A component of its own, because hooks may not be called after the early return in
 * GlassmorphCard.
 */
function PressableBox({
  box,
  onPress,
  testID,
  children,
}: Pick<GlassmorphCardProps, 'onPress' | 'testID'> & { box: StyleProp<ViewStyle>; children: ReactElement }) {
  const reducedMotion = useReducedMotion();
  // What remains after `scale` holds the press handlers. They are called by hand below, since a
  // press has to move the shadow as well.
  const { scale, ...press } = usePressScale(0.98, { duration: 100 }, { duration: 150 });
  const shadowOpacity = useAnimatedValue(0.1);
  // With reduced motion the value is never moved and stays at 0.1. Otherwise it goes to 0.15 in
  // 100 ms on touch and back in 150 ms on release, the same durations as the scale.
  const shade = (opacity: number, duration: number) => {
    if (!reducedMotion) move(shadowOpacity, opacity, { duration }).start();
  };
  // The animated opacity and transform stand after `box`, so they win over a shadowOpacity or
  // transform in the caller's style. Without `onPress` the role is undefined, so a card that
  // merely gives way is not announced as a button.
  return (
    <Animated.View style={[box, { shadowOpacity, transform: [{ scale }] }]}>
      <Pressable
        accessibilityRole={onPress && 'button'}
        onPress={onPress}
        onPressIn={() => {
          press.onPressIn();
          shade(0.15, 100);
        }}
        onPressOut={() => {
          press.onPressOut();
          shade(0.1, 150);
        }}
        testID={testID}
      >
        {children}
      </Pressable>
    </Animated.View>
  );
}

/**
 * The colours need the form "#" and six digits: GlassStatCard appends 20 as a hexadecimal alpha,
 * which is 32 of 255 or about 13 percent.
 */
const trends = {
  up: { arrow: '↑', color: colors.emerald[500] },
  down: { arrow: '↓', color: colors.red[500] },
  neutral: { arrow: '–', color: colors.slate[500] },
} as const;

interface GlassStatCardProps extends Pick<GlassmorphCardProps, 'tint' | 'style'> {
  label: string;
  value: string | number;
  icon?: ReactElement;
  trend?: keyof typeof trends;
}

export function GlassStatCard({ label, value, icon, trend, tint, style }: GlassStatCardProps) {
  // Falls back to neutral only so that there is something to destructure. The badge itself is
  // drawn only when a trend was given, so no trend and "neutral" look different.
  const { arrow, color } = trends[trend ?? 'neutral'];
  return (
    <GlassmorphCard tint={tint} padding={12} style={style}>
      <View style={styles.stat}>
        {icon}
        <View style={styles.texts}>
          <View style={styles.valueRow}>
            <FontScaleText style={styles.value}>{value}</FontScaleText>
            {trend && (
              <View style={[styles.trend, { backgroundColor: `${color}20` }]}>
                <FontScaleText style={[styles.arrow, { color }]}>{arrow}</FontScaleText>
              </View>
            )}
          </View>
          <FontScaleText style={styles.label}>{label}</FontScaleText>
        </View>
      </View>
    </GlassmorphCard>
  );
}

interface GlassBackgroundProps {
  /** How far the content is scrolled; the bands behind it then follow more slowly. */
  scrollY?: Animated.Value;
  style?: StyleProp<ViewStyle>;
  children?: ReactNode;
}

/**
 * Read once while the module loads, so a later change of window size does not alter it. The extra
 * 100 covers the movement: the bands start 50 above the top and shift down by at most 50, so they
 * reach 50 past the window's height at rest and 100 past it at full shift.
 */
const BANDS_HEIGHT = Dimensions.get('window').height + 100;

export function GlassBackground({ scrollY, style, children }: GlassBackgroundProps) {
  const reducedMotion = useReducedMotion();
  // The bands move a quarter as far as the scroll value: 100 gives 25, and from 200 on it stays at
  // 50. Clamping also keeps a negative value, as when a list is pulled down, at 0.
  const translateY =
    scrollY && !reducedMotion
      ? scrollY.interpolate({ inputRange: [0, 200], outputRange: [0, 50], extrapolate: 'clamp' })
      : 0;
  // Later siblings are painted over earlier ones, so the amber band tints the lower part of the
  // surface band between 50 and 60 percent, and the children lie over all three.
  return (
    <View style={[styles.background, style]}>
      <Animated.View style={[styles.bands, { transform: [{ translateY }] }]}>
        <Band from={0} to={100} color={INK_SURFACES.pageBg} opacity={1} />
        <Band from={20} to={60} color={INK_SURFACES.surface} opacity={0.6} />
        <Band from={50} to={80} color={TONES.amber.tint} opacity={0.4} />
      </Animated.View>
      {children}
    </View>
  );
}

function Band({ from, to, color, opacity }: { from: number; to: number; color: string; opacity: number }) {
  // Percentages refer to the height of the bands' container: from 20 to 60 gives a top of 20% and
  // a height of 40%. The explicit type keeps the templates from widening to plain strings, which
  // the style would not accept.
  const place: { top: DimensionValue; height: DimensionValue } = { top: `${from}%`, height: `${to - from}%` };
  return <View style={[styles.band, place, { backgroundColor: color, opacity }]} />;
}

export default GlassmorphCard;

const styles = StyleSheet.create({
  clip: { overflow: 'hidden' },
  sheen: { position: 'absolute', top: 1, right: 1, bottom: 1, left: 1, backgroundColor: glass(0.05) },
  stat: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  texts: { flexShrink: 1 },
  valueRow: { flexDirection: 'row', alignItems: 'center', gap: 8 },
  value: { fontFamily: FONTS.bold, fontWeight: '700', fontSize: 24, color: INK_SURFACES.text },
  trend: { paddingHorizontal: 6, paddingVertical: 2, borderRadius: 4 },
  arrow: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 12 },
  label: { fontFamily: FONTS.regular, fontSize: 13, color: colors.slate[600], marginTop: 2 },
  background: { flex: 1, backgroundColor: INK_SURFACES.pageBg, overflow: 'hidden' },
  bands: { position: 'absolute', top: -50, right: 0, left: 0, height: BANDS_HEIGHT, pointerEvents: 'none' },
  band: { position: 'absolute', right: 0, left: 0 },
});
