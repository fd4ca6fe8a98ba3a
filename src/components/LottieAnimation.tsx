/*
 * Plays a drawing that is a function of a moment between 0 and 1. One animated value holds that
 * moment: the player moves it, and each value read from it is passed to `source.draw`. The player
 * can be driven by `autoPlay` or through the ref, and works on a range that `play` sets and
 * `resume` and the loop reuse. With reduced motion nothing plays, and a still moment is shown
 * instead.
 */
import { type ReactNode, type Ref, useEffect, useImperativeHandle, useRef, useState } from 'react';
import { Animated, Easing, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { useLatest } from '@/hooks/useLatest';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { useAnimatedValue, useValueNow } from './motion';

export interface ColorFilter {
  /** Name of a layer. */
  keypath: string;
  color: string;
}

/** A drawing for every moment of its time. */
export interface VectorAnimation {
  durationMs: number;
  frames: number;
  /** The moment runs from 0 to 1. */
  draw: (moment: number, colorFilters: readonly ColorFilter[]) => ReactNode;
}

export interface LottieAnimationHandle {
  play(startFrame?: number, endFrame?: number): void;
  pause(): void;
  reset(): void;
  resume(): void;
}

interface LottieAnimationProps {
  source: VectorAnimation;
  autoPlay?: boolean;
  loop?: boolean;
  speed?: number;
  style?: StyleProp<ViewStyle>;
  width?: number;
  height?: number;
  onAnimationFinish?: (isCancelled: boolean) => void;
  onAnimationLoop?: () => void;
  /** What a worker who wants less motion sees, in percent of the animation. */
  staticFrame?: number;
  colorFilters?: readonly ColorFilter[];
  /** The moment to show while nothing plays. */
  progress?: number;
  testID?: string;
  ref?: Ref<LottieAnimationHandle>;
}

export function LottieAnimation({
  source,
  autoPlay = false,
  loop = false,
  speed = 1,
  style,
  width,
  height,
  onAnimationFinish,
  onAnimationLoop,
  staticFrame = 0,
  colorFilters = [],
  progress = 0,
  testID,
  ref,
}: LottieAnimationProps) {
  const reducedMotion = useReducedMotion();
  const position = useAnimatedValue(progress);
  const moment = useValueNow(position, progress);
  // Parts of the whole animation, not frames. It outlives a pause, so that `resume` knows where to
  // end.
  const range = useRef({ from: 0, to: 1 });
  const latest = useLatest({ source, speed, loop, onAnimationFinish, onAnimationLoop });

  // Created once and kept, so it must read changing props through `latest`; props taken straight
  // from this render would stay those of the first one.
  const [player] = useState(() => {
    const run = (from: number) => {
      const { source: playing, speed: rate } = latest.current;
      const { to } = range.current;
      // Setting the value also stops an animation that still runs on it, and that one then reports
      // itself as cancelled.
      position.setValue(from);
      Animated.timing(position, {
        toValue: to,
        duration: (playing.durationMs * Math.abs(to - from)) / rate,
        easing: Easing.linear,
        useNativeDriver: false,
      }).start(({ finished }) => {
        // A stopped run ends here even when looping, otherwise a pause would start the next round.
        // The callback gets true for cancelled and false for played to the end.
        if (!finished || !latest.current.loop) {
          latest.current.onAnimationFinish?.(!finished);
          return;
        }
        latest.current.onAnimationLoop?.();
        // A new round covers the whole range, even if the last one was resumed halfway.
        run(range.current.from);
      });
    };
    return {
      play(startFrame = 0, endFrame = latest.current.source.frames) {
        const { frames } = latest.current.source;
        // Of 120 frames, `play(30, 90)` runs from 0.25 to 0.75, which takes half of `durationMs`
        // at speed 1. A start after the end plays backwards.
        range.current = { from: startFrame / frames, to: endFrame / frames };
        run(range.current.from);
      },
      pause: () => position.stopAnimation(),
      reset: () => position.setValue(0),
      // `stopAnimation` hands the value it stopped at to `run`. Paused at 0.4 on the way to 1, a
      // drawing of 2000 ms goes on for another 1200.
      resume: () => position.stopAnimation(run),
    };
  });

  // With reduced motion the handle keeps `pause` and `reset`, while `play` and `resume` do
  // nothing, so callers need not ask first.
  useImperativeHandle(ref, () => {
    const still = { play: () => undefined, resume: () => undefined };
    return reducedMotion ? { ...player, ...still } : player;
  }, [player, reducedMotion]);

  // Has to stay before the effect that plays: setting the value stops a running animation, so in
  // the other order `autoPlay` would be halted as soon as it began. A `progress` that changes
  // during play halts it too.
  useEffect(
    () => position.setValue(reducedMotion ? staticFrame / 100 : progress),
    [reducedMotion, staticFrame, progress, position],
  );

  useEffect(() => {
    if (autoPlay && !reducedMotion) player.play();
    // Stops the animation when the component goes away or one of these inputs changes, also if it
    // was started through the ref.
    return player.pause;
  }, [autoPlay, reducedMotion, player]);

  // A width or height of 0 counts as not given, and `style` comes last, so it wins over both.
  return (
    <View style={[styles.container, !!width && { width }, !!height && { height }, style]} testID={testID}>
      {source.draw(moment, colorFilters)}
    </View>
  );
}

export default LottieAnimation;

const styles = StyleSheet.create({ container: { alignItems: 'center', justifyContent: 'center' } });
