import { StyleSheet } from 'react-native';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { Icon, type IconName } from './Icon';
import { Pressable } from './Pressable';
import { FontScaleText } from './text';

interface ChoiceRowProps {
  /** A radio button is one of several, a check box stands alone, a switch changes what is around it. */
  kind: 'radio' | 'checkbox' | 'switch';
  label: string;
  /** Where the label alone does not say enough. */
  accessibilityLabel?: string;
  isChosen: boolean;
  /** Of the thing for which the row stands, or null: a check mark at its end then tells the chosen one. */
  icon?: IconName | null;
  onPress: () => void;
  testID?: string;
}

const ICONS: Readonly<Record<ChoiceRowProps['kind'], Record<'on' | 'off', IconName>>> = {
  radio: { on: 'radio-button-on', off: 'radio-button-off' },
  checkbox: { on: 'checkbox', off: 'square-outline' },
  switch: { on: 'toggle', off: 'toggle-outline' },
};

/** A choice whose whole row can be pressed. */
export function ChoiceRow({
  kind,
  label,
  accessibilityLabel = label,
  isChosen,
  icon,
  onPress,
  testID,
}: ChoiceRowProps) {
  return (
    <Pressable
      accessibilityRole={kind}
      accessibilityLabel={accessibilityLabel}
      aria-checked={isChosen}
      onPress={onPress}
      style={({ pressed }) => [styles.row, isChosen && styles.chosen, pressed && styles.pressed]}
      testID={testID}
    >
      {icon !== null && (
        <Icon
          name={icon ?? ICONS[kind][isChosen ? 'on' : 'off']}
          size={26}
          color={isChosen ? GN_ACCENTS.lime : INK_SURFACES.textMuted}
        />
      )}
      <FontScaleText style={styles.label}>{label}</FontScaleText>
      {icon !== undefined && isChosen && <Icon name="checkmark" size={22} color={GN_ACCENTS.lime} />}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    minHeight: 56,
    paddingHorizontal: 16,
    paddingVertical: 12,
    borderRadius: 18,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surface,
  },
  chosen: { borderColor: GN_ACCENTS.lime },
  pressed: { opacity: 0.7 },
  label: {
    flex: 1,
    fontFamily: FONTS.medium,
    fontWeight: '500',
    fontSize: 16,
    lineHeight: 23,
    color: INK_SURFACES.text,
  },
});
