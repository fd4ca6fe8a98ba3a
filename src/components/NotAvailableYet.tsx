/*
 * Fills a whole screen with a title and one line saying that it is not available yet. As a main
 * tab it draws its own title row; otherwise it leaves the title to ScreenHeader, which brings the
 * way back. Both sit inside the scroll view, so they scroll away with the text.
 */
import type { ReactNode } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';
import { ScreenHeader } from './ScreenHeader';
import { FontScaleText } from './text';

interface NotAvailableYetProps {
  /**
   * Passed to copy in both branches, so callers give the untranslated text.
   */
  title: string;
  /** One of the tabs with a button: there is no way back from it. */
  isMainTab?: boolean;
  /** At the right of a main tab's title. */
  children?: ReactNode;
}

/** Stands in for a screen that this version does not have yet. */
export function NotAvailableYet({ title, isMainTab = false, children }: NotAvailableYetProps) {
  const { copy } = useMobileCopy();
  // The insets pad the content and not the scroll view, so the background still reaches the edges
  // of the phone while the text keeps clear of them.
  const { top, bottom } = useSafeAreaInsets();
  return (
    <ScrollView style={styles.screen} contentContainerStyle={{ paddingTop: top, paddingBottom: bottom + 24 }}>
      {isMainTab ? (
        <View style={styles.header}>
          <FontScaleText accessibilityRole="header" maxFontSizeMultiplier={1.6} style={styles.title}>
            {copy(title)}
          </FontScaleText>
          {children}
        </View>
      ) : (
        <ScreenHeader title={copy(title)} />
      )}
      <FontScaleText style={styles.line}>{copy('Încă nu este disponibil în această versiune.')}</FontScaleText>
    </ScrollView>
  );
}

/**
 * The title takes all the width left over in its row, which is what pushes the children to the
 * right edge.
 */
const styles = StyleSheet.create({
  screen: { flex: 1, backgroundColor: INK_SURFACES.pageBg },
  header: { flexDirection: 'row', alignItems: 'center', gap: 12, minHeight: 64, paddingHorizontal: 20 },
  title: {
    flex: 1,
    fontFamily: FONTS.semibold,
    fontWeight: '600',
    fontSize: 24,
    lineHeight: 31,
    color: INK_SURFACES.text,
  },
  line: {
    fontFamily: FONTS.regular,
    fontSize: 16,
    lineHeight: 24,
    color: INK_SURFACES.textMuted,
    marginTop: 8,
    paddingHorizontal: 20,
  },
});
