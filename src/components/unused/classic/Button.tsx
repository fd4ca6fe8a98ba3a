/*
 * Draws a touchable button from two lookup tables: one gives the colours and shadow of a variant,
 * the other the padding, height and font of a size. Both are layered over shared base styles in a
 * style array, where a later entry wins, so the caller's own styles come last. Being disabled and
 * loading are merged into one flag that blocks presses and fades the button, while loading alone
 * also swaps the content for a spinner.
 */
import type { ReactNode } from 'react';
import {
  ActivityIndicator,
  type GestureResponderEvent,
  type StyleProp,
  StyleSheet,
  Text,
  type TextStyle,
  TouchableOpacity,
  View,
  type ViewStyle,
} from 'react-native';
import { COLORS, theme } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';
import { shadow } from '@/theme/shadow';

const { colors, spacing, borderRadius, fontSize } = theme;

/**
 * One look of the button: the box, its text, and optionally what changes on the box when it is
 * disabled. Without `disabled` the box keeps its colours and is only faded by the shared half
 * opacity.
 */
interface Variant {
  container: ViewStyle;
  label: TextStyle;
  /** Only where the grey label of a disabled button can be read on it. */
  disabled?: ViewStyle;
}

/**
 * These two hold nothing but a colour, so that font and size stay with the base label and the size
 * table.
 */
const onDark: TextStyle = { color: INK_SURFACES.text };
const onLime: TextStyle = { color: INK_SURFACES.pageBg };

/**
 * `satisfies` checks each entry against Variant, while `as const` keeps the exact keys, from which
 * the type of the `variant` prop is derived. A new entry here therefore becomes a valid prop value
 * by itself.
 */
const variants = {
  primary: {
    container: { backgroundColor: colors.brand.black, ...shadow(colors.brand.black, 4, 0.25, 8, 4) },
    label: onDark,
  },
  accent: {
    container: { backgroundColor: colors.brand.yellow, ...shadow(colors.brand.yellow, 4, 0.3, 8, 4) },
    label: onLime,
    disabled: { backgroundColor: colors.amber[200] },
  },
  secondary: {
    container: { backgroundColor: INK_SURFACES.surfaceRaised, ...shadow(colors.slate[900], 2, 0.15, 4, 2) },
    label: onDark,
  },
  outline: {
    container: { backgroundColor: 'transparent', borderColor: colors.slate[300] },
    label: onDark,
    disabled: { borderColor: colors.slate[200] },
  },
  ghost: { container: { backgroundColor: 'transparent' }, label: onDark },
  danger: {
    container: { backgroundColor: colors.red[100], ...shadow(colors.red[600], 4, 0.25, 8, 4) },
    label: onDark,
  },
  pill: {
    container: { backgroundColor: COLORS.yellow, ...shadow(COLORS.yellow, 4, 0.3, 8, 4) },
    label: { ...onLime, fontWeight: '800' },
    disabled: { backgroundColor: colors.amber[200] },
  },
} as const satisfies Record<string, Variant>;

/**
 * Each size is applied after the base and the variant, so its corner radius and font replace the
 * base ones. `sm` sets no minimum height and is as tall as its text and padding make it; the
 * others grow past their minimum when the text wraps.
 */
const sizes = {
  sm: {
    container: {
      paddingVertical: spacing[2],
      paddingHorizontal: spacing[4],
      borderRadius: borderRadius.sm_element,
    },
    label: { fontFamily: FONTS.regular, fontSize: fontSize.sm },
  },
  md: {
    container: {
      paddingVertical: spacing[3],
      paddingHorizontal: spacing[6],
      minHeight: 56,
      borderRadius: borderRadius.sm_element,
    },
    label: { fontFamily: FONTS.regular, fontSize: fontSize.base },
  },
  lg: {
    container: {
      paddingVertical: spacing[4],
      paddingHorizontal: spacing[8],
      minHeight: 64,
      borderRadius: borderRadius.md_element,
    },
    label: { fontFamily: FONTS.bold, fontSize: fontSize.lg, fontWeight: '700', letterSpacing: 0.5 },
  },
  xl: {
    container: {
      paddingVertical: spacing[5],
      paddingHorizontal: spacing[10],
      minHeight: 72,
      borderRadius: borderRadius.md_element,
    },
    label: {
      fontFamily: FONTS.extrabold,
      fontSize: fontSize.xl,
      fontWeight: '800',
      letterSpacing: 1,
      textTransform: 'uppercase',
    },
  },
} as const satisfies Record<string, { container: ViewStyle; label: TextStyle }>;

interface ButtonProps {
  children: ReactNode;
  onPress?: (event: GestureResponderEvent) => void;
  variant?: keyof typeof variants;
  size?: keyof typeof sizes;
  disabled?: boolean;
  /** Shows a spinner in place of the content, and refuses presses. */
  loading?: boolean;
  /**
   * Not drawn while loading, as the spinner replaces icon and text together.
   */
  icon?: ReactNode;
  iconPosition?: 'left' | 'right';
  fullWidth?: boolean;
  /**
   * Comes last on the box, so it overrides the variant, the size and the disabled look.
   */
  style?: StyleProp<ViewStyle>;
  /**
   * Comes last on the text, so a colour given here also replaces the grey of a disabled label.
   */
  textStyle?: StyleProp<TextStyle>;
  testID?: string;
}

export function Button({
  children,
  onPress,
  variant = 'primary',
  size = 'md',
  disabled = false,
  loading = false,
  icon,
  iconPosition = 'left',
  fullWidth = false,
  style,
  textStyle,
  testID,
}: ButtonProps) {
  // Loading has to count as disabled, or a second press could start the same work again while the
  // first is running.
  const isDisabled = disabled || loading;
  // The wider type lets `disabled` be read on entries that do not define it. It also admits a
  // variant unknown at run time, which then gets the base styles alone; `size` has no such
  // fallback and must be a key of its table.
  const look: Variant | undefined = variants[variant];
  return (
    <TouchableOpacity
      accessibilityRole="button"
      aria-busy={loading}
      activeOpacity={0.8}
      disabled={isDisabled}
      onPress={onPress}
      style={[
        styles.container,
        look?.container,
        sizes[size].container,
        fullWidth && styles.fullWidth,
        isDisabled && [styles.disabled, look?.disabled],
        style,
      ]}
      testID={testID}
    >
      {loading ? (
        <ActivityIndicator size="small" color={colors.slate[400]} />
      ) : (
        <View style={[styles.content, iconPosition === 'right' && styles.reversed]}>
          {icon}
          <Text style={[styles.label, look?.label, sizes[size].label, isDisabled && styles.disabledLabel, textStyle]}>
            {children}
          </Text>
        </View>
      )}
    </TouchableOpacity>
  );
}

export default Button;

/**
 * The transparent border of 2 is there in every variant, so `outline` only has to colour it and
 * all variants of one size measure the same. `reversed` moves the icon to the right by turning the
 * row round, with the children left in their order. `flexShrink` lets a long label wrap inside the
 * button instead of running past its edge.
 */
const styles = StyleSheet.create({
  container: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 2,
    borderColor: 'transparent',
    borderRadius: borderRadius.md_element,
  },
  fullWidth: { width: '100%' },
  disabled: { opacity: 0.5 },
  content: { flexDirection: 'row', alignItems: 'center', flexShrink: 1, gap: spacing[2] },
  reversed: { flexDirection: 'row-reverse' },
  label: { flexShrink: 1, fontFamily: FONTS.semibold, fontWeight: '600', textAlign: 'center' },
  disabledLabel: { color: colors.slate[400] },
});
