import { StyleSheet } from 'react-native';
import { INK_SURFACES, RADII, TONES } from '@/theme/ink';
import { type } from '../pageStyles';

/** What the material sheets and cards share. Fields and buttons are the kit's. */
export const materialSheetStyles = StyleSheet.create({
  group: { gap: 10 },
  form: { gap: 22, paddingBottom: 8 },
  quantity: { width: 130 },
  chips: { flexDirection: 'row', flexWrap: 'wrap', gap: 8 },
  chip: {
    minWidth: 48,
    maxWidth: '100%',
    minHeight: 48,
    justifyContent: 'center',
    paddingHorizontal: 14,
    paddingVertical: 8,
    borderRadius: RADII.card,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
  selectedChip: { borderColor: TONES.blue.base, backgroundColor: TONES.blue.tint },
  hint: { ...type.small, color: INK_SURFACES.textFaint },
  error: { ...type.warning, color: TONES.red.base },
  done: { ...type.warning, color: TONES.green.base },
});
