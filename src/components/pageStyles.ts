import { StyleSheet } from 'react-native';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, RADII, TONES } from '@/theme/ink';

const { text, textMuted, pageBg, surface, surfaceHair } = INK_SURFACES;

/** The texts of pages and sheets. */
export const type = StyleSheet.create({
  title: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 28, lineHeight: 35, color: text },
  heading: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 18, lineHeight: 25, color: text },
  strong: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 16, lineHeight: 23, color: text },
  body: { fontFamily: FONTS.regular, fontSize: 16, lineHeight: 24, color: text },
  muted: { fontFamily: FONTS.regular, fontSize: 16, lineHeight: 24, color: textMuted },
  small: { fontFamily: FONTS.regular, fontSize: 14, lineHeight: 20, color: textMuted },
  kicker: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 13, lineHeight: 18, color: textMuted },
  warning: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 15, lineHeight: 22, color: TONES.amber.base },
  link: {
    fontFamily: FONTS.medium,
    fontWeight: '500',
    fontSize: 16,
    lineHeight: 23,
    color: TONES.blue.base,
    textAlign: 'center',
  },
  centred: { textAlign: 'center' },
});

export const layout = StyleSheet.create({
  page: { flex: 1, backgroundColor: pageBg },
  centre: { flexGrow: 1, alignItems: 'center', justifyContent: 'center' },
  card: { borderRadius: RADII.card, borderWidth: 1, borderColor: surfaceHair, backgroundColor: surface, padding: 18 },
  row: { flexDirection: 'row', alignItems: 'center', gap: 12 },
  /** The text beside an icon: it wraps instead of pushing the icon out. */
  grow: { flex: 1, minWidth: 0 },
  pressed: { opacity: 0.7 },
  /** Large enough for a thumb in a glove. */
  target: { minHeight: 48, justifyContent: 'center' },
});

/** Above this font scale, what stands side by side no longer fits. */
export const LARGE_FONT_SCALE = 1.3;

/** Of a long list whose rows cost something to draw: the screen that is seen, and two on either side. */
export const SCREENS_MOUNTED = 5;

/** The largest titles need not grow as far as the texts that have to be read. */
export const TITLE_SCALE = 1.5;
