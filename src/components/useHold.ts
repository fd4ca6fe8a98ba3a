import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { Animated, Easing } from 'react-native';
import { haptics } from '#platform/haptics';
import { useLatest } from '@/hooks/useLatest';
import { onUiThread, useAnimatedValue } from './motion';

/**
 * What a pause between two frames counts for. While the phone is stuck it does not hear of a finger that leaves, so the
 * time it was stuck is no time held. On a phone that is only slow, the frame before took as long.
 */
const LONGEST_FRAME_MS = 100;

const ease = Easing.inOut(Easing.ease);

interface HoldOptions {
  duration: number;
  /** A hold under way ends without completing as soon as this turns false. */
  isAllowed: boolean;
  onComplete: () => void;
}

/** Completes once the button was held for the whole duration, and never for a hold that ended in any other way. */
export function useHold({ duration, isAllowed, onComplete }: HoldOptions) {
  const [isHolding, setHolding] = useState(false);
  const fill = useAnimatedValue(0);
  const scale = useAnimatedValue(1);
  const frame = useRef<number | null>(null);
  const latest = useLatest({ isAllowed, onComplete });

  const end = useCallback((): boolean => {
    if (frame.current === null) return false;
    cancelAnimationFrame(frame.current);
    frame.current = null;
    setHolding(false);
    return true;
  }, []);

  const release = useCallback(() => {
    if (!end()) return;
    Animated.parallel([
      Animated.timing(fill, { toValue: 0, duration: 200, useNativeDriver: false }),
      Animated.timing(scale, { toValue: 1, duration: 150, ...onUiThread }),
    ]).start();
  }, [end, fill, scale]);

  const press = useCallback(() => {
    if (!latest.current.isAllowed) return;
    // A finger that presses again has left before, also where nobody has told of it yet.
    end();
    let from = 0;
    fill.stopAnimation((reached) => {
      from = reached;
    });
    let held = 0;
    let previous: number | undefined;
    let usual = LONGEST_FRAME_MS;
    const advance = (now: number) => {
      // A release that waits behind the last frame is heard before this one.
      if (held >= duration) {
        complete();
        return;
      }
      const passed = now - (previous ?? now);
      held += Math.min(passed, usual);
      usual = Math.max(passed, LONGEST_FRAME_MS);
      previous = now;
      fill.setValue(from + (1 - from) * ease(Math.min(1, held / duration)));
      frame.current = requestAnimationFrame(advance);
    };
    const complete = () => {
      end();
      fill.setValue(0);
      scale.setValue(1);
      haptics.notification('success');
      latest.current.onComplete();
    };
    frame.current = requestAnimationFrame(advance);
    setHolding(true);
    haptics.impact('medium');
    Animated.timing(scale, { toValue: 0.97, duration: 150, ...onUiThread }).start();
  }, [duration, end, fill, scale, latest]);

  // Before anything else runs: the frame that would complete the hold may be the next thing to happen.
  useLayoutEffect(() => {
    if (!isAllowed) release();
  }, [isAllowed, release]);
  useLayoutEffect(() => () => void end(), [end]);

  return { isHolding, press, release, fill, scale };
}
