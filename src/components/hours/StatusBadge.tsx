/*
 * Draws a small pill with a dot and a label, both in the tone's base colour on its tint. The tone
 * is a name from the theme or a pair of colours brought by the caller.
 */
import { StyleSheet, View } from 'react-native';
import { RADII, TONES, type Tone, type ToneName } from '@/theme/ink';
import { FontScaleText } from '../text';
import { look } from './look';

export function StatusBadge({ label, tone }: { label: string; tone: ToneName | Pick<Tone, 'base' | 'tint'> }) {
  const { base, tint } = typeof tone === 'string' ? TONES[tone] : tone;
  return (
    <View style={[look.tightRow, styles.badge, { backgroundColor: tint }]}>
      <View style={[styles.dot, { backgroundColor: base }]} />
      <FontScaleText style={[look.kicker, styles.label, { color: base }]}>{label}</FontScaleText>
    </View>
  );
}

/**
 * Pill and label may both shrink, so a long label gives way in a narrow row.
 */
const styles = StyleSheet.create({
  badge: { flexShrink: 1, paddingHorizontal: 9, paddingVertical: 3, borderRadius: RADII.pill },
  dot: { width: 6, height: 6, borderRadius: 3 },
  label: { flexShrink: 1, letterSpacing: 0 },
});
