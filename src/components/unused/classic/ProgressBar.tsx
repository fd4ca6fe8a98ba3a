/*
 * Shows how much of a target is reached, as a row of segments that can have the figures above it.
 * Two public components differ only in the number of segments and the roundness they pass to one
 * shared bar. That bar turns the amounts into a part from 0 to 1, from which the fill, the
 * percentage and the values for screen readers all follow.
 */
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { COLORS, theme } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';
import { FontScaleText } from '../../text';

const { colors, spacing, fontSize } = theme;

const fills = {
  primary: COLORS.black,
  success: colors.emerald[500],
  warning: colors.amber[500],
  accent: COLORS.yellow,
  info: colors.blue[500],
} as const;

const heights = { sm: 8, md: 12, lg: 16 } as const;

interface SimpleProgressBarProps {
  current: number;
  target: number;
  color?: keyof typeof fills;
  size?: keyof typeof heights;
  /**
   * The amounts are not capped as the bar is: 12 of 10 reads "12 / 10" beside "100%".
   */
  showLabel?: boolean;
  style?: StyleProp<ViewStyle>;
}

/** From 0 to 1, also for amounts that make no part of anything: a width that is no number stops an Android screen. */
export function partReached(current: number, target: number): number {
  // 3 of 4 gives 0.75, and 5 of 0 is infinite and gives 1. 0 of 0 is no number, which `Math.min`
  // passes on and `|| 0` turns into 0; that has to happen before `Math.max`, which would pass it
  // on too. A negative part ends at 0.
  return Math.max(0, Math.min(current / target, 1) || 0);
}

/** Its segments fill one after another. */
export function ProgressBar({ segments = 5, ...bar }: SimpleProgressBarProps & { segments?: number }) {
  return <Bar {...bar} segments={segments} roundness={1 / 3} />;
}

export function SimpleProgressBar(props: SimpleProgressBarProps) {
  // Both values follow the spread, so nothing in `props` can change them. Half the height as
  // radius gives fully round ends.
  return <Bar {...props} segments={1} roundness={1 / 2} />;
}

function Bar({
  current,
  target,
  color = 'primary',
  size = 'md',
  showLabel = false,
  style,
  segments,
  roundness,
}: SimpleProgressBarProps & { segments: number; roundness: number }) {
  const part = partReached(current, target);
  // Rounded for the label and screen readers only; the fill uses the exact part.
  const percent = Math.round(part * 100);
  // Track and fill share this shape so that their corners match. At `md` the height is 12, so the
  // radius is 4 for a third and 6 for a half.
  const shape = { height: heights[size], borderRadius: heights[size] * roundness };
  return (
    <View accessible role="progressbar" aria-valuemin={0} aria-valuemax={100} aria-valuenow={percent} style={style}>
      {showLabel && (
        <View style={styles.labels}>
          <FontScaleText style={styles.amount}>{`${Math.round(current)} / ${target}`}</FontScaleText>
          <FontScaleText style={styles.percent}>{`${percent}%`}</FontScaleText>
        </View>
      )}
      <View style={styles.segments}>
        {Array.from({ length: segments }, (_, place) => {
          // Scales the part to segments and takes off those before this one. With a part of 0.5
          // and 5 segments, 2.5 are due, so the places 0 to 4 get 1, 1, 0.5, 0 and 0. The limits
          // keep a passed segment at full width and a later one at none.
          const filled = Math.min(1, Math.max(0, part * segments - place));
          return (
            // biome-ignore lint/suspicious/noArrayIndexKey: a segment is nothing but its place.
            <View key={place} style={[styles.track, shape]}>
              <View style={[shape, { width: `${filled * 100}%`, backgroundColor: fills[color] }]} />
            </View>
          );
        })}
      </View>
    </View>
  );
}

export default ProgressBar;

/**
 * `flex: 1` divides the row equally among the tracks, whatever their number. Each track hides its
 * overflow, so a narrow fill cannot stick out past the round corners.
 */
const styles = StyleSheet.create({
  labels: { flexDirection: 'row', justifyContent: 'space-between', marginBottom: spacing[2] },
  amount: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: fontSize.sm, color: colors.slate[600] },
  percent: { fontFamily: FONTS.bold, fontWeight: '700', fontSize: fontSize.sm, color: INK_SURFACES.text },
  segments: { flexDirection: 'row', gap: 4 },
  track: { flex: 1, backgroundColor: colors.slate[200], overflow: 'hidden' },
});
