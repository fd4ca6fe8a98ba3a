/*
 * Draws an 8-point dot, green while active and faint otherwise, which can beat in opacity and
 * size.
 */
import { Animated, type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { between, usePulse } from '../motion';

interface PulsingDotProps {
  active: boolean;
  reducedMotion: boolean;
  /**
   * Scale at the far end of the beat: 1.4 takes the 8 points to 11.2.
   */
  growsTo?: number;
  /** Where no text beside it says as much. */
  accessibilityLabel?: string;
  /**
   * Can change colour and size, but the opacity and transform of the beat are applied after it and
   * win.
   */
  style?: StyleProp<ViewStyle>;
}

export function PulsingDot({ active, reducedMotion, growsTo = 1.4, accessibilityLabel, style }: PulsingDotProps) {
  // Reduced motion only withholds the beat; the colour still follows active.
  const beat = usePulse(active && !reducedMotion, 800);
  const backgroundColor = active ? TONES.green.base : INK_SURFACES.textFaint;
  return (
    <Animated.View
      accessibilityLabel={accessibilityLabel}
      style={[
        styles.dot,
        { backgroundColor },
        style,
        { opacity: between(beat, 1, 0.5), transform: [{ scale: between(beat, 1, growsTo) }] },
      ]}
    />
  );
}

const styles = StyleSheet.create({ dot: { width: 8, height: 8, borderRadius: 4 } });
