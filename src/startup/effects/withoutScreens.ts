/*
 * Runs the startup effects on the sign-in state alone: every change in the auth store is shown to
 * them with fixed values in place of a screen, until the answered function is called.
 */
import { isAttendanceCoreNativeAvailable } from '@/services/attendanceCore';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { recordNativeColdStartAvailability } from '../nativeColdStart';
import { createStartupEffects } from '.';

const NO_SCREENS = { hasScreens: false, pathname: null, navigation: null, handoff: null };

/** The application as it runs in a process that shows nothing. Answers its stop. */
export function startWithoutScreens(): () => void {
  const isAvailable = isAttendanceCoreNativeAvailable();
  recordNativeColdStartAvailability(isAvailable);
  if (!isAvailable) return () => undefined;

  const effects = createStartupEffects(() => undefined);
  const show = (session: AuthState) => effects.show({ ...NO_SCREENS, session });
  show(useAuthStore.getState());
  // Shown once by hand before this, as the subscription reports later changes only.
  const stopFollowing = useAuthStore.subscribe(show);
  return () => {
    // Unfollowed first, so that no session is shown to effects that have stopped.
    stopFollowing();
    effects.stop();
  };
}
