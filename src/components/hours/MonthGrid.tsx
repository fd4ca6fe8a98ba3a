/*
 * Lays out a month as rows of seven day cells under a line of weekday letters. The weeks hold day
 * numbers, and each number picks its entry from the list of days. Whether days can be pressed
 * decides the column width and the gaps, for the header as well as the weeks.
 */
import { useMemo } from 'react';
import { StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { layoutMonthWeeks } from '@/utils/calendarMonth';
import { decorative } from '../Icon';
import { type } from '../pageStyles';
import { FontScaleText } from '../text';
import { DayCell, type GridDay, LEAST_TOUCH_SIZE } from './DayCell';
import { look } from './look';

const WEEKDAY_LETTERS = { ro: 'LMMJVSD', en: 'MTWTFSS' } as const;
/**
 * Position 0 is Monday, in the letters and in each week alike. The positions also serve as keys,
 * since letters repeat.
 */
const WEEKDAYS = [0, 1, 2, 3, 4, 5, 6];

interface MonthGridProps<Day extends GridDay> {
  monthKey: string;
  /** Every day of the month, from the first. */
  days: readonly Day[];
  todayKey?: string;
  onDayPress?(day: Day): void;
  /** A miniature that only shows. */
  compact?: boolean;
  dark?: boolean;
  cellSize?: number;
  dayAccessibilityLabel?(day: Day): string;
}

export function MonthGrid<Day extends GridDay>(props: MonthGridProps<Day>) {
  const { monthKey, days, todayKey, compact = false, dark = false, dayAccessibilityLabel } = props;
  const { language } = useMobileCopy();
  const weeks = useMemo(() => layoutMonthWeeks(monthKey), [monthKey]);
  // A miniature ignores the handler, so its cells stay plain squares.
  const onPress = compact ? undefined : props.onDayPress;
  const size = props.cellSize ?? (compact ? 14 : 36);
  // With a handler, squares of 36 stand in columns of 48, which already parts them; without one
  // the columns are 36 and the rows need the added gaps.
  const column = { width: onPress ? Math.max(LEAST_TOUCH_SIZE, size) : size };
  const row = [styles.week, !onPress && styles.spaced];

  return (
    <View style={!onPress && styles.spaced}>
      {!compact && (
        <View {...decorative} style={[row, styles.header]}>
          {WEEKDAYS.map((weekday) => (
            <FontScaleText key={weekday} maxFontSizeMultiplier={1.4} style={[look.kicker, type.centred, column]}>
              {WEEKDAY_LETTERS[language][weekday]}
            </FontScaleText>
          ))}
        </View>
      )}
      {weeks.map((week) => (
        <View key={week.join()} style={row}>
          {WEEKDAYS.map((weekday) => {
            const dayNumber = week[weekday] ?? 0;
            // Day 1 is at index 0, so a gap in the list would shift all later days. A place
            // outside the month has number 0 and looks up index -1, which gives undefined.
            const day = days[dayNumber - 1];
            // An empty box of the same width keeps the other days under their letters.
            if (!day) return <View key={weekday} style={column} />;
            return (
              <DayCell
                key={weekday}
                {...{ day, dayNumber, size, dark, onPress }}
                accessibilityLabel={dayAccessibilityLabel?.(day)}
                isToday={day.dayKey === todayKey}
              />
            );
          })}
        </View>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  week: { flexDirection: 'row', justifyContent: 'space-between' },
  spaced: { gap: 4 },
  header: { paddingBottom: 6 },
});
