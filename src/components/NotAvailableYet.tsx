import { router } from 'expo-router';
import type { ReactNode } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useMobileCopy } from '../i18n';
import { FONTS } from '../theme/fonts';
import { INK_SURFACES } from '../theme/ink';
import { Icon } from './Icon';
import { FontScaleText } from './text';

/** Stands in for a screen that this version does not have yet. */
export function NotAvailableYet({ title, children }: { title: string; children?: ReactNode }) {
  const { copy } = useMobileCopy();
  const { top, bottom } = useSafeAreaInsets();
  return (
    <ScrollView
      style={styles.screen}
      contentContainerStyle={{ paddingTop: top + 12, paddingBottom: bottom + 24, paddingHorizontal: 20 }}
    >
      <View style={styles.header}>
        {router.canGoBack() && (
          <Pressable
            accessibilityRole="button"
            accessibilityLabel={copy('Înapoi')}
            onPress={() => router.back()}
            style={({ pressed }) => [styles.back, pressed && styles.pressed]}
          >
            <Icon name="chevron-back" size={24} color={INK_SURFACES.text} />
          </Pressable>
        )}
        <FontScaleText accessibilityRole="header" style={styles.title}>
          {copy(title)}
        </FontScaleText>
        {children}
      </View>
      <FontScaleText style={styles.line}>{copy('Încă nu este disponibil în această versiune.')}</FontScaleText>
    </ScrollView>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1, backgroundColor: INK_SURFACES.pageBg },
  header: { flexDirection: 'row', alignItems: 'center', gap: 12, minHeight: 48 },
  back: {
    width: 48,
    height: 48,
    borderRadius: 18,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: INK_SURFACES.surface,
  },
  pressed: { opacity: 0.7 },
  title: {
    flex: 1,
    fontFamily: FONTS.semibold,
    fontWeight: '600',
    fontSize: 24,
    lineHeight: 31,
    color: INK_SURFACES.text,
  },
  line: { fontFamily: FONTS.regular, fontSize: 16, lineHeight: 24, color: INK_SURFACES.textMuted, marginTop: 12 },
});
