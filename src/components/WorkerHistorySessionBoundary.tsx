/*
 * Puts the children under a key taken from the session. Without a key it shows a page instead,
 * with a spinner while the session loads and after that a message and a button to sign in.
 */
import { router } from 'expo-router';
import { Fragment, type ReactNode } from 'react';
import { ActivityIndicator, StyleSheet } from 'react-native';
import { useMobileCopy } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { workerPrivateSessionKey } from '@/store/signedIn';
import { GN_ACCENTS } from '@/theme/ink';
import { Button } from './Button';
import { Page } from './Page';
import { type } from './pageStyles';
import { FontScaleText } from './text';

interface WorkerHistorySessionBoundaryProps {
  title: string;
  /**
   * Looked up through `copy` here, like the title, so both come in as source texts.
   */
  message?: string;
  children: ReactNode;
}

/**
 * `replace` leaves no entry through which one could go back to this page.
 */
const signIn = () => router.replace('/(auth)/login');

/** Shows private records only to the worker they belong to. Another sign-in starts the screen anew, without a trace. */
export function WorkerHistorySessionBoundary({
  title,
  message = 'Intră în cont pentru a vedea orele tale. Pontajele salvate pe telefon rămân păstrate.',
  children,
}: WorkerHistorySessionBoundaryProps) {
  const { copy } = useMobileCopy();
  const key = useAuthStore(workerPrivateSessionKey);
  const isLoading = useAuthStore((state) => state.isLoading);
  // A changed key makes React unmount the old children with their state and mount new ones.
  if (key) return <Fragment key={key}>{children}</Fragment>;
  // Opened without a page before it, its back button leads to the sign-in.
  return (
    <Page title={copy(title)} onBack={() => (router.canGoBack() ? router.back() : signIn())}>
      {isLoading ? (
        <ActivityIndicator
          accessibilityLabel={copy('Se verifică accesul…')}
          color={GN_ACCENTS.lime}
          size="large"
          style={styles.busy}
        />
      ) : (
        <>
          <FontScaleText style={type.muted}>{copy(message)}</FontScaleText>
          <Button label={copy('Autentificare')} onPress={signIn} />
        </>
      )}
    </Page>
  );
}

const styles = StyleSheet.create({ busy: { marginTop: 48 } });
