/*
 * Shows content in a small upper-case pill, with an optional icon before it. Variant and size each
 * pick a pair of styles, one for the container and one for the text, and the two choices do not
 * affect each other.
 */
import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, Text, View, type ViewStyle } from 'react-native';
import { COLORS, theme } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';

const { colors, spacing } = theme;

/**
 * Builds a variant from three steps of one colour: the lightest as fill, the next as border and
 * the dark one for the text.
 */
const signal = (scale: { 50: string; 100: string; 700: string }) => ({
  container: { backgroundColor: scale[50], borderWidth: 1, borderColor: scale[100] },
  color: scale[700],
});

/**
 * `satisfies` checks the shape of every entry yet keeps the exact keys, from which the `variant`
 * prop takes its type. Entries without a border come out 2 smaller in each direction than those
 * made by `signal`.
 */
const variants = {
  default: { container: { backgroundColor: colors.slate[100] }, color: colors.slate[600] },
  success: signal(colors.emerald),
  warning: signal(colors.amber),
  error: signal(colors.red),
  info: signal(colors.blue),
  primary: { container: { backgroundColor: colors.slate[100] }, color: INK_SURFACES.text },
  dark: { container: { backgroundColor: INK_SURFACES.surfaceRaised }, color: INK_SURFACES.text },
  accent: { container: { backgroundColor: COLORS.yellow }, color: INK_SURFACES.pageBg },
} as const satisfies Record<string, { container: ViewStyle; color: string }>;

const sizes = {
  sm: {
    container: { paddingVertical: 4, paddingHorizontal: spacing[2], borderRadius: 10 },
    label: { fontSize: 9, letterSpacing: 1 },
  },
  md: {
    container: { paddingVertical: spacing[1], paddingHorizontal: spacing[3], borderRadius: 10 },
    label: { fontSize: 10, letterSpacing: 1 },
  },
  lg: {
    container: { paddingVertical: spacing[2], paddingHorizontal: spacing[4], borderRadius: 14 },
    label: { fontSize: 11, letterSpacing: 1.5 },
  },
} as const;

interface BadgeProps {
  children: ReactNode;
  variant?: keyof typeof variants;
  size?: keyof typeof sizes;
  icon?: ReactNode;
  style?: StyleProp<ViewStyle>;
}

/**
 * The caller's style is applied last, but only to the container; the text keeps the colour of the
 * variant.
 */
export function Badge({ children, variant = 'default', size = 'md', icon, style }: BadgeProps) {
  const { container, color } = variants[variant];
  return (
    <View style={[styles.badge, container, sizes[size].container, style]}>
      {icon}
      <Text style={[styles.label, { color }, sizes[size].label]}>{children}</Text>
    </View>
  );
}

export default Badge;

/**
 * Upper case is a matter of style here, so callers pass their text as it is normally written.
 */
const styles = StyleSheet.create({
  badge: { flexDirection: 'row', alignItems: 'center', alignSelf: 'flex-start', gap: spacing[1] },
  label: { fontFamily: FONTS.regular, fontWeight: '800', textTransform: 'uppercase' },
});
