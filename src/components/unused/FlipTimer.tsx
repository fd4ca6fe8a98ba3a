/*
 * Draws a time text as a row of cells and tilts the digits that have changed since the last
 * drawing. FlipTimer splits the text by position: a colon becomes plain text, any other character
 * a FlipDigit. Each FlipDigit remembers the character it showed last and decides for itself
 * whether to move, so the caller just passes a new text.
 */
import { useEffect, useRef } from 'react';
import { Animated, Easing, StyleSheet, View } from 'react-native';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, withOpacity } from '@/theme/ink';
import { decorative } from '../Icon';
import { move, useAnimatedValue } from '../motion';
import { FontScaleText } from '../text';

/**
 * Cell width and the font sizes of digits and colons. They are fixed to each other, which is why
 * these texts do not follow the phone's font size.
 */
const sizes = {
  large: { cell: 40, digit: 56, colon: 48 },
  medium: { cell: 28, digit: 36, colon: 32 },
  small: { cell: 18, digit: 24, colon: 20 },
} as const;

interface FlipTimerProps {
  /** Counts nothing itself: each drawing brings the text to show. */
  time: string;
  size?: keyof typeof sizes;
  color?: string;
  /** Comes looked up already. */
  label?: string;
  labelColor?: string;
}

/** A clock whose digits tilt like turning flaps when they change. */
export function FlipTimer({
  time,
  size = 'large',
  color = INK_SURFACES.surfaceRaised,
  label,
  labelColor = withOpacity(INK_SURFACES.text, 0.5),
}: FlipTimerProps) {
  // A size that is not in the table, which the types rule out but plain data could bring, is drawn
  // as small.
  const { cell, digit, colon } = sizes[size] ?? sizes.small;
  // A screen reader gets label and time as one text from this outer view, rather than digit by
  // digit. The cells are keyed by position, so a digit stays mounted while its character changes,
  // and only then can it tilt: from 12:59 to 13:00 the last three digits move and the 1 stays
  // still.
  return (
    <View accessible accessibilityRole="timer" accessibilityLabel={label ? `${label} ${time}` : time}>
      <View {...decorative} style={styles.row}>
        {[...time].map((character, place) =>
          character === ':' ? (
            <FontScaleText
              // biome-ignore lint/suspicious/noArrayIndexKey: a cell is its place, whatever it shows.
              key={`colon ${place}`}
              allowFontScaling={false}
              style={[styles.colon, { width: cell * 0.4, fontSize: colon, color }]}
            >
              :
            </FontScaleText>
          ) : (
            // biome-ignore lint/suspicious/noArrayIndexKey: as above.
            <FlipDigit key={`digit ${place}`} digit={character} width={cell} fontSize={digit} color={color} />
          ),
        )}
      </View>
      {!!label && <FontScaleText style={[styles.label, { color: labelColor }]}>{label}</FontScaleText>}
    </View>
  );
}

interface FlipDigitProps {
  digit: string;
  width: number;
  fontSize: number;
  color: string;
}

function FlipDigit({ digit, width, fontSize, color }: FlipDigitProps) {
  const reducedMotion = useReducedMotion();
  const tilt = useAnimatedValue(0);
  const scale = useAnimatedValue(1);
  // Starts with the first digit, so nothing tilts on mounting. A ref is enough because a change of
  // it needs no new drawing.
  const shown = useRef(digit);

  useEffect(() => {
    if (shown.current === digit) return;
    // Noted before the test for reduced motion. Otherwise allowing motion again would run the
    // effect and tilt for a change long past.
    shown.current = digit;
    if (reducedMotion) return;
    // The new digit is in place from the start and only swings: the tilt takes 220 ms, the growth
    // 180, so both are over before the next second.
    Animated.parallel([
      Animated.sequence([
        move(tilt, -15, { duration: 80, easing: Easing.out(Easing.ease) }),
        move(tilt, 8, { duration: 80, easing: Easing.inOut(Easing.ease) }),
        move(tilt, 0, { duration: 60, easing: Easing.in(Easing.ease) }),
      ]),
      Animated.sequence([move(scale, 1.05, { duration: 80 }), move(scale, 1, { duration: 100 })]),
    ]).start();
  }, [digit, reducedMotion, tilt, scale]);

  // Turns the plain number into the degrees that a rotation needs; the swing from -15 to 8 stays
  // within this range.
  const rotateX = tilt.interpolate({ inputRange: [-15, 15], outputRange: ['-15deg', '15deg'] });
  return (
    <Animated.View style={{ width, transform: [{ perspective: 500 }, { rotateX }, { scale }] }}>
      <FontScaleText allowFontScaling={false} style={[styles.digit, { fontSize, lineHeight: fontSize * 1.1, color }]}>
        {digit}
      </FontScaleText>
    </Animated.View>
  );
}

export default FlipTimer;

/**
 * tabular-nums gives the digits equal widths, so a 1 and an 8 sit alike in their cells.
 */
const styles = StyleSheet.create({
  row: { flexDirection: 'row', alignItems: 'center', justifyContent: 'center' },
  digit: {
    fontFamily: FONTS.regular,
    fontWeight: '200',
    letterSpacing: -1,
    fontVariant: ['tabular-nums'],
    textAlign: 'center',
  },
  colon: { fontFamily: FONTS.regular, fontWeight: '200', opacity: 0.6, marginHorizontal: -2, textAlign: 'center' },
  label: {
    fontFamily: FONTS.black,
    fontWeight: '900',
    fontSize: 10,
    letterSpacing: 2,
    textTransform: 'uppercase',
    textAlign: 'center',
    marginTop: 8,
  },
});
