import { Pressable, StyleSheet, View } from 'react-native';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES, RADII } from '@/theme/ink';
import { ACTIVITIES } from './calibrationRules';

interface ChipsProps<Key extends string> {
  labels: Record<Key, string>;
  chosen: Key;
  isDisabled: boolean;
  /** They share the row's width. */
  fills?: boolean;
  onChoose(key: Key): void;
}

export function Chips<Key extends string>({ labels, chosen, isDisabled, fills, onChoose }: ChipsProps<Key>) {
  const { copy } = useMobileCopy();
  return (
    <View accessibilityRole="radiogroup" style={[styles.chips, fills && styles.wrapping]}>
      {(Object.keys(labels) as Key[]).map((key) => (
        <Pressable
          key={key}
          accessibilityRole="radio"
          aria-checked={key === chosen}
          disabled={isDisabled}
          onPress={() => onChoose(key)}
          style={[layout.target, styles.choice, styles.chip, fills && styles.filling, key === chosen && styles.chosen]}
        >
          <FontScaleText style={[type.body, type.centred, key === chosen && styles.chosenText]}>
            {copy(labels[key])}
          </FontScaleText>
        </Pressable>
      ))}
    </View>
  );
}

interface ActivityGridProps {
  chosen?: string | null;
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
              maxFontSizeMultiplier={1.3}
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

const styles = StyleSheet.create({
  choice: { borderWidth: 1, borderColor: INK_SURFACES.surfaceHair, backgroundColor: INK_SURFACES.surface },
  chosen: { borderColor: GN_ACCENTS.lime, backgroundColor: INK_SURFACES.surfaceRaised },
  chosenText: { color: GN_ACCENTS.lime },
  dimmed: { opacity: 0.4 },
  chips: { flexDirection: 'row', gap: 8 },
  wrapping: { flexWrap: 'wrap' },
  filling: { flexGrow: 1 },
  chip: { paddingHorizontal: 16, borderRadius: RADII.pill },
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
