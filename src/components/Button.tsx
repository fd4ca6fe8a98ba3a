/*
 * Draws a pressable button whose colours come from its variant and whose height, padding and icon
 * size come from its size. Busy and disabled meet in one resting state that blocks presses and
 * fades the button. The tables below the component are read only while it draws, by which time the
 * module has loaded.
 */
import type { ReactNode } from 'react';
import {
  ActivityIndicator,
  type PressableProps,
  type StyleProp,
  StyleSheet,
  useWindowDimensions,
  type ViewStyle,
} from 'react-native';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { spacing } from '@/theme/spacing';
import { Icon, type IconName } from './Icon';
import { Pressable } from './Pressable';
import { FontScaleText } from './text';

export type ButtonVariant = 'primary' | 'secondary' | 'outline' | 'ghost' | 'danger';
export type ButtonSize = 'sm' | 'md' | 'lg';

/**
 * The omitted props come back in narrower forms: isDisabled stands in for disabled, and neither
 * children nor style may be a function of the pressed state.
 */
export interface ButtonProps extends Omit<PressableProps, 'children' | 'disabled' | 'style'> {
  /**
   * Also serves as the accessibility label, unless the caller's props bring another. A button with
   * only an icon needs that other one.
   */
  label?: string;
  variant?: ButtonVariant;
  size?: ButtonSize;
  /**
   * Blocks and fades the button as isBusy does, but keeps the icon.
   */
  isDisabled?: boolean;
  /** Before the label. */
  icon?: IconName;
  /** At the far end. */
  iconAfter?: IconName;
  /** Its work runs: it takes no press, and shows a spinner in place of its icon. */
  isBusy?: boolean;
  /** Shares a wrapping row with another, while the phone's font leaves both labels room. */
  isHalf?: boolean;
  /**
   * Drawn between the leading icon, or the spinner, and the label.
   */
  children?: ReactNode;
  style?: StyleProp<ViewStyle>;
}

/** The button of the screens. Its label wraps instead of being cut, at any font size of the phone. */
export function Button({
  label,
  variant = 'primary',
  size = 'md',
  icon,
  iconAfter,
  isBusy = false,
  isDisabled = false,
  isHalf = false,
  children,
  style,
  ...props
}: ButtonProps) {
  const look = looks[variant];
  const { fontScale } = useWindowDimensions();
  const isResting = isBusy || isDisabled;
  // The order around the spread props matters. The accessibility label, aria-busy and hitSlop
  // stand before it as defaults that a caller can override; the role, disabled and style stand
  // after it and cannot be replaced that way. Within the style list later entries win, so the
  // caller's style has the last word on colours and sizes.
  return (
    <Pressable
      accessibilityLabel={label}
      aria-busy={isBusy || undefined}
      hitSlop={size === 'sm' ? 4 : undefined}
      {...props}
      accessibilityRole="button"
      disabled={isResting}
      style={({ pressed }) => [
        styles.button,
        styles[size],
        { backgroundColor: look.fill, borderColor: look.border },
        pressed && styles.pressed,
        isResting && styles.disabled,
        isHalf && { flexGrow: 1, flexBasis: NARROWEST_HALF * fontScale },
        style,
      ]}
    >
      {isBusy ? (
        <ActivityIndicator color={look.text} />
      ) : (
        icon && <Icon name={icon} size={ICON_SIZES[size]} color={look.text} />
      )}
      {children}
      {!!label && (
        <FontScaleText
          style={[
            styles.label,
            size === 'sm' && styles.smallLabel,
            !!iconAfter && styles.labelBetween,
            { color: look.text },
          ]}
        >
          {label}
        </FontScaleText>
      )}
      {iconAfter && <Icon name={iconAfter} size={ICON_SIZES[size]} color={look.text} />}
    </Pressable>
  );
}

export default Button;

/**
 * Width at a font scale of 1. At 1.5 each half asks for 195, so two of them need 390 plus the gap
 * between them; in a narrower row the second wraps, and flexGrow lets each fill its line.
 */
const NARROWEST_HALF = 130;
const ICON_SIZES = { sm: 18, md: 20, lg: 22 };

/**
 * The Record type makes a variant without a look a compile error. Each look names a border, even a
 * transparent one, because the base style gives all variants a border of 1 and so the same outer
 * size.
 */
const looks: Readonly<Record<ButtonVariant, { fill: string; border: string; text: string }>> = {
  primary: { fill: GN_ACCENTS.lime, border: GN_ACCENTS.lime, text: GN_ACCENTS.onLime },
  secondary: { fill: INK_SURFACES.surfaceRaised, border: INK_SURFACES.surfaceHair, text: INK_SURFACES.text },
  outline: { fill: 'transparent', border: INK_SURFACES.surfaceHair, text: INK_SURFACES.text },
  ghost: { fill: 'transparent', border: 'transparent', text: INK_SURFACES.text },
  danger: { fill: TONES.red.base, border: TONES.red.base, text: INK_SURFACES.pageBg },
};

/**
 * The sizes set minHeight, not height, so the button grows with a label of several lines.
 * flexShrink on the label holds it within the row, which is what makes it wrap. With iconAfter,
 * labelBetween stretches the label and pushes that icon to the far edge.
 */
const styles = StyleSheet.create({
  button: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 8,
    borderWidth: 1,
    borderRadius: 16,
  },
  sm: { minHeight: spacing[11], paddingHorizontal: 16, paddingVertical: 4 },
  md: { minHeight: 52, paddingHorizontal: 20, paddingVertical: 10 },
  lg: { minHeight: 60, paddingHorizontal: 24, paddingVertical: 12 },
  label: {
    flexShrink: 1,
    fontFamily: FONTS.semibold,
    fontWeight: '600',
    fontSize: 16,
    lineHeight: 22,
    textAlign: 'center',
  },
  smallLabel: { fontSize: 14, lineHeight: 20 },
  labelBetween: { flexGrow: 1, textAlign: 'left' },
  pressed: { opacity: 0.8 },
  disabled: { opacity: 0.45 },
});
