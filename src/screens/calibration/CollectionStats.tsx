/*
 * Shows the totals of the collected samples, a count per activity and a button to clear those
 * already synced. It keeps no state: the numbers come in as stats, and clearing is left to the
 * caller through onClear. The list and the button are left out when they would have nothing to
 * show or to clear.
 */
import { StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { layout, type } from '@/components/pageStyles';
import { SectionLabel } from '@/components/SectionLabel';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import type { CalibrationStats } from '@/services/activity/calibrationDataService';
import { RADII, TONES } from '@/theme/ink';
import { countsByActivity, findActivity } from './calibrationRules';

export function CollectionStats({ stats, onClear }: { stats: CalibrationStats; onClear(): void }) {
  const { copy } = useMobileCopy();
  const counts = countsByActivity(stats);
  // The translated captions double as React keys below, so they have to differ in each language.
  // The size is rounded to whole units: 12288 bytes read as 12 KB, and 500 bytes as 0 KB.
  const boxes = [
    [copy('Total mostre'), stats.totalSamples],
    [copy('Nesincronizate'), stats.unsyncedSamples],
    [copy('Sincronizate'), stats.syncedSamples],
    [copy('Stocare'), `${Math.round(stats.storageSizeEstimate / 1024)} ${copy('KB')}`],
  ];
  return (
    <>
      <SectionLabel title={copy('Statistici colectare')} />
      <View style={styles.boxes}>
        {boxes.map(([caption, value]) => (
          <View key={caption} style={[layout.card, styles.box]}>
            <FontScaleText style={type.strong}>{value}</FontScaleText>
            <FontScaleText style={styles.caption}>{caption}</FontScaleText>
          </View>
        ))}
      </View>
      {counts.length > 0 && (
        <View style={[layout.card, styles.list]}>
          <FontScaleText style={type.kicker}>{copy('Per activitate:')}</FontScaleText>
          {counts.map(([key, count]) => {
            // A stored activity that is not in the known list is shown by its raw key, so its
            // samples still appear in the counts.
            const known = findActivity(key);
            return (
              <View key={key} style={layout.row}>
                <FontScaleText style={[type.body, layout.grow]}>
                  {known ? `${known.emoji} ${copy(known.label)}` : key}
                </FontScaleText>
                <FontScaleText style={type.strong}>{count}</FontScaleText>
              </View>
            );
          })}
        </View>
      )}
      {stats.syncedSamples > 0 && (
        <Button label={copy('Șterge date sincronizate')} onPress={onClear} style={styles.clear} variant="outline" />
      )}
    </>
  );
}

const styles = StyleSheet.create({
  boxes: { flexDirection: 'row', flexWrap: 'wrap', gap: 6 },
  box: { flexGrow: 1, alignItems: 'center', paddingHorizontal: 4, paddingVertical: 12, borderRadius: RADII.badge },
  caption: { ...type.small, fontSize: 11, lineHeight: 16 },
  list: { gap: 8 },
  clear: { borderColor: TONES.red.base },
});
