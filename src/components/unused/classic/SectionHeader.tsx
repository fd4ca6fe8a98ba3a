/*
 * Draws the heading row above a section, with an optional element on either side of the title, and
 * a small badge with a dot. The two are independent and stateless; they share only this style
 * sheet.
 */
import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { theme } from '@/theme';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';
import { FontScaleText } from '../../text';

const { colors, spacing } = theme;

interface SectionHeaderProps {
  title: string;
  icon?: ReactNode;
  rightElement?: ReactNode;
  style?: StyleProp<ViewStyle>;
}

/**
 * The title takes all the width that is left, which pushes `rightElement` to the far edge and
 * makes a long title wrap instead of moving it.
 */
export function SectionHeader({ title, icon, rightElement, style }: SectionHeaderProps) {
  return (
    <View style={[styles.header, style]}>
      {icon}
      <FontScaleText accessibilityRole="header" style={styles.title}>
        {title}
      </FontScaleText>
      {rightElement}
    </View>
  );
}

/** Reads the same in every language. */
export function LiveBadge() {
  // The word is fixed text here and does not go through translation.
  return (
    <View style={styles.badge}>
      <View style={styles.dot} />
      <FontScaleText style={styles.live}>LIVE</FontScaleText>
    </View>
  );
}

export default SectionHeader;

/**
 * `alignSelf` keeps the badge as wide as its content where a column would stretch it. The dot is
 * round because its radius of 3 is half its side of 6.
 */
const styles = StyleSheet.create({
  header: { flexDirection: 'row', alignItems: 'center', gap: 8, marginBottom: spacing[3] },
  title: {
    flex: 1,
    fontFamily: FONTS.black,
    fontWeight: '900',
    fontSize: 11,
    letterSpacing: 1.5,
    textTransform: 'uppercase',
    color: INK_SURFACES.text,
  },
  badge: {
    flexDirection: 'row',
    alignItems: 'center',
    alignSelf: 'flex-start',
    gap: 5,
    paddingHorizontal: 8,
    paddingVertical: 4,
    borderRadius: 12,
    backgroundColor: INK_SURFACES.surfaceRaised,
  },
  dot: { width: 6, height: 6, borderRadius: 3, backgroundColor: colors.emerald[500] },
  live: { fontFamily: FONTS.black, fontWeight: '900', fontSize: 9, letterSpacing: 1, color: INK_SURFACES.text },
});
