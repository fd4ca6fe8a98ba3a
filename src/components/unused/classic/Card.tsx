/*
 * Draws a rounded, padded box around its children. The look is built once and then goes either to
 * a plain view or, when there is a press handler, to a pressable that shrinks slightly under the
 * finger. A tinted corner can be laid behind the children.
 */
import type { ReactNode } from 'react';
import { type GestureResponderEvent, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { COLORS, theme } from '@/theme';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { shadow } from '@/theme/shadow';
import type { SpacingStep } from '@/theme/spacing';
import { Pressable } from '../../Pressable';

const { colors, spacing, borderRadius } = theme;

/**
 * Laid over the white base card, so a variant that names no background, such as `elevated`, stays
 * white.
 */
const variants = {
  default: { borderWidth: 1, borderColor: colors.slate[100], ...shadow(GN_ACCENTS.ink, 2, 0.05, 8, 2) },
  elevated: shadow(GN_ACCENTS.ink, 4, 0.08, 16, 6),
  outlined: { backgroundColor: 'transparent', borderWidth: 2, borderColor: colors.slate[200] },
  filled: { backgroundColor: colors.brand.cream },
  dark: { backgroundColor: colors.brand.black, ...shadow(colors.brand.black, 4, 0.25, 12, 6) },
  accent: {
    backgroundColor: INK_SURFACES.surface,
    borderWidth: 2,
    borderColor: COLORS.yellow,
    ...shadow(COLORS.yellow, 2, 0.15, 8, 3),
  },
  softDark: { backgroundColor: INK_SURFACES.surfaceRaised, ...shadow(GN_ACCENTS.ink, 8, 0.35, 16, 10) },
} as const satisfies Record<string, ViewStyle>;

const corners = {
  orange: colors.amber[50],
  blue: colors.blue[50],
  emerald: colors.emerald[50],
  yellow: COLORS.yellowLight,
} as const;

interface CardProps {
  children?: ReactNode;
  style?: StyleProp<ViewStyle>;
  variant?: keyof typeof variants;
  onPress?: (event: GestureResponderEvent) => void;
  /**
   * A step of the spacing scale, not a number of pixels.
   */
  padding?: SpacingStep;
  decorativeBackground?: keyof typeof corners | 'none';
}

export function Card({
  children,
  style,
  variant = 'default',
  onPress,
  padding = 6,
  decorativeBackground = 'none',
}: CardProps) {
  // The caller's style follows the padding and can therefore replace it.
  const look = [styles.card, variants[variant], { padding: spacing[padding] }, style];
  // The corner is cut off by a layer of its own, because hiding the overflow of the card itself
  // would also cut off its shadow on iOS. That layer lets touches through, and the children are
  // lifted above it.
  const content =
    decorativeBackground === 'none' ? (
      children
    ) : (
      <>
        <View pointerEvents="none" style={styles.clip}>
          <View style={[styles.corner, { backgroundColor: corners[decorativeBackground] }]} />
        </View>
        <View style={styles.lifted}>{children}</View>
      </>
    );
  // Without a handler the card must not be announced as a button or react to touch.
  if (!onPress) return <View style={look}>{content}</View>;
  return (
    <Pressable accessibilityRole="button" onPress={onPress} style={({ pressed }) => [look, pressed && styles.pressed]}>
      {content}
    </Pressable>
  );
}

export default Card;

/**
 * The corner is a square of 128 pushed out by 32 at the top and right, which leaves 96 by 96 in
 * view. With its bottom left radius of 96, that is a quarter circle around the corner of the
 * layer.
 */
const styles = StyleSheet.create({
  card: { borderRadius: borderRadius.md_card, backgroundColor: colors.brand.white },
  pressed: { opacity: 0.95, transform: [{ scale: 0.98 }] },
  clip: { ...StyleSheet.absoluteFill, borderRadius: borderRadius.md_card, overflow: 'hidden' },
  corner: {
    position: 'absolute',
    top: -32,
    right: -32,
    width: 128,
    height: 128,
    borderBottomLeftRadius: 96,
    opacity: 0.5,
  },
  lifted: { zIndex: 1 },
});
