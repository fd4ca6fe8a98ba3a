/*
 * Shows a calendar sheet, one month at a time, from which a day is picked. The visible month is
 * the only state here; the selected day belongs to the caller and arrives as a day key. Picking a
 * day reports it and closes the sheet, while switching months does neither. Days are compared as
 * text, which relies on keys that sort in date order.
 */
import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { decorative } from '@/components/Icon';
import { MonthSwitcher } from '@/components/MonthSwitcher';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { WorkerSheet } from '@/components/WorkerSheet';
import { useMobileCopy, useTranslation } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { dayKeysOfMonth, layoutMonthWeeks, monthOfDay, noonOfDay } from '@/utils/calendarMonth';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { formatWorkerDate } from '@/utils/workerDate';

interface LeaveDatePickerProps {
  /** A day key, or empty. */
  value: string;
  /** Earlier days cannot be chosen. */
  minimum?: string;
  title: string;
  onSelect: (day: string) => void;
  onClose: () => void;
}

/**
 * Both strings start with Monday and are read by column number, so the weeks laid out below must
 * start on Monday too.
 */
const WEEKDAYS = { ro: 'LMMJVSD', en: 'MTWTFSS' };
const COLUMNS = [0, 1, 2, 3, 4, 5, 6];
const MONTH = { month: 'long', year: 'numeric', timeZone: 'UTC' } as const;

export function LeaveDatePicker({ value, minimum = '', title, onSelect, onClose }: LeaveDatePickerProps) {
  const { language } = useMobileCopy();
  const { t } = useTranslation();
  // Worked out once, when the sheet mounts, so a later change of value does not move the month.
  // Empty strings fall through: with no value and a minimum of 2025-03-10 the sheet opens on March
  // 2025, and with neither it opens on the current month in Romania.
  const [month, setMonth] = useState(() => monthOfDay(value || minimum || toRomaniaDateKey(officeTime.now())));
  const dayKeys = dayKeysOfMonth(month);
  const choose = (day: string) => {
    onSelect(day);
    onClose();
  };
  return (
    <WorkerSheet visible dark scrollable title={title} onClose={onClose}>
      <MonthSwitcher
        labels={[t('workerScreens.previousMonth'), t('workerScreens.nextMonth')]}
        month={month}
        onChange={setMonth}
      />
      <View {...decorative} style={styles.week}>
        {COLUMNS.map((column) => (
          <View key={column} style={styles.cell}>
            <FontScaleText style={type.kicker}>{WEEKDAYS[language][column]}</FontScaleText>
          </View>
        ))}
      </View>
      {layoutMonthWeeks(month).map((week) => (
        <View key={week.join()} style={styles.week}>
          {COLUMNS.map((column) => {
            // Day 1 sits at index 0, hence the minus one. A column without a day becomes 0 and
            // reads index -1, which is undefined, and the blank cell then keeps the other days
            // under their weekdays.
            const day = dayKeys[(week[column] ?? 0) - 1];
            if (!day) return <View key={column} style={styles.cell} />;
            // The minimum itself can be chosen, since only smaller keys are disabled. With the
            // default empty minimum nothing is disabled, because no key sorts before an empty
            // string.
            return (
              <Day key={column} day={day} isSelected={day === value} isDisabled={day < minimum} onPress={choose} />
            );
          })}
        </View>
      ))}
    </WorkerSheet>
  );
}

/**
 * The number comes from the last two characters of the key, and Number drops the leading zero, so
 * 2025-03-07 shows 7. A bare number says little when read aloud, so the label carries the month
 * and year as well.
 */
function Day(props: { day: string; isSelected: boolean; isDisabled: boolean; onPress: (day: string) => void }) {
  const { day, isSelected, isDisabled } = props;
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={formatWorkerDate(noonOfDay(day), { ...MONTH, day: 'numeric' })}
      aria-selected={isSelected}
      disabled={isDisabled}
      onPress={() => props.onPress(day)}
      style={({ pressed }) => [styles.cell, isSelected && styles.selected, pressed && layout.pressed]}
    >
      <FontScaleText
        maxFontSizeMultiplier={1.6}
        style={[type.strong, isDisabled && styles.faint, isSelected && styles.onSelected]}
      >
        {Number(day.slice(-2))}
      </FontScaleText>
    </Pressable>
  );
}

/**
 * Weekday letters and days share the cell style, and its equal flex keeps the seven columns
 * aligned.
 */
const styles = StyleSheet.create({
  week: { flexDirection: 'row' },
  cell: { flex: 1, minHeight: 48, alignItems: 'center', justifyContent: 'center', borderRadius: 16 },
  selected: { backgroundColor: GN_ACCENTS.lime },
  onSelected: { color: GN_ACCENTS.onLime },
  faint: { color: INK_SURFACES.textFaint, opacity: 0.6 },
});
