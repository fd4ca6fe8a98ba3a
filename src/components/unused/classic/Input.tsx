/*
 * Wraps a text field in a labelled box with room for an icon on each side and a line of help or
 * error below. Two local flags drive it: one marks the focused box, the other shows or masks a
 * password. The text itself is not kept here: value and change handler pass through to the native
 * field with the other props.
 */
import { type ReactNode, type Ref, useState } from 'react';
import { type StyleProp, StyleSheet, Text, TextInput, type TextInputProps, View, type ViewStyle } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { theme } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';
import { Icon } from '../../Icon';
import { Pressable } from '../../Pressable';

const { colors, borderRadius, fontSize } = theme;

interface InputProps extends TextInputProps {
  label?: string;
  /**
   * Takes the place of the hint below the box and turns the box red.
   */
  error?: string;
  hint?: string;
  icon?: ReactNode;
  /**
   * Left out on a password field, where the eye button takes this place.
   */
  rightIcon?: ReactNode;
  containerStyle?: StyleProp<ViewStyle>;
  /**
   * Adds an asterisk to the label and checks nothing; without a label it has no effect.
   */
  required?: boolean;
  /**
   * Not picked out below, so it travels in `field` and gives the caller the native field, for
   * instance to focus it.
   */
  ref?: Ref<TextInput>;
}

/**
 * `secureTextEntry` is taken out of the rest because `field` is spread last on the TextInput and
 * would otherwise overwrite the masking worked out here. For the same reason a placeholder colour
 * or accessibility label from the caller wins over the default.
 */
export function Input({
  label,
  error,
  hint,
  icon,
  rightIcon,
  containerStyle,
  required = false,
  secureTextEntry,
  ...field
}: InputProps) {
  const { copy } = useMobileCopy();
  const [isFocused, setFocused] = useState(false);
  // Starts false, so a password is masked until the eye button is pressed; each press flips it,
  // along with the button's icon and spoken label.
  const [isRevealed, setRevealed] = useState(false);
  const isPassword = secureTextEntry !== undefined;
  return (
    <View style={containerStyle}>
      {!!label && (
        <Text style={styles.label}>
          {label}
          {required && <Text style={styles.asterisk}> *</Text>}
        </Text>
      )}
      <View style={[styles.box, isFocused && styles.focused, !!error && styles.erroneous]}>
        {icon}
        <TextInput
          accessibilityLabel={label}
          accessibilityHint={error ?? hint}
          onBlur={() => setFocused(false)}
          onFocus={() => setFocused(true)}
          placeholderTextColor={colors.slate[400]}
          secureTextEntry={isPassword && !isRevealed}
          style={styles.text}
          {...field}
        />
        {isPassword ? (
          <Pressable
            accessibilityRole="button"
            accessibilityLabel={isRevealed ? copy('Ascunde parola') : copy('Arată parola')}
            hitSlop={14}
            onPress={() => setRevealed(!isRevealed)}
          >
            <Icon name={isRevealed ? 'eye-off-outline' : 'eye-outline'} size={20} color={colors.slate[400]} />
          </Pressable>
        ) : (
          rightIcon
        )}
      </View>
      {error ? <Text style={styles.error}>{error}</Text> : !!hint && <Text style={styles.hint}>{hint}</Text>}
    </View>
  );
}

export default Input;

/**
 * `erroneous` is applied after `focused` and sets no width, so a focused field with an error has a
 * red border that is 2 wide. `minWidth: 0` lets the field shrink in its row; in a browser it would
 * otherwise keep its own minimum width and could push the eye button out of the box.
 */
const styles = StyleSheet.create({
  label: {
    fontFamily: FONTS.bold,
    fontSize: fontSize.xs,
    fontWeight: '700',
    textTransform: 'uppercase',
    letterSpacing: 0.5,
    color: colors.slate[500],
    marginBottom: 8,
  },
  asterisk: { color: colors.red[500] },
  box: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    minHeight: 52,
    paddingHorizontal: 16,
    borderRadius: borderRadius.sm_element,
    borderWidth: 1,
    borderColor: colors.slate[200],
    backgroundColor: colors.slate[50],
  },
  focused: { borderWidth: 2, borderColor: colors.primary[500], backgroundColor: INK_SURFACES.surface },
  erroneous: { borderColor: colors.red[500], backgroundColor: colors.red[50] },
  text: {
    flex: 1,
    minWidth: 0,
    paddingVertical: 12,
    fontFamily: FONTS.medium,
    fontSize: fontSize.base,
    fontWeight: '500',
    // The grey scale turns dark from step 800 on, and so would the text on its dark box.
    color: INK_SURFACES.text,
  },
  error: {
    fontFamily: FONTS.medium,
    fontSize: fontSize.sm,
    fontWeight: '500',
    color: colors.red[600],
    marginTop: 6,
  },
  hint: { fontFamily: FONTS.regular, fontSize: fontSize.sm, color: colors.slate[500], marginTop: 6 },
});
