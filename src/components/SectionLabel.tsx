/*
 * Draws a group's title as a header, with a pill for the number beside it when one is given.
 */
import { StyleSheet, View } from 'react-native';
import { INK_SURFACES, RADII } from '@/theme/ink';
import { type } from './pageStyles';
import { FontScaleText } from './text';

/** Above a group of rows or cards, with their number where it matters. */
export function SectionLabel({ title, count }: { title: string; count?: number }) {
  // The count is compared with undefined so that 0 still gets its pill. A plain truth test would
  // hide it, and would leave a bare 0 outside a text, which React Native does not allow.
  return (
    <View style={styles.section}>
      <FontScaleText accessibilityRole="header" style={styles.sectionTitle}>
        {title}
      </FontScaleText>
      {count !== undefined && (
        <View style={styles.pill}>
          <FontScaleText maxFontSizeMultiplier={1.4} style={styles.pillText}>
            {count}
          </FontScaleText>
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  section: { flexDirection: 'row', alignItems: 'center', gap: 8, paddingVertical: 8 },
  sectionTitle: { ...type.kicker, letterSpacing: 0.8, textTransform: 'uppercase' },
  pill: { paddingHorizontal: 8, borderRadius: RADII.pill, backgroundColor: INK_SURFACES.surfaceRaised },
  pillText: { ...type.strong, fontSize: 13, lineHeight: 20 },
});
