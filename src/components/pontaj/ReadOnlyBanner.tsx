/*
 * Shows a red alert strip asking the worker to restart the app because local storage is
 * unavailable, and renders nothing outside read-only mode.
 */
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useReadOnlyMode } from '@/hooks/useReadOnlyMode';
import { useMobileCopy } from '@/i18n';
import { TONES } from '@/theme/ink';
import { layout, type } from '../pageStyles';
import { FontScaleText } from '../text';

export function ReadOnlyBanner() {
  const { copy } = useMobileCopy();
  // Added to the padding, so the tint fills the inset too: with a top inset of 47 the text starts
  // at 57.
  const { top } = useSafeAreaInsets();
  // Returns only after the other hooks have run, which keeps their order the same in each render.
  if (!useReadOnlyMode()) return null;
  return (
    <View accessibilityRole="alert" style={[layout.row, styles.strip, { paddingTop: top + 10 }]}>
      <FontScaleText style={[type.warning, styles.text]}>⚠</FontScaleText>
      <FontScaleText style={[type.warning, styles.text, layout.grow]}>
        {copy('Stocare locală indisponibilă. Repornește aplicația.')}
      </FontScaleText>
    </View>
  );
}

const styles = StyleSheet.create({
  strip: { paddingHorizontal: 20, paddingBottom: 10, backgroundColor: TONES.red.tint },
  text: { color: TONES.red.onTint },
});
