import { useEffect, useRef, useState } from 'react';
import { Animated, type StyleProp, StyleSheet, type TextStyle } from 'react-native';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { FONTS } from '@/theme/fonts';
import { onUiThread, useAnimatedValue } from './motion';
import { FontScaleText } from './text';

interface AnimatedCounterProps {
  value: number;
  decimals?: number;
  prefix?: string;
  suffix?: string;
  /** In milliseconds. Nothing shows it: hours must never be read while they are still counting up. */
  duration?: number;
  style?: StyleProp<TextStyle>;
  formatValue?: (value: number) => string;
  /** With a colour below, lets the number swell for a moment at each change, tinted by its direction. */
  flashOnChange?: boolean;
  increaseColor?: string;
  decreaseColor?: string;
}

/** A number that shows its value at once, in one line. */
export function AnimatedCounter({
  value,
  decimals = 0,
  prefix = '',
  suffix = '',
  style,
  formatValue,
  flashOnChange = false,
  increaseColor,
  decreaseColor,
}: AnimatedCounterProps) {
  const reducedMotion = useReducedMotion();
  const scale = useAnimatedValue(1);

  const pulses = flashOnChange && !reducedMotion && !!(increaseColor || decreaseColor);
  const shownValue = useRef(value);
  const [tint, setTint] = useState<string>();

  useEffect(() => {
    const change = value - shownValue.current;
    shownValue.current = value;
    if (!pulses) return;
    if (change !== 0) setTint(change > 0 ? increaseColor : decreaseColor);
    Animated.sequence([
      Animated.timing(scale, { toValue: 1.1, duration: 150, ...onUiThread }),
      Animated.timing(scale, { toValue: 1, duration: 150, ...onUiThread }),
    ]).start(({ finished }) => {
      if (finished) setTint(undefined);
    });
  }, [value, pulses, increaseColor, decreaseColor, scale]);

  return (
    <Animated.View style={{ transform: [{ scale }] }}>
      <FontScaleText adjustsFontSizeToFit numberOfLines={1} style={[styles.text, style, !!tint && { color: tint }]}>
        {prefix}
        {formatValue ? formatValue(value) : value.toFixed(decimals)}
        {suffix}
      </FontScaleText>
    </Animated.View>
  );
}

export default AnimatedCounter;

const styles = StyleSheet.create({ text: { fontFamily: FONTS.bold, fontWeight: '700', fontSize: 24 } });
