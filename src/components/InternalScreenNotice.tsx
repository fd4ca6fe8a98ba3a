import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES } from '@/theme/ink';
import { ScreenHeader } from './ScreenHeader';
import { FontScaleText } from './text';

/** Stands in the place of a screen that is not for this worker's role. */
export function InternalScreenNotice({ message }: { message?: string }) {
  const { copy } = useMobileCopy();
  const { top, bottom } = useSafeAreaInsets();
  return (
    <View style={[styles.screen, { paddingTop: top, paddingBottom: bottom }]}>
      <ScreenHeader title="" />
      <View style={styles.centre}>
        <FontScaleText accessibilityRole="header" style={styles.title}>
          {copy('Ecran intern')}
        </FontScaleText>
        <FontScaleText style={styles.message}>
          {message ?? copy('Acesta e o unealtă pentru echipa tehnică — nu ai nimic de făcut aici.')}
        </FontScaleText>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  screen: { flex: 1, backgroundColor: INK_SURFACES.pageBg },
  centre: { flex: 1, justifyContent: 'center', gap: 8, paddingHorizontal: 32, paddingBottom: 64 },
  title: {
    fontFamily: FONTS.semibold,
    fontWeight: '600',
    fontSize: 20,
    lineHeight: 27,
    color: INK_SURFACES.text,
    textAlign: 'center',
  },
  message: {
    fontFamily: FONTS.regular,
    fontSize: 16,
    lineHeight: 24,
    color: INK_SURFACES.textMuted,
    textAlign: 'center',
  },
});
