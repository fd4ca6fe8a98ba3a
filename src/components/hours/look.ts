import { StyleSheet } from 'react-native';
import { INK_SURFACES } from '@/theme/ink';
import { layout, type } from '../pageStyles';

/** What the screens of hours and pay add to the styles of every page: they are denser, and full of figures. */
export const look = StyleSheet.create({
  column: { width: '100%', maxWidth: 640, alignSelf: 'center', gap: 12, paddingHorizontal: 16 },
  card: { ...layout.card, gap: 12, overflow: 'hidden' },
  /** Makes a card a list of rows. */
  list: { padding: 0, gap: 0 },
  listRow: { paddingVertical: 12, paddingLeft: 12, paddingRight: 16 },
  tightRow: { ...layout.row, gap: 6 },
  rule: { height: 1, backgroundColor: INK_SURFACES.surfaceHair },
  section: { marginTop: 12, marginLeft: 4 },

  kicker: { ...type.kicker, fontSize: 12, lineHeight: 16, letterSpacing: 0.8 },
  label: { ...type.strong, fontSize: 14, lineHeight: 20 },
  note: { ...type.small, fontSize: 13, lineHeight: 18 },
  figure: { ...type.heading, fontVariant: ['tabular-nums'] },
  largeFigure: { ...type.title, fontSize: 34, lineHeight: 40, letterSpacing: -1 },
});
