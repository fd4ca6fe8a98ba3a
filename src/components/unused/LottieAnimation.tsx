/*
 * Wraps the platform's animation player so that it shows one still frame when less motion is
 * wanted and plays as asked otherwise. A parent can steer it through a ref, whose starting calls
 * are ignored in the still case.
 */
import { type Ref, useImperativeHandle, useRef } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { AnimationPlayer, type AnimationPlayerHandle, type AnimationPlayerProps } from '#platform/animationPlayer';
import { useReducedMotion } from '@/hooks/useReducedMotion';

interface LottieAnimationProps extends Omit<AnimationPlayerProps, 'ref' | 'style'> {
  style?: StyleProp<ViewStyle>;
  width?: number;
  height?: number;
  /** What a worker who wants less motion sees, in percent of the animation. */
  staticFrame?: number;
  testID?: string;
  ref?: Ref<AnimationPlayerHandle>;
}

/** A vector animation that stands still for a worker who wants less motion. */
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
  colorFilters,
  progress,
  renderMode = 'AUTOMATIC',
  testID,
  ref,
}: LottieAnimationProps) {
  const reducedMotion = useReducedMotion();
  const player = useRef<AnimationPlayerHandle>(null);
  // The player is looked up at the moment of each call, so a call made while none is mounted does
  // nothing. Only `reducedMotion` is captured, hence the single dependency; without it `play`
  // would go on obeying the old setting.
  useImperativeHandle(
    ref,
    () => ({
      // The `||` skips the call under reduced motion, and `void` drops the boolean it would
      // otherwise return. Pausing and resetting start no motion and therefore pass through.
      play: (startFrame, endFrame) => void (reducedMotion || player.current?.play(startFrame, endFrame)),
      resume: () => void (reducedMotion || player.current?.resume()),
      pause: () => player.current?.pause(),
      reset: () => player.current?.reset(),
    }),
    [reducedMotion],
  );
  // Shared by both variants. The still one turns `staticFrame` into a fraction, 50 becoming 0.5,
  // and is given neither callback, so nothing should wait for `onAnimationFinish` there.
  const shown = { source, colorFilters, renderMode, style: styles.player, ref: player };
  // A width or height of 0 counts as not given, and `style` can override both. The player fills
  // this container, so the size has to come from here or from the layout around it.
  return (
    <View style={[styles.container, !!width && { width }, !!height && { height }, style]} testID={testID}>
      {reducedMotion ? (
        <AnimationPlayer {...shown} autoPlay={false} loop={false} progress={staticFrame / 100} />
      ) : (
        <AnimationPlayer
          {...shown}
          autoPlay={autoPlay}
          loop={loop}
          speed={speed}
          progress={progress}
          onAnimationFinish={onAnimationFinish}
          onAnimationLoop={onAnimationLoop}
        />
      )}
    </View>
  );
}

export default LottieAnimation;

const styles = StyleSheet.create({
  container: { alignItems: 'center', justifyContent: 'center' },
  player: { width: '100%', height: '100%' },
});
