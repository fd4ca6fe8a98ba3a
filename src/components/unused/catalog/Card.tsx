/*
 * Offers a bordered card and, as properties of the same function, the parts to fill it with. The
 * card spaces its parts 14 apart, while header and body space their own children 6 apart. The
 * parts share no state or context, so each also renders outside a card.
 */
import { StyleSheet, View, type ViewProps } from 'react-native';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, RADII } from '@/theme/ink';
import { FontScaleText, type FontScaleTextProps } from '../../text';

/** A card put together from its parts. */
export function Card({ style, ...props }: ViewProps) {
  // The caller's style comes last in the array and wins over the defaults; the other props pass
  // through untouched.
  return <View {...props} style={[styles.card, style]} />;
}

Card.Header = ({ style, ...props }: ViewProps) => <View {...props} style={[styles.part, style]} />;
Card.Body = ({ style, ...props }: ViewProps) => <View {...props} style={[styles.part, style]} />;
// Unlike the other parts this one lays its children in a row, which wraps when they do not fit.
Card.Footer = ({ style, ...props }: ViewProps) => <View {...props} style={[styles.footer, style]} />;
Card.Title = ({ style, ...props }: FontScaleTextProps) => <FontScaleText {...props} style={[styles.title, style]} />;
Card.Description = ({ style, ...props }: FontScaleTextProps) => (
  <FontScaleText {...props} style={[styles.description, style]} />
);

export default Card;

const styles = StyleSheet.create({
  card: {
    gap: 14,
    padding: 20,
    borderRadius: RADII.card,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    backgroundColor: INK_SURFACES.surface,
  },
  part: { gap: 6 },
  footer: { flexDirection: 'row', flexWrap: 'wrap', gap: 10 },
  title: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 18, lineHeight: 24, color: INK_SURFACES.text },
  description: { fontFamily: FONTS.regular, fontSize: 15, lineHeight: 22, color: INK_SURFACES.textMuted },
});
