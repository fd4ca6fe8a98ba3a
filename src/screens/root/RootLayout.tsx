/*
 * Builds the outermost shell of the application and decides, from the presence of the native
 * attendance core, whether the navigation is mounted at all. Both outcomes sit inside the font
 * gate and an error boundary of their own, so a failure while drawing the unavailable notice is
 * caught too. Stages are logged when the module loads and again on each render.
 */
import type { ReactNode } from 'react';
import { StyleSheet } from 'react-native';
import { GestureHandlerRootView } from 'react-native-gesture-handler';
import { LiquidMotionProvider } from '@/hooks/liquidMotion';
import { NicheProvider } from '@/hooks/niche';
import { useAppFonts } from '@/hooks/useAppFonts';
import { useMobileCopy } from '@/i18n';
import { isAttendanceCoreNativeAvailable } from '@/services/attendanceCore';
import { logStartupStage } from '@/services/foundation/startupCrashLogger';
import { recordNativeColdStartAvailability } from '@/startup/nativeColdStart';
import { INK_SURFACES } from '@/theme/ink';
import { NativeRuntimeUnavailableScreen } from './NativeRuntimeUnavailableScreen';
import { RootErrorBoundary } from './RootErrorBoundary';
import { RootLayoutNav } from './RootLayoutNav';

logStartupStage('root_layout_module_loaded');

/** Around every screen of the application. Without the native attendance core there is none. */
export function RootLayout() {
  useMobileCopy();
  logStartupStage('root_layout_render');
  // Checked and recorded on every render, before the branch, so both outcomes are recorded. When
  // it is false, `RootLayoutNav` never mounts and none of its hooks or effects run.
  const isAvailable = isAttendanceCoreNativeAvailable();
  recordNativeColdStartAvailability(isAvailable);
  if (!isAvailable) {
    return (
      <AppFontGate>
        <RootErrorBoundary>
          <NativeRuntimeUnavailableScreen />
        </RootErrorBoundary>
      </AppFontGate>
    );
  }
  return (
    <AppFontGate>
      <GestureHandlerRootView style={styles.root}>
        <RootErrorBoundary>
          <NicheProvider>
            <LiquidMotionProvider>
              <RootLayoutNav />
            </LiquidMotionProvider>
          </NicheProvider>
        </RootErrorBoundary>
      </GestureHandlerRootView>
    </AppFontGate>
  );
}

/** Starts loading the typeface. Nothing waits for it. */
function AppFontGate({ children }: { children: ReactNode }) {
  // The hook's result is not used, so the children are drawn from the first render.
  useAppFonts();
  return children;
}

/**
 * Without `flex: 1` the gesture root would not stretch to the window, and the screens inside it
 * would have no height to fill.
 */
const styles = StyleSheet.create({ root: { flex: 1, backgroundColor: INK_SURFACES.pageBg } });
