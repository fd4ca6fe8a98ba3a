/*
 * Throws a handful of coins up from a point, with an optional label that rises from the same
 * point. Switching it on makes an effect draw up random paths and store them as state; a coin is
 * then mounted for each path and runs its own animation. The coins report back when they have
 * faded, and the last report calls onComplete. Switching it off empties the state. With reduced
 * motion no coin is made and onComplete is called straight away.
 */
import { useEffect, useRef, useState } from 'react';
import { Animated, Dimensions, Easing, StyleSheet, View } from 'react-native';
import { useLatest } from '@/hooks/useLatest';
import { useReducedMotion } from '@/hooks/useReducedMotion';
import { hapticService } from '@/services/feedback';
import { TONES } from '@/theme/ink';
import { formatCoins } from '@/utils/gamificationUtils';
import { between, move, useAnimatedValue } from '../../motion';
import { type } from '../../pageStyles';
import { FontScaleText } from '../../text';
import { disc, shapes } from './shapes';

interface CoinParticle {
  id: number;
  startX: number;
  startY: number;
  endX: number;
  endY: number;
  delay: number;
  scale: number;
  /** In degrees. */
  rotation: number;
}

const COIN_SIZE = 28;
const POP = { damping: 8, stiffness: 200 };
const SLOWING = Easing.out(Easing.cubic);
/**
 * Read once when the module loads, so the default does not follow a later change of the window's
 * width.
 */
const MIDDLE = Dimensions.get('window').width / 2;

/**
 * Spreads the coins evenly round a circle, up to a quarter radian off, and 60 to 140 away. The
 * angle only sets the horizontal end; vertically a coin ends 40 to 140 above its start. Starts are
 * staggered: with eight coins the last waits 210 to 260 ms.
 */
function scatter(count: number, x: number, y: number): CoinParticle[] {
  const { random } = Math;
  return Array.from({ length: count }, (_, id) => ({
    id,
    startX: x,
    startY: y,
    endX: x + Math.cos((2 * Math.PI * id) / count + (random() - 0.5) * 0.5) * (60 + random() * 80),
    endY: y - 40 - random() * 100,
    delay: id * 30 + random() * 50,
    scale: 0.6 + random() * 0.5,
    rotation: (random() - 0.5) * 360,
  }));
}

interface CoinBurstProps {
  /** Each change to true starts one burst. */
  active: boolean;
  count?: number;
  x?: number;
  y?: number;
  value?: number;
  onComplete?(): void;
}

export function CoinBurst({ active, count = 8, x = MIDDLE, y = 200, value, onComplete }: CoinBurstProps) {
  // Read through a ref so that the effect depends on the switch alone. A count that goes from 3 to
  // 9 during a burst neither adds coins nor starts again.
  const latest = useLatest({ count, x, y, onComplete, reducedMotion: useReducedMotion() });
  const [particles, setParticles] = useState<CoinParticle[]>([]);
  const landed = useRef(0);

  useEffect(() => {
    if (!active) return;
    const burst = latest.current;
    hapticService.success();
    // The success haptic has already been given, so it is felt without motion too. The void keeps
    // the effect from returning something React would take for a cleanup.
    if (burst.reducedMotion) return void burst.onComplete?.();
    landed.current = 0;
    setParticles(scatter(burst.count, burst.x, burst.y));
    // Without this the old coins would be drawn again in the first render of the next burst,
    // before the effect has made new ones.
    return () => setParticles([]);
  }, [active, latest]);

  if (!active || particles.length === 0) return null;
  const land = () => {
    landed.current += 1;
    if (landed.current === particles.length) onComplete?.();
  };
  // The value is made a boolean before the label is chosen, because a bare 0 outside a text
  // element is an error in React Native.
  return (
    <View style={styles.layer}>
      {particles.map((particle) => (
        <SingleCoin key={particle.id} onComplete={land} particle={particle} />
      ))}
      {!!value && <ValueLabel {...{ value, x, y }} />}
    </View>
  );
}

function SingleCoin({ particle, onComplete }: { particle: CoinParticle; onComplete(): void }) {
  const flight = useAnimatedValue(0);
  const turn = useAnimatedValue(0);
  const scale = useAnimatedValue(0);
  const opacity = useAnimatedValue(1);
  // The parent passes a new function at every render. As a dependency of the effect it would
  // restart the flight whenever a render came by.
  const latestOnComplete = useLatest(onComplete);
  useEffect(() => {
    const { delay } = particle;
    const flying = Animated.parallel([
      move(scale, particle.scale, { delay, ...POP }),
      move(flight, 1, { delay, duration: 800, easing: SLOWING }),
      move(turn, 1, { delay, duration: 800, easing: Easing.out(Easing.quad) }),
    ]);
    // The fade begins 500 ms into the flight and lasts 300, so it ends together with the 800 ms
    // flight.
    const fading = move(opacity, 0, { delay: delay + 500, duration: 300 });
    flying.start();
    // A stopped animation reports finished as false, so a coin that is unmounted in flight is not
    // counted as landed.
    fading.start(({ finished }) => finished && latestOnComplete.current());
    return () => {
      flying.stop();
      fading.stop();
    };
  }, [particle, flight, turn, scale, opacity, latestOnComplete]);

  // The coin's style shifts it by half its size, so these offsets place its centre. Moving comes
  // before scaling and turning, which therefore leave the path as it is.
  const transform = [
    { translateX: between(flight, particle.startX, particle.endX) },
    { translateY: between(flight, particle.startY, particle.endY) },
    { scale },
    { rotate: between(turn, '0deg', `${particle.rotation}deg`) },
  ];
  return (
    <Animated.View style={[disc(COIN_SIZE, TONES.amber.base), styles.coin, { opacity, transform }]} testID="coin">
      <FontScaleText allowFontScaling={false} style={styles.glyph}>
        ⚡
      </FontScaleText>
    </Animated.View>
  );
}

function ValueLabel({ value, x, y }: { value: number; x: number; y: number }) {
  const opacity = useAnimatedValue(0);
  const scale = useAnimatedValue(0.5);
  const translateY = useAnimatedValue(0);
  // The label waits 100 ms, appears over 200, holds for 200 and fades over 300, so it is gone at
  // 800 ms. Its rise of 60 ends at 700 ms, during the fade.
  useEffect(() => {
    const rising = Animated.parallel([
      Animated.sequence([
        move(opacity, 1, { delay: 100, duration: 200 }),
        move(opacity, 0, { delay: 200, duration: 300 }),
      ]),
      move(scale, 1, { delay: 100, ...POP }),
      move(translateY, -60, { delay: 100, duration: 600, easing: SLOWING }),
    ]);
    rising.start();
    return () => rising.stop();
  }, [opacity, scale, translateY]);
  return (
    <Animated.View
      style={[shapes.centre, styles.value, { left: x - 40, top: y, opacity, transform: [{ translateY }, { scale }] }]}
    >
      <FontScaleText style={[type.heading, { color: TONES.amber.base }]}>{`+${formatCoins(value)}`}</FontScaleText>
    </Animated.View>
  );
}

const styles = StyleSheet.create({
  layer: { ...StyleSheet.absoluteFill, pointerEvents: 'none' },
  coin: { position: 'absolute', left: -COIN_SIZE / 2, top: -COIN_SIZE / 2 },
  glyph: { fontSize: 14 },
  value: { position: 'absolute', width: 80 },
});
