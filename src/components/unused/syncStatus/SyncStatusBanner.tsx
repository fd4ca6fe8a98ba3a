/*
 * Shows the state of the synchronisation as a pressable card or as a small round button, and sends
 * the work again on a press. Tone, glyph and message come from syncBannerState, which gets the
 * live status and the end of the session. The press either retries what failed or forces a sync,
 * depending on the failed count of the current render.
 */
import { ActivityIndicator, StyleSheet, View } from 'react-native';
import { useSyncStatus } from '@/hooks';
import { useMobileCopy } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, RADII, TONES } from '@/theme/ink';
import { Pressable } from '../../Pressable';
import { CopyText, FontScaleText } from '../../text';
import { sanitizeErrorMessage, syncBannerState } from './bannerState';

interface SyncStatusBannerProps {
  /** A small round button that is always there, in place of a card that comes when needed. */
  compact?: boolean;
  /** A retry has run its course, whatever it brought. */
  onRetrySuccess?: () => void;
}

/** How far this phone's work has reached the server. A press sends it again. */
export function SyncStatusBanner({ compact = false, onRetrySuccess }: SyncStatusBannerProps) {
  const { copy } = useMobileCopy();
  const sync = useSyncStatus();
  const sessionExpiresAt = useAuthStore((session) => session.sessionExpiresAt);
  const { tone, glyph, message, isCalm } = syncBannerState(sync, sessionExpiresAt);
  const { isSyncing, failedCount, lastError } = sync;
  // The card disappears when there is nothing to tell, while the round button stays. This return
  // has to come after the hooks above, since React needs them called in the same order on every
  // render.
  if (isCalm && !compact) return null;

  // With failures present they are retried, and onRetrySuccess follows once that promise resolves.
  // A rejection skips the callback and is swallowed by the press handler. A plain forced sync
  // doesn't call it at all.
  const send = async () => {
    if (failedCount === 0) return sync.forceSync();
    await sync.retryFailed();
    onRetrySuccess?.();
  };
  const { tint, onTint } = TONES[tone];
  // The text depends on lastError alone and not on the failed count, so a card that is up because
  // work is waiting can carry it too. The compact form leaves it out.
  const errorText = sanitizeErrorMessage(lastError);
  // In the compact form this sign is the whole content, which is why the message moves into the
  // accessibility label there. The cap on font scaling keeps the glyph inside the circle: a line
  // height of 20 grows to 24 at most, within 32.
  const sign = isSyncing ? (
    <ActivityIndicator size="small" color={onTint} />
  ) : (
    <FontScaleText maxFontSizeMultiplier={1.2} style={[styles.glyph, { color: onTint }]}>
      {glyph}
    </FontScaleText>
  );
  return (
    <Pressable
      accessibilityRole="button"
      accessibilityLabel={compact ? message : undefined}
      aria-busy={isSyncing}
      disabled={isSyncing}
      hitSlop={compact ? 8 : undefined}
      // The engine keeps what went wrong, and the card then says so.
      onPress={() => void send().catch(() => undefined)}
      style={({ pressed }) => [
        compact ? styles.round : styles.card,
        { backgroundColor: tint },
        pressed && styles.pressed,
      ]}
    >
      {compact ? (
        sign
      ) : (
        <>
          <View style={styles.line}>
            {sign}
            <FontScaleText style={[styles.message, { color: onTint }]}>{message}</FontScaleText>
          </View>
          {failedCount > 0 && !isSyncing && <CopyText style={styles.retry}>Reîncearcă →</CopyText>}
          {errorText && (
            <FontScaleText numberOfLines={1} style={styles.error}>
              {copy(errorText)}
            </FontScaleText>
          )}
        </>
      )}
    </Pressable>
  );
}

const styles = StyleSheet.create({
  card: { padding: 16, gap: 4, borderRadius: RADII.badge },
  round: { width: 32, height: 32, borderRadius: 16, alignItems: 'center', justifyContent: 'center' },
  pressed: { opacity: 0.7 },
  line: { flexDirection: 'row', alignItems: 'center', gap: 10 },
  glyph: { fontFamily: FONTS.bold, fontWeight: '700', fontSize: 16, lineHeight: 20 },
  message: { flex: 1, fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 15, lineHeight: 21 },
  retry: { fontFamily: FONTS.medium, fontWeight: '500', fontSize: 14, lineHeight: 20, color: INK_SURFACES.text },
  error: { fontFamily: FONTS.regular, fontSize: 13, lineHeight: 18, color: INK_SURFACES.textMuted },
});
