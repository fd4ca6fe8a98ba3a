/*
 * Passes the token of an invitation path on to the magic-link route and shows a spinner with a
 * short text meanwhile. It signs nobody in itself; the sign-in belongs to the route it forwards
 * to.
 */
import { router, useLocalSearchParams } from 'expo-router';
import { useEffect, useRef } from 'react';
import { ActivityIndicator, ScrollView, StyleSheet } from 'react-native';
import { Heading } from '@/components/Heading';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { TONES } from '@/theme/ink';
import { normalizeAuthRouteToken } from '@/utils/authDeepLink';

/** An invitation is a sign-in link that carries its token in the path. */
export function InviteRedirectScreen() {
  const { copy } = useMobileCopy();
  const token = normalizeAuthRouteToken(useLocalSearchParams().token);
  const hasForwarded = useRef(false);
  useEffect(() => {
    // The ref outlives re-renders, so a token that changes after the first forward does not
    // navigate a second time.
    if (hasForwarded.current) return;
    hasForwarded.current = true;
    // Replacing keeps this page out of the back history. Without a usable token it still forwards,
    // with empty params, so nobody is left at the spinner.
    router.replace({ pathname: '/magic-link', params: token ? { token } : {} });
  }, [token]);
  return (
    <ScrollView
      style={layout.page}
      contentContainerStyle={[layout.centre, styles.content]}
      testID="invite-redirect-screen"
    >
      <ActivityIndicator color={TONES.amber.base} />
      <Heading isCentred text={copy('Se deschide aplicația…')} />
      <FontScaleText style={[type.muted, type.centred]}>{copy('Verificăm invitația în siguranță.')}</FontScaleText>
    </ScrollView>
  );
}

const styles = StyleSheet.create({ content: { gap: 12, padding: 24 } });
