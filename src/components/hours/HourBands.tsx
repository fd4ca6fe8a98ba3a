/*
 * Shows hours split by kind as one proportional bar with a legend, and offers the same split as a
 * sentence. Drawing and sentence pass through the same filter, so they name the same bands. Each
 * kind may occur once in the segments, because it serves as the key of its piece.
 */
import { StyleSheet, View } from 'react-native';
import { copy, useMobileCopy } from '@/i18n';
import { INK_SURFACES, RADII, TONES } from '@/theme/ink';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { FontScaleText } from '../text';
import { look } from './look';

/**
 * The keys are the kinds a segment may have, and the labels go through copy when shown.
 */
const BANDS = {
  program: { color: TONES.blue.base, label: 'pe program', denseLabel: 'program' },
  suplimentare: { color: TONES.amber.base, label: 'suplimentare', denseLabel: 'supl.' },
  // The theme's indigo is its blue, and could not be told from the first band.
  noapte: { color: '#9a9cf0', label: 'noapte', denseLabel: 'noapte' },
} as const;

export interface HourSegment {
  kind: keyof typeof BANDS;
  hours: number;
}

/**
 * In hours, so 36 seconds; a band must be longer than this to count.
 */
const LEAST_HOURS = 0.01;

const shownOf = (segments: readonly HourSegment[]) => segments.filter(({ hours }) => hours > LEAST_HOURS);

/** The bands in words; empty when none is drawn. */
export function describeHourBands(segments: readonly HourSegment[]): string {
  return shownOf(segments)
    .map(({ kind, hours }) => `${formatHoursMinutes(hours)} ${copy(BANDS[kind].label)}`)
    .join(', ');
}

interface HourBandsProps {
  segments: readonly HourSegment[];
  onDark?: boolean;
  /** Short words in the legend. */
  dense?: boolean;
}

export function HourBands({ segments, onDark = false, dense = false }: HourBandsProps) {
  useMobileCopy();
  const shown = shownOf(segments);
  // Without this an empty bar and legend would still take up room. The hook has to stay above the
  // return.
  if (shown.length === 0) return null;
  return (
    <View accessible accessibilityLabel={describeHourBands(shown)} style={styles.bands}>
      <View style={styles.band}>
        {shown.map(({ kind, hours }) => (
          <View key={kind} style={[styles.piece, { flexGrow: hours * 60, backgroundColor: BANDS[kind].color }]} />
        ))}
      </View>
      <View style={styles.legend}>
        {shown.map(({ kind, hours }) => (
          <View key={kind} style={look.tightRow}>
            <View style={[styles.dot, { backgroundColor: BANDS[kind].color }]} />
            <FontScaleText style={[look.note, onDark && { color: INK_SURFACES.text }]}>
              {`${formatHoursMinutes(hours)} ${copy(BANDS[kind][dense ? 'denseLabel' : 'label'])}`}
            </FontScaleText>
          </View>
        ))}
      </View>
    </View>
  );
}

/**
 * A piece starts from a basis of 0 and grows by its minutes, so widths follow the hours: 6 h and 2
 * h grow by 360 and 120, three quarters and one quarter. The least width keeps a very short band
 * visible.
 */
const styles = StyleSheet.create({
  bands: { gap: 10 },
  band: { flexDirection: 'row', height: 10, gap: 3, borderRadius: RADII.pill, overflow: 'hidden' },
  piece: { flexBasis: 0, minWidth: 4 },
  legend: { flexDirection: 'row', flexWrap: 'wrap', columnGap: 14, rowGap: 4 },
  dot: { width: 8, height: 8, borderRadius: 4 },
});
