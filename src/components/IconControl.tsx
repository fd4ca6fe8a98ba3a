import { ActivityIndicator, type PressableProps, StyleSheet } from 'react-native';
import { INK_SURFACES } from '@/theme/ink';
import { Icon, type IconName } from './Icon';
import { Pressable } from './Pressable';
import { layout, type } from './pageStyles';
import { FontScaleText } from './text';

interface IconControlProps extends PressableProps {
  icon: IconName;
  label?: string;
  /** Its work runs: it takes no press, and shows a spinner in place of its icon. */
  isBusy?: boolean;
}

/** A small caption under its icon, where a row has no room for a button. */
export function IconControl({ icon, label, isBusy = false, ...props }: IconControlProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      aria-busy={isBusy || undefined}
      disabled={isBusy}
      {...props}
      style={({ pressed }) => [styles.control, pressed && layout.pressed, props.disabled && styles.disabled]}
    >
      {isBusy ? (
        <ActivityIndicator color={INK_SURFACES.text} />
      ) : (
        <Icon name={icon} size={23} color={INK_SURFACES.text} />
      )}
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
  disabled: { opacity: 0.3 },
  caption: { fontSize: 11, lineHeight: 15 },
});
