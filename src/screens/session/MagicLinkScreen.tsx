/*
 * Signs a worker in with the token of a link and shows one view for each phase of that: loading,
 * success, question or error. The effect on the token starts handleMagicLink, which asks the auth
 * store and turns the result into the next phase. If the phone belongs to another worker, the
 * store answers with a question instead of signing in, and only agreement sends the token again
 * with takesOver. The last accepted token is kept at module level, so it outlives the screen when
 * the same link opens it again.
 */
import { router, useLocalSearchParams } from 'expo-router';
import { type ReactNode, useCallback, useEffect, useState } from 'react';
import { ActivityIndicator, Animated, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { BrandRing } from '@/components/BrandRing';
import { Button } from '@/components/Button';
import { CompanyName } from '@/components/CompanyName';
import { DialogFrame } from '@/components/DialogFrame';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { Heading, PageTitle } from '@/components/Heading';
import { InkGlow } from '@/components/InkGlow';
import { IconBadge } from '@/components/list/ListRow';
import { onUiThread, useAnimatedValue } from '@/components/motion';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useMobileCopy } from '@/i18n';
import { type OtherWorker, type TokenSignInResult, useAuthStore } from '@/store/authStore';
import { type CapturedSession, captureSession } from '@/store/signedIn';
import { GN_ACCENTS, TONES } from '@/theme/ink';
import { normalizeAuthRouteToken } from '@/utils/authDeepLink';
import { formatWorkerTime } from '@/utils/workerDate';
import { getMagicLinkErrorHint } from './magicLink';
import { SendWaitingButton } from './SendWaitingButton';
import { signedInUser } from './signedInUser';
import { useWaitingAttendance } from './useWaitingAttendance';

const FADE_MS = 180;

/** A phone may open one link twice, and the server would refuse its second use. */
let lastAccepted: { token: string; session: CapturedSession } | null = null;
/**
 * All three must hold: the same token, the session captured at its acceptance still current, and a
 * user signed in. If a colleague has signed in since, the second fails and the token goes to the
 * server as usual.
 */
const isSignedInWith = (token: string) =>
  token === lastAccepted?.token && lastAccepted.session.isCurrent() && signedInUser(useAuthStore.getState()) !== null;

/**
 * A union, so the other worker exists only in the question phase and the message only in the error
 * phase.
 */
type Progress =
  | { phase: 'loading' }
  | { phase: 'success' }
  | { phase: 'question'; otherWorker: OtherWorker }
  | { phase: 'error'; code: string | null; message: string };

/**
 * The boundary has to be a parent of the content, because it catches only what is thrown below it,
 * the content's own hooks included.
 */
export function MagicLinkScreen() {
  return (
    <ErrorBoundary>
      <MagicLinkScreenContent />
    </ErrorBoundary>
  );
}

/** Signs the worker in with the token of the link that opened the application. */
function MagicLinkScreenContent() {
  const { copy } = useMobileCopy();
  const token = normalizeAuthRouteToken(useLocalSearchParams().token);
  const [progress, setProgress] = useState<Progress>({ phase: 'loading' });
  // Used by the error view, where a failed link still leaves a signed-in worker a way on.
  const signedIn = useAuthStore(signedInUser);

  // The empty dependency list keeps this function the same for the life of the screen, so the
  // effect below runs once for each token and not after each change of progress. takesOver stays
  // false until the worker agrees in the question.
  const handleMagicLink = useCallback(async (linkToken: string, takesOver = false) => {
    setProgress({ phase: 'loading' });
    try {
      // A link already accepted for the present session counts as a success without a request.
      const result: TokenSignInResult = isSignedInWith(linkToken)
        ? { success: true }
        : await useAuthStore.getState().loginWithToken(linkToken, { takesOver });
      if (result.success) {
        // Captured after the login has finished, so that it is the new session and not the one
        // before. It has to be set before the route changes, since the phone may open the link
        // again right after.
        lastAccepted = { token: linkToken, session: captureSession() };
        setProgress({ phase: 'success' });
        router.replace('/');
      } else if (result.otherWorker) {
        setProgress({ phase: 'question', otherWorker: result.otherWorker });
      } else {
        // The defaults step in only where the result leaves a field undefined.
        const { errorCode = null, error = 'Token invalid sau expirat' } = result;
        setProgress({ phase: 'error', code: errorCode, message: error });
      }
    } catch (failure) {
      // An Error with an empty message, or a thrown value that is no Error, falls back to the
      // general text.
      const message = (failure instanceof Error && failure.message) || 'Eroare la autentificare';
      setProgress({ phase: 'error', code: 'unexpected_error', message });
    }
  }, []);

  useEffect(() => {
    // The promise is dropped on purpose: handleMagicLink catches failures itself and shows them as
    // the error phase.
    if (token) void handleMagicLink(token);
    else setProgress({ phase: 'error', code: 'missing_token', message: 'Link invalid - lipsește token-ul' });
  }, [token, handleMagicLink]);

  // Each phase gives MagicLinkView its own key. Without it React would keep one instance for all
  // of them, its opacity would already be 1, and only the first view would fade in.
  if (progress.phase === 'loading') {
    return (
      <MagicLinkView key="loading">
        <BrandRing active size={92} />
        <ActivityIndicator color={GN_ACCENTS.lime} testID="magic-link-loading" />
        <PageTitle isCentred text={copy('Se autentifică…')} />
        <Line>{copy('Verificăm link-ul tău')}</Line>
      </MagicLinkView>
    );
  }
  // Seen only until the route is replaced, which is asked for right after this phase is set.
  if (progress.phase === 'success') {
    return (
      <MagicLinkView key="success">
        <IconBadge ion="checkmark" size={92} tone="green" />
        <PageTitle isCentred text={copy('Bine ai venit')} testID="magic-link-success" />
        <FontScaleText style={[type.heading, type.centred]}>
          <CompanyName />
        </FontScaleText>
        <Line>{copy('Te-am conectat. Se deschide aplicația…')}</Line>
        <View style={[layout.row, styles.progress]}>
          <View style={styles.dot} />
          <FontScaleText style={type.kicker}>{copy('SE DESCHIDE')}</FontScaleText>
        </View>
      </MagicLinkView>
    );
  }
  // Agreeing repeats the same token with takesOver = true, and the view returns to loading. The
  // token check only satisfies the type, as this phase is reached with a token.
  if (progress.phase === 'question') {
    return (
      <MagicLinkView key="question">
        <TakeoverQuestion {...progress.otherWorker} onAgree={() => token && void handleMagicLink(token, true)} />
      </MagicLinkView>
    );
  }
  // What remains is the error phase. With a user signed in, continuing is the primary button and
  // the retry steps back to secondary; with nobody signed in, the retry is primary.
  return (
    <MagicLinkView key="error">
      <IconBadge ion="alert" size={92} tone="amber" />
      <PageTitle isCentred text={copy('Linkul nu a funcționat')} />
      <Warning testID="magic-link-error">{getMagicLinkErrorHint(progress.code, progress.message)}</Warning>
      <View style={styles.actions}>
        {signedIn && (
          <Button
            label={copy('Continuă ca {{name}}', { name: signedIn.name })}
            onPress={() => router.replace('/')}
            testID="magic-link-continue-btn"
          />
        )}
        <Button
          variant={signedIn ? 'secondary' : 'primary'}
          label={copy('Încearcă din nou')}
          onPress={() => token && void handleMagicLink(token)}
          testID="magic-link-retry-btn"
        />
        <Button
          variant="secondary"
          label={copy('Mergi la conectare')}
          onPress={() => router.replace('/(auth)/login')}
        />
      </View>
    </MagicLinkView>
  );
}

/**
 * Whoever sent the link may want the phone of a colleague to record for himself. In a window, since a sheet that was open
 * when the link came still lies above the page.
 */
function TakeoverQuestion({ holder, signedIn, invited, waiting: known, onAgree }: OtherWorker & { onAgree(): void }) {
  const { copy } = useMobileCopy();
  // Starts from the waiting attendance that came with the question, for the holder of the phone
  // and not for the invited worker.
  const waiting = useWaitingAttendance(holder, known);
  const { visit, isUnsent, canSend } = waiting;
  // Declining leaves the session as it is; it only leaves the page.
  const goBack = () => router.replace('/');
  // signedIn is null when the last worker has signed out, so there is no name to continue with and
  // the button just says back. While something can be sent, that button drops to secondary. With
  // Ana signed in and Bogdan invited, the labels name Ana for staying and Bogdan for switching.
  const buttons = (
    <>
      <SendWaitingButton {...waiting} />
      <Button
        variant={canSend ? 'secondary' : 'primary'}
        label={signedIn === null ? copy('Înapoi') : copy('Continuă ca {{name}}', { name: signedIn })}
        onPress={goBack}
        testID="magic-link-continue-btn"
      />
      <Button
        variant="secondary"
        label={copy(signedIn === null ? 'Intru ca {{name}}' : 'Treci la contul: {{name}}', { name: invited })}
        onPress={onAgree}
        testID="magic-link-take-over-btn"
      />
    </>
  );
  // Closing the window by going back counts as declining, never as agreement.
  return (
    <DialogFrame onBack={goBack} buttons={buttons}>
      <View style={styles.column}>
        <Heading isCentred text={copy('Linkul este pentru {{name}}', { name: invited })} testID="magic-link-question" />
        <Line>
          {signedIn === null
            ? copy('Ultima dată telefonul a fost al altui muncitor.')
            : copy('Acum telefonul înregistrează pentru {{name}}.', { name: signedIn })}
        </Line>
        {visit && (
          <Warning testID="magic-link-running-visit">
            {copy(
              // Nobody can end the shift of a colleague who has signed out.
              signedIn === null
                ? 'E încă în tură la {{site}}, din {{time}}. Dacă intri tu, telefonul nu mai vede plecarea.'
                : 'E în tură la {{site}}, din {{time}}. Încheie tura înainte, altfel rămâne deschisă.',
              { site: visit.projectName, time: formatWorkerTime(visit.since) },
            )}
          </Warning>
        )}
        {isUnsent && (
          <Warning testID="magic-link-unsent">
            {copy(
              'Din contul folosit până acum, o parte din pontaj nu a ajuns la firmă. Se trimite abia la următoarea intrare în acel cont, pe acest telefon.',
            )}
          </Warning>
        )}
      </View>
    </DialogFrame>
  );
}

function MagicLinkView({ children }: { children: ReactNode }) {
  const { top, bottom } = useSafeAreaInsets();
  const reducedMotion = useReducedMotion();
  // Starts invisible at each mount; the effect below has to raise it, or the page would stay
  // blank.
  const opacity = useAnimatedValue(0);
  useEffect(() => {
    // With reduced motion the content appears at once. Otherwise it goes from 0 to 1 within 180
    // ms.
    if (reducedMotion) opacity.setValue(1);
    else Animated.timing(opacity, { toValue: 1, duration: FADE_MS, ...onUiThread }).start();
  }, [reducedMotion, opacity]);
  return (
    <View style={layout.page} testID="magic-link-screen">
      <InkGlow color={GN_ACCENTS.steel} intensity={0.12} cx={0.85} cy={0.1} radius={0.4} aspect={1} />
      <ScrollView
        contentContainerStyle={[layout.centre, styles.content, { paddingTop: top + 24, paddingBottom: bottom + 24 }]}
      >
        <Animated.View style={[styles.column, { opacity }]}>{children}</Animated.View>
      </ScrollView>
    </View>
  );
}

function Warning({ children, testID }: { children: string; testID?: string }) {
  // The polite live region has a screen reader announce the text when it changes, without cutting
  // off what is being read.
  return (
    <FontScaleText accessibilityLiveRegion="polite" style={[type.warning, type.centred]} testID={testID}>
      {children}
    </FontScaleText>
  );
}

function Line({ children }: { children: string }) {
  return <FontScaleText style={[type.muted, type.centred]}>{children}</FontScaleText>;
}

/**
 * The column is shared by the page and the takeover window, so its width limit of 420 applies to
 * both.
 */
const styles = StyleSheet.create({
  content: { paddingHorizontal: 24 },
  column: { width: '100%', maxWidth: 420, alignItems: 'center', gap: 14 },
  progress: { gap: 8, marginTop: 8 },
  dot: { width: 8, height: 8, borderRadius: 4, backgroundColor: TONES.green.base },
  actions: { alignSelf: 'stretch', gap: 10, marginTop: 20 },
});
