import { useEffect, useState } from 'react';
import { Animated, Easing, type LayoutChangeEvent, StyleSheet } from 'react-native';
import Svg, { Defs, Ellipse, RadialGradient, Stop } from 'react-native-svg';
import { toTransparent } from '@/theme/ink';
import { useGradientId } from './gradient';
import { decorative } from './Icon';
import { swing, useAnimatedValue } from './motion';

interface Size {
  w: number;
  h: number;
}

/** Answers the previous record while the size in whole points stays, so that nothing is drawn again for it. */
export function resolveInkGlowLayoutSize(previous: Size, layout: { width: number; height: number }): Size {
  const w = Math.round(layout.width);
  const h = Math.round(layout.height);
  return w === previous.w && h === previous.h ? previous : { w, h };
}

const EXHALED = 0.72;
const BREATH_MS = 2800;

interface InkGlowProps {
  color: string;
  /** Opacity at the centre. */
  intensity?: number;
  /** Centre, as parts of the width and the height. */
  cx?: number;
  cy?: number;
  /** Vertical radius, as a part of the height; the horizontal one is `aspect` times as long. */
  radius?: number;
  aspect?: number;
  breathe?: boolean;
  /** Stops the breathing; the owner also knows whether its screen is in view. */
  reducedMotion?: boolean;
}

/** A soft glow over a card or a header. */
export function InkGlow({
  color,
  intensity = 0.4,
  cx = 0.85,
  cy = 0,
  radius = 0.8,
  aspect = 1.8,
  breathe = false,
  reducedMotion = false,
}: InkGlowProps) {
  const [{ w, h }, setSize] = useState<Size>({ w: 0, h: 0 });
  const isBreathing = breathe && !reducedMotion;
  const breath = useAnimatedValue(() => (isBreathing ? EXHALED : 1));
  const gradient = useGradientId();

  useEffect(() => {
    if (!isBreathing) return;
    const breathing = swing(breath, [1, EXHALED], { duration: BREATH_MS, easing: Easing.inOut(Easing.quad) });
    breathing.start();
    return () => {
      breathing.stop();
      breath.setValue(1);
    };
  }, [isBreathing, breath]);

  const ry = radius * h;
  return (
    <Animated.View
      {...decorative}
      pointerEvents="none"
      onLayout={({ nativeEvent }: LayoutChangeEvent) =>
        setSize((previous) => resolveInkGlowLayoutSize(previous, nativeEvent.layout))
      }
      style={[styles.layer, { opacity: breath }]}
    >
      {w > 0 && h > 0 && (
        <Svg width={w} height={h}>
          <Defs>
            <RadialGradient id={gradient}>
              <Stop offset={0} stopColor={color} />
              <Stop offset={1} stopColor={toTransparent(color)} />
            </RadialGradient>
          </Defs>
          <Ellipse cx={cx * w} cy={cy * h} rx={aspect * ry} ry={ry} opacity={intensity} fill={`url(#${gradient})`} />
        </Svg>
      )}
    </Animated.View>
  );
}

export default InkGlow;

const styles = StyleSheet.create({ layer: { ...StyleSheet.absoluteFill, overflow: 'hidden' } });
