/*
 * Puts the shared Pressable inside an animated view whose scale follows the press, with 0.97 as
 * the pressed size.
 */
import { Animated, type PressableProps, type StyleProp, type ViewStyle } from 'react-native';
import { SPRINGS } from '@/hooks/liquidMotion';
import { usePressScale } from '../motion';
import { Pressable } from '../Pressable';

interface ScalePressableProps extends Omit<PressableProps, 'style'> {
  /**
   * Narrower than Pressable's own style: a function of the pressed state is not accepted.
   */
  style?: StyleProp<ViewStyle>;
  reducedMotion?: boolean;
}

export function ScalePressable({ reducedMotion = false, ...props }: ScalePressableProps) {
  // The hook runs in either case, as hooks must; reduced motion just leaves its press props off
  // the Pressable.
  const { scale, ...press } = usePressScale(0.97, SPRINGS.snap, SPRINGS.settle);
  return (
    <Animated.View style={{ transform: [{ scale }] }}>
      <Pressable {...props} {...(!reducedMotion && press)} />
    </Animated.View>
  );
}
