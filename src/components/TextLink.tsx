/*
 * Draws a pressable label in one tone, with an icon before or after it where one is given.
 */
import { type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { TONES, type ToneName } from '@/theme/ink';
import { Icon, type IconName } from './Icon';
import { Pressable } from './Pressable';
import { layout, type } from './pageStyles';
import { FontScaleText } from './text';

interface TextLinkProps {
  /**
   * Also what is spoken, unless `accessibilityLabel` is given.
   */
  label: string;
  /** Where the label alone does not say enough. */
  accessibilityLabel?: string;
  onPress: () => void;
  tone?: ToneName;
  iconBefore?: IconName;
  iconAfter?: IconName;
  isDisabled?: boolean;
  numberOfLines?: number;
  /** A link leads to another page, a button does something here. */
  accessibilityRole?: 'button' | 'link';
  /**
   * Applied after the link's own style but before the pressed and disabled ones, which therefore
   * win.
   */
  style?: StyleProp<ViewStyle>;
  testID?: string;
}

/** A minor action in the run of a text, as high as a button. */
export function TextLink({
  label,
  onPress,
  tone = 'blue',
  iconBefore,
  iconAfter,
  isDisabled = false,
  numberOfLines,
  testID,
  accessibilityLabel = label,
  accessibilityRole = 'button',
  style,
}: TextLinkProps) {
  // The label and both icons share it; being last in the label's styles, it overrides a colour
  // from `type.link`.
  const color = TONES[tone].base;
  return (
    <Pressable
      accessibilityRole={accessibilityRole}
      accessibilityLabel={accessibilityLabel}
      disabled={isDisabled}
      onPress={onPress}
      testID={testID}
      style={({ pressed }) => [styles.link, style, pressed && layout.pressed, isDisabled && styles.disabled]}
    >
      {iconBefore && <Icon name={iconBefore} size={20} color={color} />}
      <FontScaleText numberOfLines={numberOfLines} style={[type.link, styles.label, { color }]}>
        {label}
      </FontScaleText>
      {iconAfter && <Icon name={iconAfter} size={18} color={color} />}
    </Pressable>
  );
}

/**
 * `flexShrink` lets a long label wrap or be cut off within the row instead of pushing the icon
 * after it out of sight. The minimum height keeps a single line at 48 to press.
 */
const styles = StyleSheet.create({
  link: { flexDirection: 'row', alignItems: 'center', gap: 8, minHeight: 48 },
  label: { flexShrink: 1, textAlign: 'left' },
  disabled: { opacity: 0.45 },
});
