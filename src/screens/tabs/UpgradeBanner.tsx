/*
 * Shows the notice that an update is required, with its text made from the minimum version and
 * message in the auth store.
 */
import { StyleSheet, View } from 'react-native';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { getSessionVersionGateMessage, useAuthStore } from '@/store/authStore';
import { FONTS } from '@/theme/fonts';
import { TONES } from '@/theme/ink';

export function UpgradeBanner() {
  const { copy } = useMobileCopy();
  const minimumVersion = useAuthStore((session) => session.minimumVersion);
  const message = useAuthStore((session) => session.upgradeMessage);
  // `upgradeRequired` is passed as a plain `true` because `TabsLayout` mounts this banner only
  // while the store's flag is set.
  return (
    <View style={styles.banner} testID="upgrade-required-banner">
      <FontScaleText style={styles.title}>{copy('Actualizare necesară')}</FontScaleText>
      <FontScaleText style={styles.text}>
        {getSessionVersionGateMessage({ upgradeRequired: true, minimumVersion, message })}
      </FontScaleText>
    </View>
  );
}

/**
 * The banner's margin counts towards the height that `TabsLayout` measures around it, so changing
 * it also moves the content of the pages below.
 */
const styles = StyleSheet.create({
  banner: { margin: 12, padding: 14, borderRadius: 16, backgroundColor: TONES.amber.tint },
  title: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 16, lineHeight: 22, color: TONES.amber.onTint },
  text: { fontFamily: FONTS.regular, fontSize: 14, lineHeight: 20, color: TONES.amber.onTint, marginTop: 2 },
});
