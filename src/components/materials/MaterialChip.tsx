/*
 * Draws a small button with text that can also show itself as chosen. It holds no state: the
 * caller decides on isSelected and changes it in onPress.
 */
import { Pressable } from 'react-native';
import { type } from '../pageStyles';
import { FontScaleText } from '../text';
import { materialSheetStyles as styles } from './materialSheetStyles';

interface MaterialChipProps {
  text: string;
  accessibilityLabel: string;
  /** Left out for a chip that is an offer and never stays chosen. */
  isSelected?: boolean;
  onPress(): void;
}

/**
 * Left undefined, isSelected sets no selected state for a screen reader, whereas false would mark
 * the chip as not selected. Both look the same.
 */
export function MaterialChip({ text, accessibilityLabel, isSelected, onPress }: MaterialChipProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={accessibilityLabel}
      aria-selected={isSelected}
      onPress={onPress}
      style={({ pressed }) => [styles.chip, isSelected && styles.selectedChip, pressed && styles.pressed]}
    >
      <FontScaleText style={type.body}>{text}</FontScaleText>
    </Pressable>
  );
}
