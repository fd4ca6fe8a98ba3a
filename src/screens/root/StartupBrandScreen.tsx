/*
 * Draws the waiting page: a ring, a name if there is one worth showing, and a progress label, over
 * a gradient with two glows. The column fades in on the first showing since the module was loaded,
 * and a flag at module level makes later mounts start fully opaque. Reduced motion takes away both
 * the fade and the spinner, and the label remains as the sign of progress.
 */
import { useEffect } from 'react';
import { ActivityIndicator, Animated, StyleSheet, View } from 'react-native';
import { BrandRing } from '@/components/BrandRing';
import { useAppIdentity } from '@/components/CompanyName';
import { InkGlow } from '@/components/InkGlow';
import { onUiThread, useAnimatedValue } from '@/components/motion';
import { type } from '@/components/pageStyles';
import { SafeLinearGradient } from '@/components/SafeLinearGradient';
import { FontScaleText } from '@/components/text';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useMobileCopy } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { GN_ACCENTS, INK_SURFACES } from '@/theme/ink';
import { DEFAULT_APP_NAME, getInstalledAppName } from '@/utils/notifications/installedAppName';

const FADE_MS = 180;

/** Later showings go on where the first one ended: a second fade would look like another screen. */
let hasFadedIn = false;

/** Shown while nobody knows yet who is signed in. */
export function StartupBrandScreen({ label }: { label?: string }) {
  const { copy } = useMobileCopy();
  const reducedMotion = useReducedMotion();
  const identity = useAppIdentity();
  const hasCompany = useAuthStore(({ user }) => Boolean(user?.companyName));
  // The name is left out only when neither source offers one: the user has no company name and the
  // installed app still carries the default name. A company name alone is enough, and so is an
  // installed name that differs from the default.
  const hasName = hasCompany || getInstalledAppName() !== DEFAULT_APP_NAME;
  // `??` replaces only a missing label; an empty string passed in is kept.
  const shownLabel = label ?? copy('Se deschide aplicația…');

  // The starting value comes from the flag as it stands before the effect below has run: 0 on the
  // first mount, 1 on a later one. There the animation runs from 1 to 1 and nothing is seen to
  // move.
  const opacity = useAnimatedValue(() => (hasFadedIn ? 1 : 0));
  useEffect(() => {
    // Set when the fade starts, not when it ends, so a screen removed halfway through does not
    // fade again at its next showing. It belongs in the effect: set during render, it could be
    // true before the starting value was read.
    hasFadedIn = true;
    // Setting the value also stops a fade under way, so turning on reduced motion halfway shows
    // the column at once.
    if (reducedMotion) opacity.setValue(1);
    else Animated.timing(opacity, { toValue: 1, duration: FADE_MS, ...onUiThread }).start();
  }, [reducedMotion, opacity]);

  return (
    <SafeLinearGradient colors={[INK_SURFACES.pageBg, INK_SURFACES.surface]} style={styles.page}>
      <InkGlow color={GN_ACCENTS.steel} intensity={0.12} cx={0.85} cy={0.1} radius={0.4} aspect={1} />
      <InkGlow color={GN_ACCENTS.lime} intensity={0.07} cx={0.1} cy={0.9} radius={0.4} aspect={1} />
      <Animated.View style={[styles.column, { opacity }]}>
        <BrandRing active />
        {hasName && (
          <FontScaleText accessibilityRole="header" style={styles.name}>
            {identity}
          </FontScaleText>
        )}
        <View accessible accessibilityRole="progressbar" accessibilityLabel={shownLabel} style={styles.loading}>
          {!reducedMotion && <ActivityIndicator color={INK_SURFACES.textMuted} />}
          <FontScaleText style={styles.label}>{shownLabel}</FontScaleText>
        </View>
      </Animated.View>
    </SafeLinearGradient>
  );
}

const styles = StyleSheet.create({
  page: { alignItems: 'center', justifyContent: 'center', padding: 28 },
  column: { alignItems: 'center' },
  name: { ...type.title, fontSize: 22, lineHeight: 29, textAlign: 'center', marginTop: 20 },
  loading: { alignItems: 'center', gap: 12, marginTop: 28 },
  label: { ...type.muted, lineHeight: 22, textAlign: 'center' },
});
