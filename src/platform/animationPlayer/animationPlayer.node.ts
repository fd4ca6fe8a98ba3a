import { useImperativeHandle } from 'react';
import type { AnimationPlayerProps } from './animationPlayer.types';

export type * from './animationPlayer.types';

/** Nothing draws under Node. */
export function AnimationPlayer({ ref }: AnimationPlayerProps): null {
  useImperativeHandle(ref, () => ({ play() {}, pause() {}, reset() {}, resume() {} }), []);
  return null;
}
