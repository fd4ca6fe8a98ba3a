/*
 * Draws a pressable card with the week's total, a bar for each day and a line about the month,
 * with a small calendar where the month is whole. The card settles what may be claimed from the
 * data: a partial week is labelled as known hours, and an incomplete month loses its grid and gets
 * hedged words. The bars share one scale taken from the whole week, and each then animates its own
 * height. Scales and sentences come from rhythmWording, so what is drawn and what is spoken rest
 * on the same rules.
 */
import { Animated, StyleSheet, useWindowDimensions, View } from 'react-native';
import { CardButton } from '@/components/hours/CardButton';
import { look } from '@/components/hours/look';
import { MonthGrid } from '@/components/hours/MonthGrid';
import { Icon } from '@/components/Icon';
import { useEasedValue } from '@/components/motion';
import { LARGE_FONT_SCALE, layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { WorkerCalendar } from '@/services/hours/workerCalendar';
import { INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { monthOfDay } from '@/utils/calendarMonth';
import { formatMonth, formatRomaniaDay, WORKER_DATE_FALLBACK } from '@/utils/workerDate';
import type { WeekStats } from '@/utils/workerWeekStats';
import { BAR_HEIGHTS, barHeight, barScale, describeMonth, describeWeek, NO_BREAKDOWN } from './rhythmWording';

export interface RhythmInkCardProps {
  weekStats: WeekStats;
  weekTotalLabel: string;
  /**
   * Null where there is no ledger for the month; the card then names the month of todayKey and
   * says that its data is incomplete.
   */
  monthLedger: WorkerCalendar | null;
  /**
   * Whether the ledger covers the month in full. It decides between an exact count of days and "at
   * least".
   */
  monthComplete: boolean;
  todayKey: string;
  reducedMotion?: boolean;
  /**
   * Without it the chevron is left out.
   */
  onPress?: () => void;
}

/** The week as bars, and the month in small. */
export function RhythmInkCard(props: RhythmInkCardProps) {
  const { weekStats, weekTotalLabel, monthLedger, todayKey, reducedMotion = false, onPress } = props;
  const { copy } = useMobileCopy();
  // Above the large font scale both text rows become columns, since the figure and its caption
  // would no longer fit side by side.
  const line = useWindowDimensions().fontScale > LARGE_FONT_SCALE ? styles.stacked : layout.row;
  const monthKey = monthLedger?.monthKey ?? monthOfDay(todayKey);
  const monthName = formatMonth(monthKey, { month: 'long' });
  // The grid needs a complete month with at least one day in it. Null here also switches the
  // month's wording to the cautious form, so the picture and the text cannot disagree.
  const wholeMonth = props.monthComplete && monthLedger?.days.length ? monthLedger : null;
  // The count is passed on even for an incomplete month, as a lower bound: 9 days known reads "Cel
  // puțin 9 zile lucrate", while 0 reads that the data is incomplete.
  const monthText = describeMonth(monthLedger?.totals.daysWorked ?? 0, wholeMonth !== null);
  const isPartial = weekStats.hoursCompleteness === 'partial';
  // The label repeats the week and the month as one sentence, because the bars and the grid say
  // nothing by themselves to a screen reader.
  return (
    <CardButton
      hint={copy('Apasă pentru calendar')}
      label={`${describeWeek(weekStats, weekTotalLabel)}. ${monthName}: ${monthText}`}
      onPress={onPress}
      testID="rhythm-card"
    >
      <View style={[line, styles.spread, styles.wrapping]}>
        <FontScaleText style={[look.largeFigure, styles.total]}>{weekTotalLabel}</FontScaleText>
        <View style={styles.period}>
          <FontScaleText style={look.kicker}>{copy(isPartial ? 'ORE CUNOSCUTE' : 'SĂPTĂMÂNA ASTA')}</FontScaleText>
          {onPress && <Icon name="chevron-forward" size={16} color={INK_SURFACES.textMuted} />}
        </View>
      </View>
      {weekStats.hasDailyBreakdown ? (
        <WeekBars weekStats={weekStats} reducedMotion={reducedMotion} />
      ) : (
        <FontScaleText style={type.small}>{copy(NO_BREAKDOWN)}</FontScaleText>
      )}
      <View style={look.rule} />
      <View style={[line, styles.spread]}>
        <FontScaleText style={[type.small, styles.month]}>
          <FontScaleText style={[type.strong, styles.monthName]}>{`${monthName} · `}</FontScaleText>
          {monthText}
        </FontScaleText>
        {wholeMonth && <MonthGrid compact dark cellSize={18} days={wholeMonth.days} {...{ monthKey, todayKey }} />}
      </View>
    </CardButton>
  );
}

function WeekBars({ weekStats, reducedMotion }: { weekStats: WeekStats; reducedMotion: boolean }) {
  // Computed once for the week, so that equal hours give equal heights on every day.
  const maxHours = barScale(weekStats);
  // In a partial week a day with 0 hours may simply be unknown, so it gets the fallback sign in
  // place of the stub that means no work.
  const isPartial = weekStats.hoursCompleteness === 'partial';
  return (
    <View style={styles.week}>
      {weekStats.days.map(({ dateKey, hours, isToday }, index) => (
        <View key={dateKey} style={styles.day}>
          <View style={styles.slot}>
            {isPartial && hours <= 0 ? (
              <FontScaleText style={[type.small, type.centred]}>{WORKER_DATE_FALLBACK}</FontScaleText>
            ) : (
              <WeekBar {...{ hours, maxHours, isToday, index, reducedMotion }} />
            )}
          </View>
          <FontScaleText style={[look.kicker, type.centred, isToday && { color: INK_SURFACES.text }]}>
            {formatRomaniaDay(dateKey, { weekday: 'short' }).charAt(0).toUpperCase()}
          </FontScaleText>
        </View>
      ))}
    </View>
  );
}

interface WeekBarProps {
  hours: number;
  /**
   * The hours that fill the slot, the same for all bars of the week.
   */
  maxHours: number;
  isToday: boolean;
  /** 0 for Monday. */
  index: number;
  reducedMotion: boolean;
}

function WeekBar({ hours, maxHours, isToday, index, reducedMotion }: WeekBarProps) {
  // Bars start one after another: index 0 waits 120 ms and index 6 waits 420 ms, so a full week is
  // at rest after about 940 ms. Growth begins at the empty height, so a day without hours does not
  // move.
  const growth = { from: BAR_HEIGHTS.empty, duration: 520, delay: 120 + 50 * index, reducedMotion };
  const height = useEasedValue(barHeight(hours, maxHours), growth);
  // Blue for a day with hours, a faint tint for one without. Today overrides both, so it stands
  // out even before any hours are in.
  const ofOtherDay = hours > 0 ? TONES.blue.base : withOpacity(INK_SURFACES.text, 0.12);
  return <Animated.View style={{ height, backgroundColor: isToday ? INK_SURFACES.text : ofOtherDay }} />;
}

/**
 * The slot is exactly as high as the tallest bar, so a bar at BAR_HEIGHTS.most fills it. The bars
 * stand on its floor through flex-end, and its hidden overflow rounds their corners.
 */
const styles = StyleSheet.create({
  stacked: { alignItems: 'flex-start', gap: 8 },
  spread: { justifyContent: 'space-between' },
  wrapping: { flexWrap: 'wrap', rowGap: 4 },
  total: { fontSize: 28, lineHeight: 34 },
  period: { flexDirection: 'row', alignItems: 'center', gap: 2 },
  week: { flexDirection: 'row', gap: 12 },
  day: { flex: 1, gap: 8 },
  slot: {
    height: BAR_HEIGHTS.most,
    justifyContent: 'flex-end',
    borderRadius: 9,
    backgroundColor: withOpacity(INK_SURFACES.text, 0.035),
    overflow: 'hidden',
  },
  month: { flexShrink: 1 },
  monthName: { textTransform: 'capitalize' },
});
