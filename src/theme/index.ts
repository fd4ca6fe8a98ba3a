/*
 * Gathers colours, distances, text styles and shadows into one `theme` object, built once when the
 * module loads. The parts exported by name are the same objects as inside it, except that `COLORS`
 * is reachable by name only. The single font tables are reached through `theme` or `typography`.
 */
import { COLORS, colors, semanticColors } from './colors';
import { GN_ACCENTS } from './ink';
import { shadow } from './shadow';
import { borderRadius, spacing } from './spacing';
import { fontFamily, fontSize, fontWeight, letterSpacing, lineHeight, textStyles, typography } from './typography';

export const theme = {
  colors,
  semanticColors,
  spacing,
  borderRadius,
  typography,
  textStyles,
  fontFamily,
  fontSize,
  fontWeight,
  lineHeight,
  letterSpacing,
  shadows: {
    sm: shadow(GN_ACCENTS.ink, 1, 0.04, 3, 1),
    default: shadow(GN_ACCENTS.ink, 2, 0.06, 6, 2),
    md: shadow(GN_ACCENTS.ink, 4, 0.08, 10, 4),
    lg: shadow(GN_ACCENTS.ink, 6, 0.1, 16, 8),
    xl: shadow(GN_ACCENTS.ink, 10, 0.15, 24, 12),
    primaryGlow: shadow(GN_ACCENTS.ink, 4, 0.25, 12, 6),
    accentGlow: shadow(GN_ACCENTS.steel, 4, 0.3, 12, 6),
    darkGlow: shadow(GN_ACCENTS.ink, 4, 0.2, 10, 4),
  },
} as const;

export { borderRadius, COLORS, colors, semanticColors, spacing, textStyles, typography };
export default theme;
