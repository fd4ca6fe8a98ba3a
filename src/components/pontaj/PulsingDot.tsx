import { Animated, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { between, usePulse } from '../motion';

interface PulsingDotProps {
  active: boolean;
  reducedMotion: boolean;
  style?: StyleProp<ViewStyle>;
}

export function PulsingDot({ active, reducedMotion, style }: PulsingDotProps) {
  const beat = usePulse(active && !reducedMotion, 800);
  const backgroundColor = active ? TONES.green.base : INK_SURFACES.textFaint;
  return (
    <Animated.View
      style={[
        styles.dot,
        { backgroundColor },
        style,
        { opacity: between(beat, 1, 0.5), transform: [{ scale: between(beat, 1, 1.4) }] },
      ]}
    />
  );
}

const styles = StyleSheet.create({ dot: { width: 8, height: 8, borderRadius: 4 } });
