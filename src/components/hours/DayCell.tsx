/*
 * Draws one day of a month as a coloured square whose fill, number and lettering follow from its
 * state and size. Without a press handler the cell is the bare square; with one, the same square
 * sits inside a button that describes the day in words. A running shift also gets a beating ring,
 * unless reduced motion is on.
 */
import { Animated, StyleSheet, View, type ViewStyle } from 'react-native';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { copy, useMobileCopy } from '@/i18n';
import type { DayState, MonthLedgerDay } from '@/services/hours/monthLedger';
import { GN_ACCENTS, INK, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { formatNumber } from '@/utils/formatters';
import { between, usePulse } from '../motion';
import { Pressable } from '../Pressable';
import { layout } from '../pageStyles';
import { FontScaleText } from '../text';
import { look } from './look';

export type GridDay = Pick<MonthLedgerDay, 'dayKey' | 'state' | 'hours' | 'leaveType'>;

/**
 * MonthGrid widens its columns by the same constant, so a pressable cell always fits its column.
 */
export const LEAST_TOUCH_SIZE = 48;
/**
 * Smaller squares show neither the number nor the letters of the leave, as in the compact grid
 * with its size of 14.
 */
const LEAST_NUMBERED_SIZE = 20;
const TODAY_RING = 2;

/**
 * These are also the keys that describeDay hands to copy. The Record type makes a new state fail
 * to compile until it has a label here.
 */
export const DAY_STATE_LABELS_RO: Readonly<Record<DayState, string>> = {
  approved: 'aprobată',
  pending_review: 'în verificare',
  worked_unverified: 'lucrată, neverificată',
  leave: 'concediu',
  open: 'în tură acum',
  free: 'liberă',
  future: 'în viitor',
};

/**
 * A running shift has only an outline, so that it cannot be taken for a finished day. Both kinds
 * of unconfirmed work share the amber fill.
 */
function colorsOf(state: DayState, dark: boolean): { square: ViewStyle; number: string } {
  const { amber, blue, green } = TONES;
  switch (state) {
    case 'approved':
      return { square: { backgroundColor: green.base }, number: GN_ACCENTS.ink };
    case 'pending_review':
    case 'worked_unverified':
      return { square: { backgroundColor: amber.base }, number: GN_ACCENTS.ink };
    case 'leave':
      return { square: { backgroundColor: blue.tint }, number: blue.onTint };
    case 'open':
      return { square: { borderWidth: 1.5, borderColor: amber.base }, number: dark ? amber.base : amber.onTint };
    default: {
      const backgroundColor = withOpacity(INK_SURFACES.text, state === 'future' ? 0.05 : 0.16);
      // On a light page free and future days have no fill and look alike; on a dark one the future
      // is the fainter.
      return { square: dark ? { backgroundColor } : {}, number: INK_SURFACES.textMuted };
    }
  }
}

/**
 * Twelve with 8 approved hours reads '12, aprobată, 8 ore' in Romanian; with no hours the last
 * part is left out.
 */
function describeDay(dayNumber: number, { state, hours }: GridDay): string {
  const count = formatNumber(hours, { maximumFractionDigits: 1 });
  const worked = hours > 0 ? `, ${copy('{{count}} ore', { count })}` : '';
  return `${dayNumber}, ${copy(DAY_STATE_LABELS_RO[state])}${worked}`;
}

interface DayCellProps<Day extends GridDay> {
  day: Day;
  dayNumber: number;
  isToday?: boolean;
  size?: number;
  dark?: boolean;
  onPress?(day: Day): void;
  accessibilityLabel?: string;
}

export function DayCell<Day extends GridDay>(props: DayCellProps<Day>) {
  const { day, dayNumber, isToday = false, size = 36, dark = false, onPress, accessibilityLabel } = props;
  useMobileCopy();
  const reducedMotion = useReducedMotion();
  const colors = colorsOf(day.state, dark);
  const shape = { width: size, height: size, borderRadius: size * 0.28 };
  // Lettering is a share of the square and ignores the system font scale, or it would outgrow the
  // cell: at size 36 a part of 0.34 gives 12.24 points.
  const lettering = (part: number) => ({ fontSize: size * part, lineHeight: size * part * 1.2, color: colors.number });

  // The ring of today is a border on the outer layer and the fill takes the space inside it. The
  // inner radius is smaller by the ring's width, so the curves stay parallel: at size 36, 10.08
  // outside and 8.08 inside.
  const square = (
    <View style={[styles.centre, shape]}>
      <View style={[StyleSheet.absoluteFill, shape, isToday && styles.today]}>
        <View style={[{ flex: 1, borderRadius: shape.borderRadius - (isToday ? TODAY_RING : 0) }, colors.square]} />
      </View>
      {day.state === 'open' && !reducedMotion && <OpenPulse shape={shape} />}
      {dayNumber > 0 && size >= LEAST_NUMBERED_SIZE && (
        <FontScaleText allowFontScaling={false} style={[look.figure, lettering(0.34)]}>
          {dayNumber}
        </FontScaleText>
      )}
      {day.state === 'leave' && !!day.leaveType && size >= LEAST_NUMBERED_SIZE && (
        <FontScaleText allowFontScaling={false} style={[look.label, lettering(0.22)]}>
          {String(day.leaveType).slice(0, 2).toUpperCase()}
        </FontScaleText>
      )}
    </View>
  );
  if (!onPress) return square;

  // Only the touch area grows: a square of 36 keeps its size in the middle of a button of 48.
  const side = Math.max(LEAST_TOUCH_SIZE, size);
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={accessibilityLabel ?? describeDay(dayNumber, day)}
      onPress={() => onPress(day)}
      style={({ pressed }) => [styles.centre, { width: side, height: side }, pressed && layout.pressed]}
      testID={`day-${day.dayKey}-${day.state}`}
    >
      {square}
    </Pressable>
  );
}

/** The ring of a shift that is running. */
function OpenPulse({ shape }: { shape: ViewStyle }) {
  // Kept in a component of its own, so that only cells with a running shift start an animation.
  const pulse = usePulse(true, 900);
  const motion = { opacity: between(pulse, 0.25, 0.7), transform: [{ scale: between(pulse, 1, 1.12) }] };
  return <Animated.View style={[styles.pulse, shape, motion]} />;
}

const styles = StyleSheet.create({
  centre: { alignItems: 'center', justifyContent: 'center' },
  today: { borderWidth: TODAY_RING, borderColor: INK },
  pulse: { position: 'absolute', borderWidth: 2, borderColor: TONES.amber.base, pointerEvents: 'none' },
});
