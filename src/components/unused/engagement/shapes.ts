import { StyleSheet, type ViewStyle } from 'react-native';
import { RADII } from '@/theme/ink';

export const shapes = StyleSheet.create({
  centre: { alignItems: 'center', justifyContent: 'center' },
  /** Centred behind its neighbours, in a parent that centres. */
  behind: { position: 'absolute' },
  row: { flexDirection: 'row', alignItems: 'center', gap: 6 },
  pill: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 4,
    paddingHorizontal: 10,
    paddingVertical: 4,
    borderRadius: RADII.pill,
  },
});

/** A circle that centres what it holds. */
export function disc(diameter: number, backgroundColor?: string): ViewStyle {
  return { ...shapes.centre, width: diameter, height: diameter, borderRadius: diameter / 2, backgroundColor };
}
