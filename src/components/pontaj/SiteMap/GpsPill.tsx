/*
 * Pins a chip to the top right corner of the map, with a dot coloured by GPS level, a label and
 * the accuracy when there is one.
 */
import { StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useMobileCopy } from '@/i18n';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { FontScaleText } from '../../text';
import type { GpsLevel, PontajGpsPresentation } from '../gpsPresentation';
import { MapChip } from '../MapChip';

/**
 * Keyed by the whole GpsLevel type, so a new level does not compile until it has a colour here.
 */
const DOTS: Record<GpsLevel, string> = {
  excellent: TONES.green.base,
  good: TONES.amber.base,
  poor: TONES.red.base,
  unknown: INK_SURFACES.textMuted,
};

/**
 * The label is looked up here. An accuracy of 12.6 reads ±13m; null leaves the figure out, while 0
 * still shows.
 */
export function GpsPill({ gps: { label, level, accuracyM } }: { gps: PontajGpsPresentation }) {
  const { copy } = useMobileCopy();
  const { top } = useSafeAreaInsets();
  return (
    <MapChip dot={DOTS[level]} style={[styles.corner, { top: top + 8 }]} testID="gps-pill">
      {copy(label)}
      {accuracyM !== null && <FontScaleText style={styles.dimmed}>{`  ±${Math.round(accuracyM)}m`}</FontScaleText>}
    </MapChip>
  );
}

const styles = StyleSheet.create({
  corner: { position: 'absolute', right: 14 },
  dimmed: { color: INK_SURFACES.textMuted },
});
