/*
 * Shows the total of a week and, where hours per day are known, a small bar for each day. All bars
 * share one scale, computed from the whole week, and each one animates its own growth. The chart
 * is decoration; the same facts are put into a sentence for screen readers. The same row is
 * wrapped in a pressable or in a plain view, depending on whether a handler is given.
 */
import { useEffect } from 'react';
import { Animated, Easing, StyleSheet, View } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { formatNumber } from '@/utils/formatters';
import { formatWorkerDate } from '@/utils/workerDate';
import type { WeekDay, WeekStats } from '@/utils/workerWeekStats';
import { decorative, Icon } from '../../Icon';
import { LiquidPressable } from '../../LiquidPressable';
import { useAnimatedValue } from '../../motion';
import { CopyText, FontScaleText } from '../../text';

/**
 * Every bar has at least this height, so a day without hours still shows as a stub.
 */
const BAR_MIN_HEIGHT = 6;
/** What the longest day of the week stands above the minimum. */
const BAR_RANGE = 58;
/**
 * Serves twice: as the smallest top of the scale and as the point where a bar changes colour.
 */
const REGULAR_HOURS = 8;

interface WeekBarsCardProps {
  weekStats: WeekStats;
  /** The hours of the week, ready to show. */
  totalLabel: string;
  reducedMotion?: boolean;
  onPress?: () => void;
  dark?: boolean;
}

export function WeekBarsCard({
  weekStats,
  totalLabel,
  reducedMotion = false,
  onPress,
  dark = false,
}: WeekBarsCardProps) {
  const { copy, locale } = useMobileCopy();
  const { days, hasDailyBreakdown } = weekStats;
  // Noon in UTC, formatted in UTC, keeps the weekday of the key whatever time zone the device is
  // in.
  const weekday = (dateKey: string, form: 'long' | 'short') =>
    formatWorkerDate(`${dateKey}T12:00:00Z`, { weekday: form, timeZone: 'UTC' }, locale);
  const inWords = ({ dateKey, hours }: WeekDay) => {
    const count = formatNumber(hours, { maximumFractionDigits: 1 }, locale);
    return `${weekday(dateKey, 'long')} ${copy('{{count}} ore', { count })}`;
  };
  // Days without hours are not spoken, and without a daily breakdown the sentence is the total
  // alone.
  const worked = hasDailyBreakdown ? days.filter(({ hours }) => hours > 0).map(inWords) : [];
  // Filtering out an empty list of days keeps a stray ". " from the end.
  const spoken = [`${copy('Săptămâna asta:')} ${totalLabel}`, worked.join(', ')].filter(Boolean).join('. ');

  // A week whose longest day has 10 hours gets 5.8 per hour. If the longest has 4, the scale still
  // reaches to 8, giving 7.25 per hour and a bar of 29 above the minimum, so a short week does not
  // look full.
  const scale = BAR_RANGE / Math.max(REGULAR_HOURS, ...days.map(({ hours }) => hours));
  const letterColor = dark ? INK_SURFACES.textFaint : INK_SURFACES.textMuted;
  const line = dark ? INK_SURFACES.surfaceHair : withOpacity(INK_SURFACES.text, 0.08);
  const row = (
    <View style={[styles.row, { borderBottomColor: line }]}>
      <View style={styles.texts}>
        <CopyText style={styles.caption}>SĂPTĂMÂNA ASTA</CopyText>
        <FontScaleText style={styles.total}>{totalLabel}</FontScaleText>
      </View>
      {hasDailyBreakdown && (
        <View {...decorative} style={styles.chart}>
          {days.map((day, index) => (
            <View key={day.dateKey} style={styles.day}>
              <DayBar {...day} index={index} scale={scale} reducedMotion={reducedMotion} dark={dark} />
              <FontScaleText
                allowFontScaling={false}
                style={[styles.letter, { color: day.isToday ? TONES.blue.base : letterColor }]}
              >
                {weekday(day.dateKey, 'short').charAt(0).toUpperCase()}
              </FontScaleText>
            </View>
          ))}
        </View>
      )}
      {!!onPress && <Icon name="chevron-forward" size={17} color={INK_SURFACES.textMuted} />}
    </View>
  );
  // Without a handler the row is still one accessible element with the whole sentence, but it
  // promises no action.
  if (!onPress) {
    return (
      <View accessible accessibilityLabel={spoken}>
        {row}
      </View>
    );
  }
  return (
    <LiquidPressable
      intensity={0.6}
      onPress={onPress}
      accessibilityLabel={`${spoken}. ${copy('Apasă dublu pentru detalii în Ore')}`}
    >
      {row}
    </LiquidPressable>
  );
}

interface DayBarProps extends Pick<WeekDay, 'hours' | 'isToday'> {
  /** Place in the week: each bar starts a little after the one before it. */
  index: number;
  /** Height of an hour. */
  scale: number;
  reducedMotion: boolean;
  dark: boolean;
}

/** The regular hours, and on top of them those beyond. */
export function DayBar({ hours, isToday, index, scale, reducedMotion, dark }: DayBarProps) {
  const progress = useAnimatedValue(reducedMotion ? 1 : 0);
  // Runs again when the bar's place or the motion setting changes; the cleanup stops the growth
  // under way.
  useEffect(() => {
    if (reducedMotion) {
      progress.setValue(1);
      return;
    }
    // The third bar (index 2) starts after 230 ms. The native driver cannot animate height, so
    // this has to run in JavaScript.
    const growth = Animated.timing(progress, {
      toValue: 1,
      delay: 120 + index * 55,
      duration: 520,
      easing: Easing.out(Easing.cubic),
      useNativeDriver: false,
    });
    growth.start();
    return () => growth.stop();
  }, [reducedMotion, index, progress]);

  // Ten hours at 5.8 each give 6 + 46.4 = 52.4 for the regular part and 11.6 for the rest,
  // together 64, the minimum plus the full range. Negative hours count as none.
  const regular = BAR_MIN_HEIGHT + Math.min(Math.max(hours, 0), REGULAR_HOURS) * scale;
  const extra = Math.max(0, hours - REGULAR_HOURS) * scale;
  const restColor = withOpacity(INK_SURFACES.text, dark ? 0.12 : 0.08);
  // Today is tested first, so it keeps its colour even with no hours yet.
  const color = isToday ? TONES.blue.tint : hours > 0 ? TONES.blue.base : restColor;
  // The regular part is full at 0.625 of the progress and the extra part sets off at 0.45, so the
  // two overlap and the bar grows without a pause.
  const regularHeight = progress.interpolate({
    inputRange: [0, 0.625, 1],
    outputRange: [BAR_MIN_HEIGHT, regular, regular],
  });
  const extraHeight = progress.interpolate({ inputRange: [0, 0.45, 1], outputRange: [0, 0, extra] });
  return (
    <View style={styles.bar}>
      {extra > 0 && (
        <Animated.View style={[styles.segment, { height: extraHeight, backgroundColor: TONES.amber.tint }]} />
      )}
      <Animated.View style={[styles.segment, { height: regularHeight, backgroundColor: color }]} />
    </View>
  );
}

export default WeekBarsCard;

/**
 * The chart aligns its days at the bottom, so bars of different height share a base line and grow
 * upwards.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', gap: 12, paddingVertical: 14, borderBottomWidth: 1 },
  texts: { flex: 1, gap: 4 },
  caption: {
    fontFamily: FONTS.bold,
    fontWeight: '700',
    fontSize: 10,
    letterSpacing: 0.8,
    color: INK_SURFACES.textMuted,
  },
  total: { fontFamily: FONTS.extrabold, fontWeight: '800', fontSize: 22, color: INK_SURFACES.text },
  chart: { flexDirection: 'row', alignItems: 'flex-end', gap: 6 },
  day: { alignItems: 'center', gap: 4 },
  bar: { gap: 2 },
  segment: { width: 14, borderRadius: 7 },
  letter: { fontFamily: FONTS.bold, fontWeight: '700', fontSize: 9 },
});
