/*
 * Tells those at the kiosk what stands between their check-ins and the server: a manager who has
 * to sign in, a phone that is offline, or entries that are not synchronised. The banners read the
 * stores and hooks themselves, so the screen around them passes no sync data. Each one disappears
 * when its cause is gone.
 */
import { ScrollView, StyleSheet, View } from 'react-native';
import { Button } from '@/components/Button';
import { Icon } from '@/components/Icon';
import { openScreen } from '@/components/openScreen';
import { layout, type } from '@/components/pageStyles';
import { CopyText, FontScaleText } from '@/components/text';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useSyncStatus } from '@/hooks/useSyncStatus';
import { useMobileCopy } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { RADII, TONES } from '@/theme/ink';
import { syncBacklogOf } from './rules';
import { IS_WIDE } from './styles';

/** Its manager comes to the sign-in form as she comes to her account: nobody else could use it. */
export function SignInBanner({ onPress }: { onPress: () => void }) {
  const { copy } = useMobileCopy();
  // Either reason is enough: an account still marked as authenticated needs the form too once
  // needsReLogin is set.
  const mustSignIn = useAuthStore(({ isAuthenticated, needsReLogin }) => !isAuthenticated || needsReLogin);
  if (!mustSignIn) return null;
  return (
    <View accessibilityRole="alert" style={[layout.row, styles.banner, styles.backlog]}>
      <CopyText style={[type.warning, styles.counts]}>
        Responsabilul trebuie să intre din nou în cont. Pontajele de aici rămân pe telefon până atunci.
      </CopyText>
      <Button size="sm" variant="secondary" label={copy('Autentificare')} onPress={onPress} />
    </View>
  );
}

/**
 * Shows up to two banners, one for the connection and one for the backlog. They do not depend on
 * each other: a phone that is offline with entries waiting shows both.
 */
export function SyncBanners() {
  const { copy } = useMobileCopy();
  // Kept whole, as the retry button needs its forceSync besides the counts.
  const sync = useSyncStatus();
  const isOffline = !usePhoneIsOnline();
  // What is left in counts is pending, failed and critical, and these names are the placeholders
  // of the small text. Entries to review are part of total but win over the rest: with 2 pending
  // and 1 to review, total is 3, yet the banner speaks of 1 to check and its button opens the
  // review instead of retrying.
  const { review, total, ...counts } = syncBacklogOf(sync);
  // Returns nothing at all, not an empty bar, whose padding would still take room below the names.
  // It stands after the hooks, which must run on every render.
  if (!isOffline && total === 0) return null;
  return (
    <ScrollView style={styles.bar} contentContainerStyle={styles.banners}>
      {isOffline && (
        <View
          accessible
          accessibilityRole="alert"
          accessibilityLabel={copy('Mod offline - acțiunile vor fi sincronizate când reveniți online')}
          style={[layout.row, styles.banner]}
        >
          <Icon name="cloud-offline-outline" size={22} color={TONES.amber.base} />
          <CopyText style={[type.warning, layout.grow]}>
            Mod offline — acțiunile vor fi sincronizate când reveniți online
          </CopyText>
        </View>
      )}
      {total > 0 && (
        <View accessibilityRole="alert" style={[layout.row, styles.banner, styles.backlog]}>
          <View style={styles.counts}>
            <FontScaleText style={type.strong}>
              {review > 0
                ? copy('{{count}} pontaje de verificat', { count: review })
                : copy('{{count}} pontaje nesincronizate', { count: total })}
            </FontScaleText>
            <FontScaleText style={type.small}>
              {copy('În așteptare {{pending}} · Eșuate {{failed}} · Critice {{critical}}', counts)}
            </FontScaleText>
          </View>
          {review > 0 ? (
            <Button
              size="sm"
              variant="secondary"
              label={copy('Verifică')}
              onPress={() => openScreen('/attendance-review')}
            />
          ) : (
            <Button size="sm" variant="secondary" label={copy('Reîncearcă')} onPress={sync.forceSync} />
          )}
        </View>
      )}
    </ScrollView>
  );
}

/**
 * In the style lists backlog comes after banner, and the later one wins: that is how the red tint
 * replaces the amber. Swapped, both banners would look alike.
 */
const styles = StyleSheet.create({
  /** It stands still below the names, and must leave them some room. */
  bar: { flexGrow: 0, flexShrink: 0, maxHeight: '30%' },
  banners: { gap: 8, paddingHorizontal: IS_WIDE ? 24 : 16, paddingVertical: 8 },
  banner: { paddingHorizontal: 14, paddingVertical: 10, borderRadius: RADII.badge, backgroundColor: TONES.amber.tint },
  backlog: { flexWrap: 'wrap', backgroundColor: TONES.red.tint },
  /** Where large letters leave them less, the button goes below. */
  counts: { flexGrow: 1, flexShrink: 1, flexBasis: 150 },
});
