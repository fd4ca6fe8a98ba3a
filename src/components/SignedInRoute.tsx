/*
 * Picks what a guarded route shows from two readings of the auth store: the children, a redirect
 * to the sign-in or, in between, a spinner.
 */
import { Redirect } from 'expo-router';
import { Fragment, type ReactNode } from 'react';
import { ActivityIndicator, View } from 'react-native';
import { useAuthStore } from '@/store/authStore';
import { workerPrivateSessionKey } from '@/store/signedIn';
import { GN_ACCENTS } from '@/theme/ink';
import { layout } from './pageStyles';

/** Starts its screen anew for every sign-in, and leads to the sign-in without one. */
export function SignedInRoute({ children }: { children: ReactNode }) {
  const key = useAuthStore(workerPrivateSessionKey);
  const isLoading = useAuthStore((state) => state.isLoading);
  if (key) return <Fragment key={key}>{children}</Fragment>;
  // Without a key while loading, it is not yet known who is signed in, so it waits instead of
  // sending him away.
  if (!isLoading) return <Redirect href="/(auth)/login" />;
  return (
    <View style={[layout.page, layout.centre]}>
      <ActivityIndicator color={GN_ACCENTS.lime} size="large" />
    </View>
  );
}
