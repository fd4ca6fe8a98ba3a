/*
 * Draws a small pill with a dot and a short label, meant to lie over a map: it takes no touches
 * itself, so they reach what is beneath.
 */
import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { INK_SURFACES, RADII } from '@/theme/ink';
import { type } from '../pageStyles';
import { FontScaleText } from '../text';

/**
 * Any string given as dot is taken for a colour and painted as a circle of 8; everything else is
 * rendered as it is.
 */
interface MapChipProps {
  /** A colour, or a dot of its own. */
  dot: string | ReactNode;
  children: ReactNode;
  style?: StyleProp<ViewStyle>;
  testID?: string;
  labelTestID?: string;
}

/** A dot and a few words: the state of the GPS, the attendance mode. */
export function MapChip({ dot, children, style, testID, labelTestID }: MapChipProps) {
  return (
    <View style={[styles.chip, style]} testID={testID}>
      {typeof dot === 'string' ? <View style={[styles.dot, { backgroundColor: dot }]} /> : dot}
      <FontScaleText maxFontSizeMultiplier={1.3} style={[type.kicker, styles.label]} testID={labelTestID}>
        {children}
      </FontScaleText>
    </View>
  );
}

/**
 * The label's colour comes after the kicker style in the chip and replaces its muted one. Its text
 * grows to 1.3 times at most, which keeps the pill small.
 */
const styles = StyleSheet.create({
  chip: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 8,
    paddingHorizontal: 12,
    paddingVertical: 6,
    borderRadius: RADII.pill,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surfaceRaised,
    pointerEvents: 'none',
  },
  dot: { width: 8, height: 8, borderRadius: 4 },
  label: { color: INK_SURFACES.text },
});
