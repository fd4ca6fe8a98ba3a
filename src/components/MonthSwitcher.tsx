import { Pressable, StyleSheet, View } from 'react-native';
import { INK_SURFACES } from '@/theme/ink';
import { shiftMonth } from '@/utils/calendarMonth';
import { formatMonth } from '@/utils/workerDate';
import { Icon } from './Icon';
import { layout, type } from './pageStyles';
import { FontScaleText } from './text';

interface MonthSwitcherProps {
  /** "2026-06" */
  month: string;
  lastMonth?: string;
  /** Of the way back, and of the way on. */
  labels: readonly [string, string];
  onChange(month: string): void;
}

/** A month's name between the ways to the months beside it. */
export function MonthSwitcher({ month, lastMonth, labels: [back, on], onChange }: MonthSwitcherProps) {
  const name = formatMonth(month);
  const arrow = (icon: 'chevron-back' | 'chevron-forward', label: string, steps: number, isDisabled = false) => (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={isDisabled}
      onPress={() => onChange(shiftMonth(month, steps))}
      style={({ pressed }) => [layout.centre, styles.arrow, pressed && layout.pressed, isDisabled && styles.faint]}
    >
      <Icon name={icon} size={20} color={INK_SURFACES.text} />
    </Pressable>
  );
  return (
    <View style={layout.row}>
      {arrow('chevron-back', back, -1)}
      <FontScaleText
        accessibilityLiveRegion="polite"
        accessibilityRole="header"
        style={[type.heading, type.centred, layout.grow]}
      >
        {name.charAt(0).toUpperCase() + name.slice(1)}
      </FontScaleText>
      {arrow('chevron-forward', on, 1, !!lastMonth && month >= lastMonth)}
    </View>
  );
}

const styles = StyleSheet.create({
  arrow: {
    flexGrow: 0,
    width: 48,
    height: 48,
    borderRadius: 24,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
  },
  faint: { opacity: 0.3 },
});
