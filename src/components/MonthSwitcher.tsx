/*
 * Shows a month's name between two arrows that ask for the month before or after it. It keeps no
 * month of its own: a press hands the shifted month to onChange, and the name changes once the
 * parent passes that month back in.
 */
import { View } from 'react-native';
import { shiftMonth } from '@/utils/calendarMonth';
import { formatMonth } from '@/utils/workerDate';
import { IconControl } from './IconControl';
import { layout, type } from './pageStyles';
import { FontScaleText } from './text';

interface MonthSwitcherProps {
  /** "2026-06" */
  month: string;
  /**
   * Compared with the month as text, which orders them rightly while both are written like
   * "2026-06". At the last month itself the way on is already disabled; without one it has no end.
   */
  lastMonth?: string;
  /** Of the way back, and of the way on. */
  labels: readonly [string, string];
  onChange(month: string): void;
}

/** A month's name between the ways to the months beside it. */
export function MonthSwitcher({ month, lastMonth, labels: [back, on], onChange }: MonthSwitcherProps) {
  const name = formatMonth(month);
  const arrow = (icon: 'chevron-back' | 'chevron-forward', label: string, steps: number, isDisabled = false) => (
    <IconControl
      accessibilityLabel={label}
      disabled={isDisabled}
      icon={icon}
      onPress={() => onChange(shiftMonth(month, steps))}
    />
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
