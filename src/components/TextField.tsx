/*
 * Draws a text input with a label above it and a description and an error below. The one state it
 * keeps is whether it has the focus, for the colour of its border. The remaining props pass
 * through to the TextInput, apart from a few that the field combines with its own.
 */
import { type Ref, useState } from 'react';
import { StyleSheet, TextInput, type TextInputProps, View } from 'react-native';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { decorative, Icon, type IconName } from './Icon';
import { FontScaleText } from './text';

export interface TextFieldProps extends TextInputProps {
  label?: string;
  description?: string;
  /** Its presence, also of an empty text, marks the field as invalid. */
  error?: string;
  /**
   * Adds a star to the drawn label; the spoken one goes without it.
   */
  isRequired?: boolean;
  isDisabled?: boolean;
  /** Only decorates the end of the field. */
  endIcon?: IconName;
  ref?: Ref<TextInput>;
}

export function TextField({
  label,
  description,
  error,
  isRequired = false,
  isDisabled = false,
  endIcon,
  ...input
}: TextFieldProps) {
  const [isFocused, setFocused] = useState(false);
  // An empty error gives the red border and no words; the spoken hint then falls back to the
  // description, since `||` skips an empty text.
  const isInvalid = error !== undefined;
  // What stands before the spread of `input` can be replaced by the caller, what stands after it
  // cannot: `editable={true}` does not open a disabled field.
  return (
    <View style={[styles.field, isDisabled && styles.disabled]}>
      {!!label && (
        // The input speaks the label itself.
        <FontScaleText style={styles.label} {...decorative}>
          {isRequired ? `${label} *` : label}
        </FontScaleText>
      )}
      <View>
        <TextInput
          accessibilityLabel={label}
          accessibilityHint={error || description}
          placeholderTextColor={INK_SURFACES.textFaint}
          selectionColor={GN_ACCENTS.steel}
          {...input}
          editable={!isDisabled && input.editable !== false}
          onFocus={(event) => {
            setFocused(true);
            // This handler replaces the caller's, which would not hear of the focus without this
            // call.
            input.onFocus?.(event);
          }}
          onBlur={(event) => {
            setFocused(false);
            input.onBlur?.(event);
          }}
          style={[
            styles.input,
            input.multiline && styles.multiline,
            endIcon && styles.withIcon,
            isFocused && styles.focused,
            isInvalid && styles.invalid,
            input.style,
          ]}
        />
        {endIcon && (
          <View pointerEvents="none" style={styles.icon}>
            <Icon name={endIcon} size={20} color={INK_SURFACES.textFaint} />
          </View>
        )}
      </View>
      {!!description && <FontScaleText style={styles.description}>{description}</FontScaleText>}
      {isInvalid && (
        <FontScaleText accessibilityLiveRegion="polite" style={styles.error}>
          {error}
        </FontScaleText>
      )}
    </View>
  );
}

export default TextField;

/**
 * Later entries in the input's style list win: `invalid` keeps the border red while focused, and
 * `multiline` raises the height from 52 to 104. The 48 of `withIcon` are 16 from the edge, 20 for
 * the icon and 12 of space.
 */
const styles = StyleSheet.create({
  field: { gap: 8 },
  disabled: { opacity: 0.5 },
  label: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 14, lineHeight: 20, color: INK_SURFACES.text },
  input: {
    minHeight: 52,
    paddingHorizontal: 16,
    paddingVertical: 12,
    borderRadius: 16,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surfaceRaised,
    fontFamily: FONTS.regular,
    fontSize: 16,
    color: INK_SURFACES.text,
  },
  withIcon: { paddingRight: 48 },
  icon: { position: 'absolute', right: 16, top: 0, bottom: 0, justifyContent: 'center' },
  multiline: { minHeight: 104, textAlignVertical: 'top' },
  focused: { borderColor: GN_ACCENTS.steel },
  invalid: { borderColor: TONES.red.base },
  description: { fontFamily: FONTS.regular, fontSize: 13.5, lineHeight: 19, color: INK_SURFACES.textMuted },
  error: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 14, lineHeight: 20, color: TONES.red.base },
});
