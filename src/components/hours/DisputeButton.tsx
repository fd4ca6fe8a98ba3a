/*
 * Draws a wide amber button with a speech bubble and a label, the label being also what a screen
 * reader says. What a press does is left to the caller.
 */
import { StyleSheet } from 'react-native';
import { TONES } from '@/theme/ink';
import { Icon } from '../Icon';
import { Pressable } from '../Pressable';
import { layout, type } from '../pageStyles';
import { FontScaleText } from '../text';

interface DisputeButtonProps {
  label: string;
  /**
   * Blocks the press and fades the whole button to 0.45.
   */
  isDisabled?: boolean;
  /**
   * Called without the press event, so a handler with optional parameters cannot receive it by
   * mistake.
   */
  onPress(): void;
}

export function DisputeButton({ label, isDisabled = false, onPress }: DisputeButtonProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={isDisabled}
      onPress={() => onPress()}
      style={({ pressed }) => [layout.row, styles.button, pressed && layout.pressed, isDisabled && styles.disabled]}
    >
      <Icon name="chatbox-ellipses-outline" size={20} color={TONES.amber.base} />
      <FontScaleText style={[type.strong, styles.label]}>{label}</FontScaleText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: { minHeight: 52, justifyContent: 'center', padding: 12, borderRadius: 16, backgroundColor: TONES.amber.tint },
  label: { flexShrink: 1, color: TONES.amber.base },
  disabled: { opacity: 0.45 },
});
