import { useEffect } from 'react';
import { Animated, StyleSheet } from 'react-native';
import { INK_SURFACES, TONES } from '@/theme/ink';
import { move, useAnimatedValue } from '../motion';

export function PulsingDot({ active, reducedMotion }: { active: boolean; reducedMotion: boolean }) {
  const beat = useAnimatedValue(0);
  useEffect(() => {
    if (!active || reducedMotion) return;
    const pulse = Animated.loop(Animated.sequence([1, 0].map((to) => move(beat, to, { duration: 800 }))));
    pulse.start();
    return () => {
      pulse.stop();
      beat.setValue(0);
    };
  }, [active, reducedMotion, beat]);

  const towards = (end: number) => beat.interpolate({ inputRange: [0, 1], outputRange: [1, end] });
  const backgroundColor = active ? TONES.green.base : INK_SURFACES.textFaint;
  return (
    <Animated.View
      style={[styles.dot, { backgroundColor, opacity: towards(0.5), transform: [{ scale: towards(1.4) }] }]}
    />
  );
}

const styles = StyleSheet.create({ dot: { width: 8, height: 8, borderRadius: 4 } });
