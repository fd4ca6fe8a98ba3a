/*
 * Shows a short label in a rounded pill that is only as wide as its content. Colour, variant and
 * size are looked up separately, so they combine freely.
 */
import { StyleSheet, View } from 'react-native';
import { FONTS } from '@/theme/fonts';
import { TONES } from '@/theme/ink';
import { FontScaleText } from '../../text';

/**
 * Maps the chip's own colour names to theme tones; its keys are also the values that the `color`
 * prop accepts.
 */
const tones = {
  default: TONES.neutral,
  accent: TONES.blue,
  success: TONES.green,
  warning: TONES.amber,
  danger: TONES.red,
} as const;

const sizes = {
  sm: { paddingHorizontal: 8, paddingVertical: 3 },
  md: { paddingHorizontal: 12, paddingVertical: 6 },
  lg: { paddingHorizontal: 16, paddingVertical: 8 },
} as const;

interface ChipProps {
  label: string;
  color?: keyof typeof tones;
  /** A wash of the colour, or only its outline. */
  variant?: 'soft' | 'outline';
  size?: keyof typeof sizes;
}

export function Chip({ label, color = 'default', variant = 'soft', size = 'md' }: ChipProps) {
  const { tint, onTint } = tones[color];
  // The soft look paints its border in the fill colour instead of leaving it out, so both variants
  // keep the same outer size.
  const look = variant === 'soft' ? { backgroundColor: tint, borderColor: tint } : { borderColor: onTint };
  return (
    <View style={[styles.chip, sizes[size], look]}>
      <FontScaleText style={[styles.label, { color: onTint }]}>{label}</FontScaleText>
    </View>
  );
}

export default Chip;

const styles = StyleSheet.create({
  chip: { alignSelf: 'flex-start', borderRadius: 999, borderWidth: 1 },
  label: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 13, lineHeight: 18 },
});
