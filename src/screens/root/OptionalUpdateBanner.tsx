/*
 * Draws a pressable bar at the top of the screen that offers a waiting update and turns into a
 * busy, disabled row while the download runs. One predicate decides whether the bar exists, and
 * the root navigation asks the same predicate whether the top inset is already used up, so the two
 * cannot disagree.
 */
import { ActivityIndicator, StyleSheet } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { Icon } from '@/components/Icon';
import { Pressable } from '@/components/Pressable';
import { type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import type { AppUpdateState } from '@/hooks/useAppUpdates';
import { useMobileCopy } from '@/i18n';
import { TONES } from '@/theme/ink';

/**
 * The download counts as well as the offer, so the bar stays if `isUpdateAvailable` drops once
 * fetching starts: available false, downloading true, mandatory false gives true. A mandatory
 * update gives false whatever the other two say.
 */
export function isUpdateOffered({ isUpdateAvailable, isDownloading, isMandatoryUpdate }: AppUpdateState): boolean {
  return !isMandatoryUpdate && (isUpdateAvailable || isDownloading);
}

export function OptionalUpdateBanner({ updateState }: { updateState: AppUpdateState }) {
  const { copy } = useMobileCopy();
  const { top } = useSafeAreaInsets();
  const { isDownloading } = updateState;
  // This return has to stay below the hooks, which must run in the same order on every render.
  if (!isUpdateOffered(updateState)) return null;
  return (
    <Pressable
      accessibilityRole="button"
      aria-busy={isDownloading}
      disabled={isDownloading}
      onPress={updateState.downloadUpdate}
      style={({ pressed }) => [styles.bar, { paddingTop: top + 10 }, pressed && styles.pressed]}
    >
      {isDownloading ? (
        <ActivityIndicator size="small" color={TONES.blue.onTint} />
      ) : (
        <Icon name="download-outline" size={20} color={TONES.blue.onTint} />
      )}
      <FontScaleText style={styles.text}>
        {isDownloading
          ? copy('Se descarcă actualizarea...')
          : copy('Actualizare disponibilă - Apasă pentru a descărca')}
      </FontScaleText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  bar: {
    flexDirection: 'row',
    alignItems: 'center',
    justifyContent: 'center',
    gap: 10,
    minHeight: 48,
    paddingHorizontal: 20,
    paddingBottom: 10,
    backgroundColor: TONES.blue.tint,
  },
  pressed: { opacity: 0.8 },
  text: { ...type.warning, flexShrink: 1, lineHeight: 21, color: TONES.blue.onTint },
});
