/*
 * Defines the tables of families, sizes, weights, line heights and letter spacings, and lets
 * `style` combine them into ready text styles. `lineHeight` holds factors while React Native
 * expects points, hence the multiplication in `style`: 24 at `snug` gives 33. Of the finished
 * styles only `mono` names a family.
 */
import type { TextStyle } from 'react-native';
import { FONTS } from './fonts';

export const fontFamily = {
  regular: FONTS.regular,
  medium: FONTS.medium,
  semibold: FONTS.semibold,
  bold: FONTS.bold,
  mono: 'monospace',
} as const;

export const fontSize = {
  xs: 12,
  sm: 14,
  base: 16,
  lg: 18,
  xl: 20,
  '2xl': 24,
  '3xl': 30,
  '4xl': 36,
  '5xl': 48,
} as const;

/** Factors of the font size. */
export const lineHeight = { none: 1, tight: 1.25, snug: 1.375, normal: 1.5, relaxed: 1.625, loose: 2 } as const;

export const fontWeight = {
  light: '300',
  normal: '400',
  medium: '500',
  semibold: '600',
  bold: '700',
  extrabold: '800',
  black: '900',
} as const;

/**
 * In points, not in parts of the font size: the same value is felt more in small text than in
 * large.
 */
export const letterSpacing = {
  tighter: -0.8,
  tight: -0.4,
  normal: 0,
  wide: 0.4,
  wider: 0.8,
  widest: 1.6,
  label: 2,
} as const;

/**
 * Weight and height are given by their names in the tables, so a wrong name fails to compile. The
 * size is a plain number, since labels use 9 and 10, which `fontSize` does not have.
 */
function style(
  size: number,
  weight: keyof typeof fontWeight,
  height: keyof typeof lineHeight,
  more: TextStyle = {},
): TextStyle {
  // `more` is spread last, so what it contains wins over the values computed here.
  return { fontSize: size, fontWeight: fontWeight[weight], lineHeight: size * lineHeight[height], ...more };
}

const tight = { letterSpacing: letterSpacing.tight };
const capitals = { textTransform: 'uppercase' } as const;
/**
 * Gives all digits the same width, so that a changing number does not shift and numbers below each
 * other line up.
 */
const figures: TextStyle = { fontVariant: ['tabular-nums'] };

/** Whoever uses one adds the face from `FONTS`. */
export const textStyles = {
  hero: style(48, 'light', 'tight', tight),
  heroSmall: style(36, 'light', 'tight', tight),
  h1: style(36, 'light', 'tight', tight),
  h2: style(30, 'light', 'tight', tight),
  h3: style(24, 'semibold', 'snug'),
  h4: style(20, 'semibold', 'snug'),
  h5: style(18, 'semibold', 'normal'),
  h6: style(16, 'semibold', 'normal'),
  bodyLarge: style(18, 'normal', 'relaxed'),
  body: style(16, 'normal', 'normal'),
  bodySmall: style(14, 'normal', 'normal'),
  label: style(10, 'black', 'normal', { letterSpacing: 2, ...capitals }),
  labelMedium: style(12, 'extrabold', 'normal', { letterSpacing: 1.5, ...capitals }),
  labelSmall: style(9, 'black', 'normal', { letterSpacing: 2, ...capitals }),
  caption: style(12, 'normal', 'normal'),
  buttonLarge: style(18, 'bold', 'none', { letterSpacing: letterSpacing.wide, ...capitals }),
  button: style(16, 'semibold', 'none'),
  buttonSmall: style(14, 'semibold', 'none'),
  statLarge: style(48, 'bold', 'none', figures),
  statMedium: style(30, 'bold', 'none', figures),
  statSmall: style(24, 'extrabold', 'none', figures),
  mono: style(14, 'normal', 'normal', { fontFamily: fontFamily.mono }),
} as const;

export const typography = { fontFamily, fontSize, lineHeight, fontWeight, letterSpacing, textStyles } as const;

export default typography;
