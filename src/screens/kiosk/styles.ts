/*
 * Holds the looks that several kiosk panels share, and the one test for a wide screen. The width
 * is measured once, when the module loads, so styles built from it stay as they are until the app
 * starts again.
 */
import { Dimensions, StyleSheet } from 'react-native';
import { INK_SURFACES, RADII } from '@/theme/ink';

/** A tablet on a stand is not turned. */
export const IS_WIDE = Dimensions.get('window').width >= 768;

export const kioskStyles = StyleSheet.create({
  stack: { gap: 12 },
  row: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 12,
    minHeight: IS_WIDE ? 72 : 56,
    paddingHorizontal: 16,
    paddingVertical: 12,
    borderRadius: RADII.badge,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
  badge: {
    flexDirection: 'row',
    alignItems: 'center',
    gap: 6,
    paddingHorizontal: 12,
    paddingVertical: 6,
    borderRadius: RADII.pill,
  },
  large: IS_WIDE ? { fontSize: 22, lineHeight: 30 } : {},
});
