/*
 * Draws a Lottie animation with the native view and offers its controls through the caller's ref.
 */
import LottieView, { type AnimationObject } from 'lottie-react-native';
import { useImperativeHandle, useRef } from 'react';
import type { AnimationPlayerProps } from './animationPlayer.types';

export function AnimationPlayer({ source, ref, ...props }: AnimationPlayerProps) {
  const player = useRef<LottieView>(null);
  useImperativeHandle(
    ref,
    () => ({
      // Looks up the view at each call, so the handle can be built once and still reach it.
      play: (startFrame, endFrame) => player.current?.play(startFrame, endFrame),
      pause: () => player.current?.pause(),
      reset: () => player.current?.reset(),
      resume: () => player.current?.resume(),
    }),
    [],
  );
  return <LottieView {...props} ref={player} source={source as AnimationObject} />;
}
