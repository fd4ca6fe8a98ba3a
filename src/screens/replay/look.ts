/*
 * Styles shared by the parts of a replayed day. The track hides what overflows it, so the coloured
 * fill inside follows its rounded ends without a radius of its own.
 */
import { StyleSheet } from 'react-native';
import { layout } from '@/components/pageStyles';
import { INK_SURFACES } from '@/theme/ink';

export const look = StyleSheet.create({
  card: { ...layout.card, gap: 12 },
  day: { textTransform: 'capitalize' },
  beside: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  wrapping: { flexDirection: 'row', flexWrap: 'wrap', columnGap: 16, rowGap: 6 },
  track: {
    flexDirection: 'row',
    height: 8,
    borderRadius: 4,
    overflow: 'hidden',
    backgroundColor: INK_SURFACES.surfaceHair,
  },
  dot: { width: 10, height: 10, borderRadius: 5 },
  emoji: { fontSize: 20, lineHeight: 28, color: INK_SURFACES.text },
});
