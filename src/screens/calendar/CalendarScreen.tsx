import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { look } from '@/components/hours/look';
import { WorkerCalendarServer } from '@/components/hours/WorkerCalendarServer';
import { Icon } from '@/components/Icon';
import { Page } from '@/components/Page';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { WorkerHistorySessionBoundary } from '@/components/WorkerHistorySessionBoundary';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useRomaniaToday } from '@/hooks/useTicking';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES } from '@/theme/ink';
import { monthOfDay, shiftMonth } from '@/utils/calendarMonth';
import { formatMonth } from '@/utils/workerDate';
import { CalendarBody } from './CalendarBody';

export function CalendarScreen() {
  return (
    <WorkerHistorySessionBoundary title="Calendarul meu">
      <CalendarAccount />
    </WorkerHistorySessionBoundary>
  );
}

function CalendarAccount() {
  const { copy } = useMobileCopy();
  const isFocused = useIsScreenFocused();
  const currentMonth = monthOfDay(useRomaniaToday());
  const [monthKey, setMonthKey] = useState(currentMonth);
  const title = formatMonth(monthKey);
  return (
    <Page contentContainerStyle={look.column} testID="calendar-screen" title={copy('Calendarul meu')}>
      <View style={layout.row}>
        <MonthButton
          icon="chevron-back"
          label={copy('Luna anterioară')}
          onPress={() => setMonthKey(shiftMonth(monthKey, -1))}
        />
        <FontScaleText accessibilityRole="header" style={[look.figure, layout.grow, type.centred]}>
          {title.charAt(0).toUpperCase() + title.slice(1)}
        </FontScaleText>
        <MonthButton
          icon="chevron-forward"
          isDisabled={monthKey >= currentMonth}
          label={copy('Luna următoare')}
          onPress={() => setMonthKey(shiftMonth(monthKey, 1))}
        />
      </View>
      {isFocused && (
        <WorkerCalendarServer key={monthKey} monthKey={monthKey}>
          {(feed) => <CalendarBody feed={feed} monthKey={monthKey} />}
        </WorkerCalendarServer>
      )}
    </Page>
  );
}

interface MonthButtonProps {
  icon: 'chevron-back' | 'chevron-forward';
  label: string;
  isDisabled?: boolean;
  onPress(): void;
}

function MonthButton({ icon, label, isDisabled = false, onPress }: MonthButtonProps) {
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={label}
      disabled={isDisabled}
      onPress={onPress}
      style={({ pressed }) => [styles.button, pressed && layout.pressed, isDisabled && styles.faint]}
    >
      <Icon name={icon} size={20} color={INK_SURFACES.text} />
    </Pressable>
  );
}

const styles = StyleSheet.create({
  button: {
    width: 48,
    height: 48,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: 24,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
  },
  faint: { opacity: 0.3 },
});
