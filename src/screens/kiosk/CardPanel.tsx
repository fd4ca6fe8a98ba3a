/*
 * Draws the round button that starts the reading of an NFC card, with a hint below it. The caller
 * owns isReading: while it is true, the button takes no presses, a spinner replaces the card icon
 * and the hint asks for the card to be held near. The same hint is what a screen reader says for
 * the button.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { Icon } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { IS_WIDE, kioskStyles } from './styles';

/**
 * Icon and corner radius follow from this diameter: 168 gives an icon of 67.2 and a radius of 84,
 * 240 gives 96 and 120.
 */
const SIZE = IS_WIDE ? 240 : 168;

export function CardPanel({ isReading, onPress }: { isReading: boolean; onPress: () => void }) {
  const { copy } = useMobileCopy();
  const hint = copy(isReading ? 'Apropie cardul de dispozitiv...' : 'Apasă și apropie cardul NFC');
  return (
    <View style={styles.panel}>
      <Pressable
        accessibilityRole="button"
        accessibilityLabel={hint}
        disabled={isReading}
        onPress={onPress}
        style={({ pressed }) => [styles.button, pressed && layout.pressed]}
      >
        {isReading ? (
          <ActivityIndicator size="large" color={GN_ACCENTS.lime} />
        ) : (
          <Icon name="card-outline" size={SIZE * 0.4} color={GN_ACCENTS.lime} />
        )}
      </Pressable>
      <FontScaleText style={[type.heading, type.centred, kioskStyles.large]}>{hint}</FontScaleText>
    </View>
  );
}

const styles = StyleSheet.create({
  panel: { alignItems: 'center', gap: 20, paddingVertical: 24 },
  button: {
    width: SIZE,
    height: SIZE,
    alignItems: 'center',
    justifyContent: 'center',
    borderRadius: SIZE / 2,
    borderWidth: 3,
    borderColor: GN_ACCENTS.lime,
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
});
