/*
 * Login page with two ways in: a hint that workers use the link of their firm, and an email and
 * password form for office accounts. A link token in the route params is forwarded first, and the
 * form stays hidden until that is decided. The form never navigates after a login: it only changes
 * the auth store, and useWayOn notices the new session key and replaces the route. Someone who
 * arrives with a working session stays here and gets a button to go on with it.
 */
import { router, useFocusEffect, useLocalSearchParams } from 'expo-router';
import { useCallback, useEffect, useRef, useState } from 'react';
import { KeyboardAvoidingView, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { BrandRing } from '@/components/BrandRing';
import { Button } from '@/components/Button';
import { CompanyName } from '@/components/CompanyName';
import { PageTitle } from '@/components/Heading';
import { Icon } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { TextField } from '@/components/TextField';
import { FontScaleText } from '@/components/text';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useMobileCopy } from '@/i18n';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { workerPrivateSessionKey } from '@/store/signedIn';
import { GN_ACCENTS, TONES } from '@/theme/ink';
import { StartupBrandScreen } from '../root/StartupBrandScreen';
import { forwardLinkToken } from './forwardLinkToken';
import { ACCOUNT_OFF } from './magicLink';
import { signedInUser } from './signedInUser';
import { signInFailureText } from './signInFailure';
import { VisitOfEndedSession } from './VisitOfEndedSession';

/**
 * Undefined means the store is still loading, which useWayOn must tell apart from a loaded store
 * without a session.
 */
const knownSignIn = (state: AuthState) => (state.isLoading ? undefined : workerPrivateSessionKey(state));

/**
 * Leads on whoever signs in here, and whoever was sent here and has a session again. One who came with a session may
 * have come for another account.
 */
function useWayOn(): boolean {
  const signIn = useAuthStore(knownSignIn);
  // The sign-in the screen was opened with. It stays undefined while the store loads and is then
  // fixed once, in the line below.
  const [first, setFirst] = useState(signIn);
  // Set during render, so React drops this pass and renders again at once. That matters because in
  // this pass the key already differs from undefined and isThrough would be true; no effect runs
  // on it.
  if (first === undefined && signIn !== undefined) setFirst(signIn);
  // Arriving with key A gives first = A and stays; a later key B leads on. Arriving with no
  // session gives an empty first, so whichever key comes next leads on. A key that vanishes does
  // not.
  const isThrough = Boolean(signIn) && signIn !== first;
  const leadOn = useCallback(() => {
    if (isThrough) router.replace('/');
  }, [isThrough]);
  // Navigates only while the screen has focus. The callback is memoized on isThrough, so it runs
  // again when that turns true and not at each render.
  useFocusEffect(leadOn);
  return isThrough;
}

/** Workers come in by the link of their firm; only office accounts have a password. */
export function LoginScreen() {
  const { copy } = useMobileCopy();
  const { top, bottom } = useSafeAreaInsets();
  const { token } = useLocalSearchParams<{ token?: string }>();
  const [email, setEmail] = useState('');
  const [password, setPassword] = useState('');
  const { isBusy, run } = useOneAtATime();
  const [error, setError] = useState<string | null>(null);
  const isThrough = useWayOn();
  // Only feeds the button that continues as the present user; it does not lead on by itself.
  const signedIn = useAuthStore(signedInUser);
  // Whoever is sent here from his work would not know why.
  const hasExpired = useAuthStore((session) => session.needsReLogin);
  // Read only when hasExpired shows the alert, where it swaps the request to sign in again for the
  // text that the account is off.
  const isDismissed = useAuthStore((session) => !session.isAuthenticated && session.isDismissed);

  const hasForwarded = useRef(false);
  // Starts true when a token is in the params, so the form does not flash up before the link is
  // forwarded.
  const [isLeaving, setLeaving] = useState(Boolean(token));
  useEffect(() => {
    if (!token || hasForwarded.current) return;
    // What forwardLinkToken returns becomes the cleanup of this effect. If it reports false, the
    // form appears and the ref stays false, so a later token is tried again; after true the brand
    // screen stays.
    return forwardLinkToken(token, (isForwarded) => {
      hasForwarded.current = isForwarded;
      setLeaving(isForwarded);
    });
  }, [token]);

  const signIn = async () => {
    setError(null);
    try {
      // Success needs no code here, as the changed store leads on through useWayOn. The email is
      // trimmed, the password goes out exactly as typed.
      await useAuthStore.getState().login(email.trim(), password);
    } catch (failure) {
      setError(signInFailureText(failure));
    }
  };

  // Also called by the submit key of the password field. With an empty field no request is made
  // and only the message is set; otherwise run reports isBusy, which locks both fields.
  const handleLogin = () => (email && password ? run(signIn) : setError('Completează email-ul și parola'));

  // Has to stay below all hooks, since React needs them in the same order at each render. With
  // isThrough it also hides the form while the route is being replaced.
  if (isLeaving || isThrough) return <StartupBrandScreen />;
  return (
    <KeyboardAvoidingView behavior="padding" style={layout.page} testID="login-screen">
      <ScrollView
        keyboardShouldPersistTaps="handled"
        contentContainerStyle={[styles.content, { paddingTop: top + 24, paddingBottom: bottom + 24 }]}
      >
        <View style={styles.column}>
          <View style={styles.brand}>
            <BrandRing />
            <PageTitle isCentred text={<CompanyName />} />
            <FontScaleText style={[type.muted, type.centred]}>{copy('Pontajul tău, simplu și corect.')}</FontScaleText>
          </View>

          {hasExpired && (
            <FontScaleText accessibilityRole="alert" style={[type.warning, type.centred]}>
              {copy(isDismissed ? ACCOUNT_OFF : 'Sesiunea a expirat. Autentifică-te din nou.')}
            </FontScaleText>
          )}
          <VisitOfEndedSession key={String(hasExpired)} />
          <View accessible style={[layout.card, layout.row, styles.workerWay]} testID="login-worker-way">
            <Icon name="key-outline" size={28} color={GN_ACCENTS.lime} />
            <View style={layout.grow}>
              <FontScaleText style={type.heading}>{copy('Ești muncitor?')}</FontScaleText>
              <FontScaleText style={type.body}>
                {copy('Deschide linkul primit de la firmă. Intri fără parolă.')}
              </FontScaleText>
            </View>
          </View>

          {signedIn && (
            <Button
              label={copy('Continuă ca {{name}}', { name: signedIn.name })}
              onPress={() => router.replace('/')}
              testID="login-continue-btn"
            />
          )}

          <FontScaleText style={type.kicker}>{copy('Cont de birou')}</FontScaleText>
          <TextField
            label={copy('Email')}
            testID="email-input"
            value={email}
            onChangeText={setEmail}
            editable={!isBusy}
            keyboardType="email-address"
            autoCapitalize="none"
            autoCorrect={false}
            autoComplete="email"
            placeholder={copy('nume@firma.ro')}
            endIcon="mail-outline"
          />
          <TextField
            label={copy('Parolă')}
            testID="password-input"
            value={password}
            onChangeText={setPassword}
            editable={!isBusy}
            secureTextEntry
            autoCapitalize="none"
            autoCorrect={false}
            autoComplete="current-password"
            placeholder="••••••••"
            endIcon="eye-outline"
            onSubmitEditing={handleLogin}
          />
          {error !== null && (
            <FontScaleText
              accessibilityLiveRegion="polite"
              accessibilityRole="alert"
              style={[type.strong, styles.error]}
              testID="login-error"
            >
              {copy(error)}
            </FontScaleText>
          )}
          <Button
            accessibilityLabel={copy('Conectare')}
            icon="log-in-outline"
            isBusy={isBusy}
            label={isBusy ? '' : copy('Conectare')}
            onPress={handleLogin}
            testID="login-btn"
          />
          <FontScaleText style={[type.small, type.centred]}>
            <CompanyName />
          </FontScaleText>
        </View>
      </ScrollView>
    </KeyboardAvoidingView>
  );
}

const styles = StyleSheet.create({
  content: { flexGrow: 1, justifyContent: 'center', paddingHorizontal: 20 },
  column: { width: '100%', maxWidth: 480, alignSelf: 'center', gap: 16 },
  brand: { alignItems: 'center', gap: 8, marginBottom: 8 },
  workerWay: { gap: 16, marginBottom: 8 },
  error: { color: TONES.red.base },
});
