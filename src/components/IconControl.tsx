import { Pressable, type PressableProps, StyleSheet } from 'react-native';
import { INK_SURFACES } from '@/theme/ink';
import { Icon, type IconName } from './Icon';
import { layout, type } from './pageStyles';
import { FontScaleText } from './text';

/** A small caption under its icon, where a row has no room for a button. */
export function IconControl({ icon, label, ...props }: { icon: IconName; label?: string } & PressableProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      {...props}
      style={({ pressed }) => [styles.control, (pressed || props.disabled) && layout.pressed]}
    >
      <Icon name={icon} size={23} color={INK_SURFACES.text} />
      {!!label && (
        <FontScaleText maxFontSizeMultiplier={1.3} style={[type.small, styles.caption]}>
          {label}
        </FontScaleText>
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  control: { minWidth: 48, minHeight: 48, alignItems: 'center', justifyContent: 'center' },
  caption: { fontSize: 11, lineHeight: 15 },
});
