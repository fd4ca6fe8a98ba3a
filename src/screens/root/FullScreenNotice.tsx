/*
 * Fills the screen with a warning sign, a title, a text and, if given, something to press. It
 * keeps no state and leaves all decisions to the caller.
 */
import type { ReactNode } from 'react';
import { ScrollView, StatusBar, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Icon } from '@/components/Icon';
import { FontScaleText } from '@/components/text';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, TONES } from '@/theme/ink';

/** Takes the place of everything when the application cannot go on. */
export function FullScreenNotice({ title, text, children }: { title: string; text: string; children?: ReactNode }) {
  // The insets are added to the padding of 28, so the content stays clear of the notch and the
  // system bars, also at the ends of the scroll.
  const { top, bottom } = useSafeAreaInsets();
  // It scrolls because enlarged text may not fit the window. The wrapper of the children is left
  // out when there are none, since its top margin of 30 would push the centred text upwards.
  return (
    <ScrollView
      style={styles.page}
      contentContainerStyle={[styles.content, { paddingTop: top + 28, paddingBottom: bottom + 28 }]}
    >
      <StatusBar barStyle="light-content" />
      <View style={styles.well}>
        <Icon name="warning-outline" size={44} color={TONES.red.base} />
      </View>
      <FontScaleText accessibilityRole="header" style={styles.title}>
        {title}
      </FontScaleText>
      <FontScaleText style={styles.text}>{text}</FontScaleText>
      {children && <View style={styles.action}>{children}</View>}
    </ScrollView>
  );
}

/**
 * The content grows to the window's height, which centres a short notice, yet may become taller
 * than the window. The radius of 46 is half of 92, which makes the well a circle.
 */
const styles = StyleSheet.create({
  page: { flex: 1, backgroundColor: INK_SURFACES.pageBg },
  content: { flexGrow: 1, alignItems: 'center', justifyContent: 'center', paddingHorizontal: 28 },
  well: {
    width: 92,
    height: 92,
    borderRadius: 46,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: TONES.red.tint,
    marginBottom: 24,
  },
  title: {
    fontFamily: FONTS.bold,
    fontWeight: '700',
    fontSize: 24,
    lineHeight: 31,
    color: INK_SURFACES.text,
    textAlign: 'center',
  },
  text: {
    fontFamily: FONTS.regular,
    fontSize: 16,
    lineHeight: 24,
    color: INK_SURFACES.textMuted,
    textAlign: 'center',
    marginTop: 14,
    maxWidth: 420,
  },
  action: { alignSelf: 'stretch', alignItems: 'center', gap: 20, marginTop: 30 },
});
