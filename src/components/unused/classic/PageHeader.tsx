/*
 * Draws the block at the top of a page in two forms: a small label with optional title and
 * subtitle, or a greeting above a large name. Both share one outer style, so they leave the same
 * space below them. They hold no state and draw only what they are given.
 */
import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { theme } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';
import { FontScaleText } from '../../text';

const { colors, spacing, fontSize } = theme;

interface PageHeaderProps {
  label: string;
  /**
   * An empty string counts as no title. The `!!` where it is drawn turns the text into a boolean,
   * since a bare string may not stand directly in a View.
   */
  title?: string;
  subtitle?: string;
  /** At the right of the label. */
  rightElement?: ReactNode;
  style?: StyleProp<ViewStyle>;
}

/**
 * The title alone has the heading role, so a screen reader jumps to it and reads the label and
 * subtitle as plain text.
 */
export function PageHeader({ label, title, subtitle, rightElement, style }: PageHeaderProps) {
  return (
    <View style={[styles.header, style]}>
      <View style={styles.labelRow}>
        <FontScaleText style={styles.label}>{label}</FontScaleText>
        {rightElement}
      </View>
      {!!title && (
        <FontScaleText accessibilityRole="header" style={styles.title}>
          {title}
        </FontScaleText>
      )}
      {!!subtitle && <FontScaleText style={styles.subtitle}>{subtitle}</FontScaleText>}
    </View>
  );
}

interface GreetingHeaderProps {
  greeting: string;
  name: string;
  style?: StyleProp<ViewStyle>;
}

/**
 * The punctuation is added here, so callers pass both texts without it: "Hello" is drawn as
 * "Hello,", and the name below gets an exclamation mark.
 */
export function GreetingHeader({ greeting, name, style }: GreetingHeaderProps) {
  return (
    <View style={[styles.header, style]}>
      <FontScaleText style={styles.greeting}>{`${greeting},`}</FontScaleText>
      <FontScaleText accessibilityRole="header" style={styles.name}>{`${name}!`}</FontScaleText>
    </View>
  );
}

export default PageHeader;

/**
 * Upper case and capitals come from the styles and change the display only, so callers pass
 * ordinary text. The label may shrink, which makes a long one wrap and leaves room for the element
 * at its right.
 */
const styles = StyleSheet.create({
  header: { marginBottom: spacing[6] },
  labelRow: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', gap: 12 },
  label: {
    flexShrink: 1,
    fontFamily: FONTS.black,
    fontWeight: '900',
    fontSize: 11,
    letterSpacing: 2,
    textTransform: 'uppercase',
    color: INK_SURFACES.text,
  },
  title: { fontFamily: FONTS.regular, fontWeight: '300', fontSize: 28, color: INK_SURFACES.text },
  subtitle: {
    fontFamily: FONTS.regular,
    fontWeight: '300',
    fontSize: fontSize.xl,
    textTransform: 'capitalize',
    color: INK_SURFACES.text,
  },
  greeting: { fontFamily: FONTS.regular, fontWeight: '400', fontSize: fontSize.xl, color: colors.slate[500] },
  name: {
    fontFamily: FONTS.regular,
    fontWeight: '300',
    fontSize: 42,
    letterSpacing: -0.5,
    color: INK_SURFACES.text,
  },
});
