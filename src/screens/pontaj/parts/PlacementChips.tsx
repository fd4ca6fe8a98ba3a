import { Pressable, StyleSheet, View } from 'react-native';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import {
  DECLARED_ACTIVITY_PLACEMENT_OPTIONS,
  type DeclaredActivityPlacement,
} from '@/services/timeTracking/activityPlacementService';
import { INK_SURFACES, RADII, TONES } from '@/theme/ink';
import { useDeclaredPlacement } from '../state/useDeclaredPlacement';

const LABELS: Record<DeclaredActivityPlacement, string> = {
  trouser_pocket: 'Buzunar pantaloni',
  belt: 'Curea',
  shirt_pocket: 'Buzunar tricou',
  jacket_pocket: 'Buzunar geaca',
  hand: 'Mana',
  other: 'Alta',
};

export function PlacementChips({ isDisabled }: { isDisabled: boolean }) {
  const { copy } = useMobileCopy();
  const { placement, choose } = useDeclaredPlacement();
  return (
    <View style={styles.block}>
      <FontScaleText style={[type.kicker, styles.title]}>{copy('Unde porți telefonul acum?')}</FontScaleText>
      <View accessibilityRole="radiogroup" style={styles.chips}>
        {DECLARED_ACTIVITY_PLACEMENT_OPTIONS.map((option) => (
          <Pressable
            key={option}
            accessibilityRole="radio"
            aria-checked={option === placement}
            disabled={isDisabled}
            hitSlop={4}
            onPress={() => choose(option)}
            style={({ pressed }) => [
              styles.chip,
              option === placement && styles.chosen,
              (pressed || isDisabled) && layout.pressed,
            ]}
          >
            <FontScaleText style={[type.small, option === placement && styles.chosenLabel]}>
              {copy(LABELS[option])}
            </FontScaleText>
          </Pressable>
        ))}
      </View>
      <FontScaleText style={[type.small, styles.footnote]}>
        {copy('Buzunarul de pantaloni este suportat complet. Restul plasărilor rulează degradat sau doar în shadow.')}
      </FontScaleText>
    </View>
  );
}

const styles = StyleSheet.create({
  block: { gap: 12, marginTop: 8, paddingTop: 16, borderTopWidth: 1, borderTopColor: INK_SURFACES.surfaceHair },
  title: { fontSize: 12, letterSpacing: 0.6, textTransform: 'uppercase' },
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  chip: {
    minHeight: 44,
    justifyContent: 'center',
    paddingHorizontal: 14,
    borderRadius: RADII.pill,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
  },
  chosen: { borderColor: TONES.blue.base, backgroundColor: TONES.blue.tint },
  chosenLabel: { color: INK_SURFACES.text },
  footnote: { fontSize: 12, lineHeight: 17, color: INK_SURFACES.textFaint },
});
