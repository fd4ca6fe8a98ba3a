/*
 * Draws a tile with one figure, a caption below it and optionally an icon above. The variant picks
 * the colours of tile, figure and caption together, so the text stays matched to its background;
 * sizes and fonts are the same for all.
 */
import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { COLORS, theme } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';
import { FontScaleText } from '../../text';

const { colors, spacing } = theme;

/**
 * Text in React Native does not take its colour from the view around it, so each variant names the
 * two text colours apart from the tile style.
 */
const variants = {
  dark: { tile: { backgroundColor: INK_SURFACES.surfaceRaised }, value: INK_SURFACES.text, label: COLORS.yellow },
  light: {
    tile: { backgroundColor: INK_SURFACES.surface, borderWidth: 1, borderColor: colors.slate[200] },
    value: INK_SURFACES.text,
    label: colors.slate[500],
  },
  accent: { tile: { backgroundColor: COLORS.yellow }, value: INK_SURFACES.pageBg, label: INK_SURFACES.pageBg },
} as const;

interface StatPillProps {
  /**
   * Drawn as given, without any formatting, so 0 is shown as well; round or shorten a number
   * before passing it.
   */
  value: string | number;
  label: string;
  /** Above the value. */
  icon?: ReactNode;
  variant?: keyof typeof variants;
  /**
   * Applied after the variant, to the tile only; the text colours cannot be changed through it.
   */
  style?: StyleProp<ViewStyle>;
}

/** Shares the width of its row equally with its neighbours. */
export function StatPill({ value, label, icon, variant = 'dark', style }: StatPillProps) {
  const look = variants[variant];
  return (
    <View style={[styles.tile, look.tile, style]}>
      {icon}
      <FontScaleText style={[styles.value, { color: look.value }]}>{value}</FontScaleText>
      <FontScaleText style={[styles.label, { color: look.label }]}>{label}</FontScaleText>
    </View>
  );
}

export default StatPill;

/**
 * `flex: 1` is what shares out the row. The minimum height keeps tiles without an icon from
 * becoming flat, and a longer caption wraps in the centre and may make the tile taller.
 */
const styles = StyleSheet.create({
  tile: {
    flex: 1,
    minHeight: 88,
    alignItems: 'center',
    justifyContent: 'center',
    padding: spacing[4],
    borderRadius: 20,
  },
  value: { fontFamily: FONTS.extrabold, fontWeight: '800', fontSize: 24 },
  label: {
    fontFamily: FONTS.black,
    fontWeight: '900',
    fontSize: 10,
    letterSpacing: 1.5,
    textTransform: 'uppercase',
    textAlign: 'center',
  },
});
