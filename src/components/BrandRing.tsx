/*
 * Draws a round badge: a gradient disc that may rotate, under a smaller plain disc that leaves
 * only its edge visible as a ring. BrandRing picks the initials and the sizes, while useTurn
 * supplies the rotation. The initials lie outside the rotating layer and so stay upright.
 */
import { useEffect, useState } from 'react';
import { Animated, Easing, StyleSheet, View } from 'react-native';
import Svg, { Circle } from 'react-native-svg';
import { appState } from '#platform/appState';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { companyInitials } from '@/store/companyIdentity';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { DEFAULT_APP_NAME } from '@/utils/notifications/installedAppName';
import { useAppIdentity } from './CompanyName';
import { LinearBlend, useGradientId } from './gradient';
import { decorative } from './Icon';
import { onUiThread, useAnimatedValue } from './motion';

const RING_WIDTH = 2;
const TURN_MS = 12_000;

interface BrandRingProps {
  size?: number;
  /** Turns the ring while the application is in front. */
  active?: boolean;
  /** Only a company's badge holds initials. */
  kind?: string;
  /** Whose initials; those of the application's own identity when absent. */
  name?: string;
}

export function BrandRing({ size = 74, active = false, kind = 'company', name }: BrandRingProps) {
  const identity = useAppIdentity();
  const turn = useTurn(active);
  const gradient = useGradientId();

  // A name that is passed in wins even when empty, since ?? skips only null and undefined. The
  // application's default name is no company's, so an empty one takes its place.
  const shownName = name ?? (identity === DEFAULT_APP_NAME ? '' : identity);
  const initials = kind === 'company' ? companyInitials(shownName) : '';
  // 0 and 360 degrees look the same, so the jump back at the end of each round is not seen.
  const rotate = turn.interpolate({ inputRange: [0, 1], outputRange: ['0deg', '360deg'] });
  // Leaves one ring width free on either side: a size of 74 gives a disc of 70.
  const disc = size - 2 * RING_WIDTH;
  return (
    <View {...decorative} style={[styles.badge, { width: size, height: size, borderRadius: size / 2 }]}>
      <Animated.View style={[StyleSheet.absoluteFill, { transform: [{ rotate }] }]}>
        <Svg width="100%" height="100%" viewBox="0 0 100 100">
          <LinearBlend
            id={gradient}
            colors={[GN_ACCENTS.lime, GN_ACCENTS.steel, TONES.amber.base]}
            to={{ x: 1, y: 1 }}
          />
          <Circle cx={50} cy={50} r={50} fill={`url(#${gradient})`} />
        </Svg>
      </Animated.View>
      <View style={[styles.disc, { width: disc, height: disc, borderRadius: disc / 2 }]}>
        <Animated.Text allowFontScaling={false} style={[styles.initials, { fontSize: Math.round(size * 0.31) }]}>
          {initials}
        </Animated.Text>
      </View>
    </View>
  );
}

/** From 0 to 1 again and again; back at 0 whenever it may not turn. */
function useTurn(active: boolean): Animated.Value {
  const reducedMotion = useReducedMotion();
  const [isInFront, setIsInFront] = useState(() => appState.current() === 'active');
  // What subscribe returns becomes the effect's cleanup, which runs at unmount.
  useEffect(() => appState.subscribe((state) => setIsInFront(state === 'active')), []);

  const turn = useAnimatedValue(0);
  // Three conditions folded into one value, so the effect below restarts only when the outcome
  // changes.
  const isTurning = active && isInFront && !reducedMotion;
  useEffect(() => {
    if (!isTurning) return;
    // Linear easing keeps the speed even across the seam between two rounds; a curve would make
    // the ring slow down at each.
    const turning = Animated.loop(
      Animated.timing(turn, { toValue: 1, duration: TURN_MS, easing: Easing.linear, ...onUiThread }),
    );
    turning.start();
    // Runs when one of the conditions drops or the badge unmounts. Without the reset, a halted
    // ring would stay at whatever angle it had reached.
    return () => {
      turning.stop();
      turn.setValue(0);
    };
  }, [isTurning, turn]);
  return turn;
}

const styles = StyleSheet.create({
  badge: {
    alignItems: 'center',
    justifyContent: 'center',
    overflow: 'hidden',
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: INK_SURFACES.surfaceHair,
  },
  disc: { alignItems: 'center', justifyContent: 'center', backgroundColor: INK_SURFACES.surface },
  initials: { fontFamily: FONTS.semibold, fontWeight: '600', color: INK_SURFACES.text },
});
