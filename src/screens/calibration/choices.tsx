/*
 * Draws the activities as square tiles, three to a row, and reports the key of the one that is
 * pressed. It keeps no state: a tile is marked when the caller passes its key back as the chosen
 * one.
 */
import { StyleSheet, View } from 'react-native';
import { Pressable } from '@/components/Pressable';
import { type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES, RADII } from '@/theme/ink';
import { ACTIVITIES } from './calibrationRules';

interface ActivityGridProps {
  /**
   * Left out or null, it equals no key, and no tile is marked.
   */
  chosen?: string | null;
  /**
   * Stops all tiles at once. The chosen one is stopped too but is not dimmed, so the choice stays
   * readable.
   */
  isDisabled: boolean;
  onPress(key: string): void;
}

export function ActivityGrid({ chosen, isDisabled, onPress }: ActivityGridProps) {
  const { copy } = useMobileCopy();
  return (
    <View style={styles.grid}>
      {ACTIVITIES.map(({ key, emoji, label }) => (
        <View key={key} style={styles.cell}>
          <Pressable
            accessibilityLabel={copy(label)}
            accessibilityRole="button"
            aria-selected={key === chosen}
            disabled={isDisabled}
            onPress={() => onPress(key)}
            style={[styles.choice, styles.card, key === chosen ? styles.chosen : isDisabled && styles.dimmed]}
          >
            <FontScaleText maxFontSizeMultiplier={1} style={styles.emoji}>
              {emoji}
            </FontScaleText>
            <FontScaleText
              maxFontSizeMultiplier={1.1}
              numberOfLines={2}
              style={[styles.label, key === chosen && styles.chosenText]}
            >
              {copy(label)}
            </FontScaleText>
          </Pressable>
        </View>
      ))}
    </View>
  );
}

/**
 * The margin of -4 takes back the cells' padding of 4 at the outer edges, so the grid lines up
 * with its surroundings while neighbouring tiles stand 8 apart. Three cells of 33.33% make 99.99%,
 * which still fits one row.
 */
const styles = StyleSheet.create({
  choice: { borderWidth: 1, borderColor: INK_SURFACES.surfaceHair, backgroundColor: INK_SURFACES.surface },
  chosen: { borderColor: GN_ACCENTS.lime, backgroundColor: INK_SURFACES.surfaceRaised },
  chosenText: { color: GN_ACCENTS.lime },
  dimmed: { opacity: 0.4 },
  grid: { flexDirection: 'row', flexWrap: 'wrap', margin: -4 },
  cell: { width: '33.33%', padding: 4 },
  card: {
    aspectRatio: 1,
    alignItems: 'center',
    justifyContent: 'center',
    gap: 4,
    padding: 2,
    borderRadius: RADII.badge,
  },
  emoji: { fontSize: 28, lineHeight: 36, color: INK_SURFACES.text },
  label: { ...type.body, fontSize: 13, lineHeight: 17, textAlign: 'center' },
});
