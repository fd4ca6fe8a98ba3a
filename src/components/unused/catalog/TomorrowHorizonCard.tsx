/*
 * Draws a shift on a horizon: a sun at the start, a dotted arc to the end, hour ticks below and
 * the times in words. The start and end strings go through deriveTomorrowHorizonGeometry, whose
 * places from 0 to 1 are multiplied by the drawing's width. The picture is a stack of layers with
 * one coordinate system, of which sun and arc are animated. It is marked as decoration, and a
 * screen reader gets one sentence for the whole card.
 */
import { type ReactNode, useEffect } from 'react';
import { Animated, Easing, StyleSheet, View } from 'react-native';
import Svg, { Circle, Defs, LinearGradient, Path, RadialGradient, Rect, Stop } from 'react-native-svg';
import { useMobileCopy } from '@/i18n';
import { FONTS } from '@/theme/fonts';
import { INK_SURFACES, RADII, TONES, withOpacity } from '@/theme/ink';
import { useGradientId } from '../../gradient';
import { decorative } from '../../Icon';
import { move, useAnimatedValue } from '../../motion';
import { CopyText, FontScaleText } from '../../text';
import { deriveTomorrowHorizonGeometry } from './tomorrowHorizon';

/**
 * Units of the drawing, not of the screen. The card takes its aspect ratio from the same two
 * numbers, so the picture fills it without distortion or empty edges.
 */
const WIDTH = 360;
const HEIGHT = 196;
/**
 * The height at which sky meets ground. The text block begins at the same share of the card, 118 /
 * 196 or about 60%.
 */
const HORIZON = 118;
/** A shorter way leaves no room for both sun and dusk. */
const SHORTEST_JOURNEY = 28;
const sun = TONES.amber.base;

/**
 * Runs from the left end clockwise over the top to the right end and closes along the horizon: x
 * 100 with radius 14 goes from 86 to 114.
 */
const halfDisc = (x: number, radius: number) =>
  `M${x - radius} ${HORIZON}A${radius} ${radius} 0 0 1 ${x + radius} ${HORIZON}Z`;

interface TomorrowHorizonCardProps {
  siteName?: string;
  /** "7:30" */
  startTime?: string;
  endTime?: string;
  reducedMotion?: boolean;
}

/** Tomorrow's shift as a sunrise over the hours of the day. */
export function TomorrowHorizonCard({ siteName, startTime, endTime, reducedMotion = false }: TomorrowHorizonCardProps) {
  const { copy } = useMobileCopy();
  // With reduced motion the values begin at their end, so the first frame is already the finished
  // picture.
  const rise = useAnimatedValue(reducedMotion ? 1 : 0);
  const journey = useAnimatedValue(reducedMotion ? 1 : 0);
  useEffect(() => {
    // Covers a switch to reduced motion while the card is on screen, when the values may be
    // anywhere between 0 and 1.
    if (reducedMotion) {
      rise.setValue(1);
      journey.setValue(1);
      return;
    }
    // By the numbers given, the sun takes from 200 to 800 ms and the arc from 620 to 1320 ms, so
    // the arc starts before the sun has quite risen.
    const dawn = Animated.parallel([
      move(rise, 1, { delay: 200, duration: 600, easing: Easing.out(Easing.cubic) }),
      move(journey, 1, { delay: 620, duration: 700, easing: Easing.inOut(Easing.quad) }),
    ]);
    dawn.start();
    // Stops the pair on unmount and before the effect runs again, so no old animation works
    // against new values.
    return () => dawn.stop();
  }, [reducedMotion, rise, journey]);

  const geometry = deriveTomorrowHorizonGeometry(startTime, endTime);
  // A start that cannot be read leaves nothing to draw. The check must stay below the hooks above
  // it.
  if (!geometry) return null;
  const from = geometry.startMarker.x01 * WIDTH;
  // Stays null when the end is not known. For 07:00 to 15:30 the start lies at 3/14 of 360, about
  // 77, and the end at 23/28, about 296.
  const to = geometry.block && (geometry.block.x01 + geometry.block.w01) * WIDTH;
  // Half an hour from 23:45 to 00:15 spans 30 units and still gets an arc; 12:00 to 12:15 spans 15
  // and does not.
  const hasJourney = to !== null && to - from > SHORTEST_JOURNEY;

  // An empty site name falls back to the general words too, not only a missing one.
  const site = siteName || copy('locul tău de muncă');
  // The geometry exists only for a readable start, so the fallback is there for the type alone.
  const start = startTime ?? '';
  // The spoken sentence keeps the end even when the way is too short to draw, whereas the visible
  // line then names only the start.
  const spoken = endTime
    ? copy('Mâine lucrezi la {{site}}, de la {{start}} până la {{end}}.', { site, start, end: endTime })
    : copy('Mâine lucrezi la {{site}}, de la {{start}}.', { site, start });
  // The sun begins 24 lower and rises into place. This shift is in layout points, not in units of
  // the drawing.
  const dawnDepth = rise.interpolate({ inputRange: [0, 1], outputRange: [24, 0] });
  return (
    <View accessible accessibilityLabel={spoken} style={styles.card}>
      <View {...decorative} style={StyleSheet.absoluteFill}>
        <Sky x={from} />
        {hasJourney && (
          <Animated.View style={[StyleSheet.absoluteFill, { opacity: journey }]}>
            <Journey from={from} to={to} />
          </Animated.View>
        )}
        <Animated.View style={[StyleSheet.absoluteFill, { opacity: rise, transform: [{ translateY: dawnDepth }] }]}>
          <Scene>
            <Path d={halfDisc(from, 14)} fill={sun} />
          </Scene>
        </Animated.View>
        <Scene>
          <Path d={`M0 ${HORIZON}H${WIDTH}`} stroke={withOpacity(INK_SURFACES.text, 0.14)} strokeWidth={1.5} />
          {geometry.ticks.map(({ x01 }) => (
            <Path
              key={x01}
              d={`M${x01 * WIDTH} ${HORIZON}v5`}
              stroke={withOpacity(INK_SURFACES.text, 0.22)}
              strokeWidth={1.5}
            />
          ))}
        </Scene>
        {geometry.ticks.map(({ x01, label }) => (
          <FontScaleText key={x01} allowFontScaling={false} style={[styles.tick, { left: `${x01 * 100}%` }]}>
            {label}
          </FontScaleText>
        ))}
      </View>
      <View style={styles.texts}>
        <CopyText maxFontSizeMultiplier={1.3} style={styles.caption}>
          MÂINE LUCREZI
        </CopyText>
        <FontScaleText maxFontSizeMultiplier={1.3} numberOfLines={1} style={styles.time}>
          {endTime && hasJourney ? `${start}–${endTime}` : copy('de la {{time}}', { time: start })}
          <FontScaleText style={styles.site}>{`  · ${site}`}</FontScaleText>
        </FontScaleText>
      </View>
    </View>
  );
}

/**
 * Every layer gets its own Svg with the same viewBox. That way an animated view can wrap one layer
 * while its coordinates still match the others.
 */
function Scene({ children }: { children: ReactNode }) {
  return (
    <View style={StyleSheet.absoluteFill}>
      <Svg width="100%" height="100%" viewBox={`0 0 ${WIDTH} ${HEIGHT}`}>
        {children}
      </Svg>
    </View>
  );
}

function Sky({ x }: { x: number }) {
  // The fills refer to gradients by id, so each of the three needs one of its own.
  const [sky, glow, ground] = [useGradientId(), useGradientId(), useGradientId()];
  return (
    <Scene>
      <Defs>
        <LinearGradient id={sky} x1={0} y1={0} x2={0} y2={1}>
          <Stop offset={0} stopColor={INK_SURFACES.text} />
          <Stop offset={0.55} stopColor={INK_SURFACES.surface} />
          <Stop offset={1} stopColor={sun} />
        </LinearGradient>
        <RadialGradient id={glow}>
          <Stop offset={0} stopColor={sun} stopOpacity={0.5} />
          <Stop offset={1} stopColor={sun} stopOpacity={0} />
        </RadialGradient>
        <LinearGradient id={ground} x1={0} y1={0} x2={0} y2={1}>
          <Stop offset={0} stopColor={sun} />
          <Stop offset={1} stopColor={INK_SURFACES.text} />
        </LinearGradient>
      </Defs>
      <Rect width={WIDTH} height={HORIZON} fill={`url(#${sky})`} />
      <Circle cx={x} cy={HORIZON} r={52} fill={`url(#${glow})`} />
      <Rect y={HORIZON} width={WIDTH} height={HEIGHT - HORIZON} fill={`url(#${ground})`} />
    </Scene>
  );
}

function Journey({ from, to }: { from: number; to: number }) {
  const area = useGradientId();
  // The curve passes halfway between its ends and the control point: with ends at 116 and the
  // control at 30 its top lies at 73. The tiny dashes with round caps in the stroke below turn it
  // into a row of dots.
  const arc = `M${from} 116Q${(from + to) / 2} 30 ${to} 116`;
  return (
    <Scene>
      <Defs>
        <LinearGradient id={area} x1={0} y1={0} x2={0} y2={1}>
          <Stop offset={0} stopColor={sun} stopOpacity={0.22} />
          <Stop offset={1} stopColor={sun} stopOpacity={0.04} />
        </LinearGradient>
      </Defs>
      <Path d={`${arc}Z`} fill={`url(#${area})`} />
      <Path
        d={arc}
        fill="none"
        stroke={sun}
        strokeWidth={2.5}
        strokeLinecap="round"
        strokeDasharray={[0.1, 9]}
        opacity={0.9}
      />
      <Path d={halfDisc(to, 10)} fill={sun} stroke={sun} strokeWidth={2} opacity={0.9} />
    </Scene>
  );
}

export default TomorrowHorizonCard;

// The ground is light, so what stands on it is dark.
const onGround = INK_SURFACES.pageBg;

/**
 * A tick label is 24 wide and pulled back by 12, which centres it on its percentage. The card
 * takes no touches, so they reach whatever holds it.
 */
const styles = StyleSheet.create({
  card: {
    width: '100%',
    aspectRatio: WIDTH / HEIGHT,
    borderRadius: RADII.card,
    overflow: 'hidden',
    pointerEvents: 'none',
  },
  tick: {
    position: 'absolute',
    top: `${(125 / HEIGHT) * 100}%`,
    width: 24,
    marginLeft: -12,
    fontFamily: FONTS.semibold,
    fontWeight: '600',
    fontSize: 9,
    color: onGround,
    textAlign: 'center',
  },
  texts: {
    position: 'absolute',
    top: `${(HORIZON / HEIGHT) * 100}%`,
    right: 0,
    bottom: 0,
    left: 0,
    justifyContent: 'flex-end',
    paddingHorizontal: 18,
    paddingBottom: 12,
  },
  caption: { fontFamily: FONTS.bold, fontWeight: '700', fontSize: 10, letterSpacing: 0.8, color: onGround },
  time: { fontFamily: FONTS.extrabold, fontWeight: '800', fontSize: 21, color: onGround },
  site: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 13 },
});
