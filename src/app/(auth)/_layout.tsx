/*
 * Puts the login route in a stack without headers, which fades between screens over the theme's
 * background, all inside one ErrorBoundary.
 */
import { Stack } from 'expo-router';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { theme } from '@/theme';

const screenOptions = {
  headerShown: false,
  animation: 'fade',
  contentStyle: { backgroundColor: theme.semanticColors.background.primary },
} as const;

export default function AuthLayout() {
  return (
    <ErrorBoundary>
      <Stack screenOptions={screenOptions}>
        <Stack.Screen name="login" />
      </Stack>
    </ErrorBoundary>
  );
}
