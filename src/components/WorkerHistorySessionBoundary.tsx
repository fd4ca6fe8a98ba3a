import { router } from 'expo-router';
import { Fragment, type ReactNode } from 'react';
import { ActivityIndicator, ScrollView, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { useMobileCopy } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { signInKey } from '@/store/signedIn';
import { GN_ACCENTS } from '@/theme/ink';
import { Button } from './Button';
import { layout, type } from './pageStyles';
import { ScreenHeader } from './ScreenHeader';
import { FontScaleText } from './text';

interface WorkerHistorySessionBoundaryProps {
  title: string;
  message?: string;
  children: ReactNode;
}

const signIn = () => router.replace('/(auth)/login');

/** Shows private records only to the worker they belong to. Another sign-in starts the screen anew, without a trace. */
export function WorkerHistorySessionBoundary({
  title,
  message = 'Intră în cont pentru a vedea orele tale. Pontajele salvate pe telefon rămân păstrate.',
  children,
}: WorkerHistorySessionBoundaryProps) {
  const { copy } = useMobileCopy();
  const { top, bottom } = useSafeAreaInsets();
  const key = useAuthStore(signInKey);
  const isLoading = useAuthStore((state) => state.isLoading);
  if (key) return <Fragment key={key}>{children}</Fragment>;
  return (
    <View style={[layout.page, { paddingTop: top }]}>
      <ScreenHeader title={copy(title)} onBack={() => (router.canGoBack() ? router.back() : signIn())} />
      {isLoading ? (
        <ActivityIndicator
          accessibilityLabel={copy('Se verifică accesul…')}
          color={GN_ACCENTS.lime}
          size="large"
          style={styles.busy}
        />
      ) : (
        <ScrollView contentContainerStyle={[styles.content, { paddingBottom: bottom + 24 }]}>
          <FontScaleText style={type.muted}>{copy(message)}</FontScaleText>
          <Button label={copy('Autentificare')} onPress={signIn} />
        </ScrollView>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  busy: { marginTop: 48 },
  content: { gap: 24, padding: 20 },
});
