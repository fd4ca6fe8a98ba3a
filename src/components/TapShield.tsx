import { useLayoutEffect, useRef } from 'react';
import { StyleSheet, View } from 'react-native';
import { create } from 'zustand';
import { type TimerHandle, timers } from '@/utils/time';
import { decorative } from './Icon';

/** As long as Android waits for the second of two taps, and a little more for a phone that draws slowly. */
const SECOND_TAP_MS = 400;
/** Whoever sees the same page as before takes longer. */
export const SECOND_PRESS_MS = 600;

const useShield = create(() => ({ isUp: false }));
let lowering: TimerHandle | null = null;

function raise(forMs = SECOND_TAP_MS): void {
  timers.clearTimeout(lowering);
  useShield.setState({ isUp: true });
  lowering = timers.setTimeout(() => useShield.setState({ isUp: false }), forMs);
}

/** While it is, no press counts: what looks as if it could be pressed has to rest. */
export const useIsShielded = () => useShield(({ isUp }) => isUp);

/**
 * Whoever taps a button twice, to be sure, means that button. Where a window opens or closes on the first tap, this
 * catches the second, which would press whatever has come under the finger. It is the last thing in each window, and
 * on the page below them.
 */
export function TapShield() {
  const { isUp } = useShield();
  useLayoutEffect(() => {
    raise();
    return raise;
  }, []);
  return isUp && <View {...decorative} onStartShouldSetResponder={() => true} style={StyleSheet.absoluteFill} />;
}

/** For a button that takes another one's place. Where there was none yet, the first tap counts. */
export function useTapShield(button: string | boolean | undefined): void {
  const shown = useRef(button);
  useLayoutEffect(() => {
    const before = shown.current;
    shown.current = button ?? before;
    if (before !== undefined && shown.current !== before) raise(SECOND_PRESS_MS);
  }, [button]);
}
