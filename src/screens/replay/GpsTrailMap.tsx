/*
 * Draws the positions of a day as a line on a faint grid, with a green marker at the first and a
 * red one at the last. projectTrail turns the samples into drawing coordinates for the current
 * window width, and everything inside the Svg uses that same width, height and margin. With fewer
 * than two usable positions a notice takes the place of the drawing.
 */
import { useMemo } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import Svg, { Circle, G, Line, Polyline } from 'react-native-svg';
import { Icon } from '@/components/Icon';
import { layout, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import type { LocationSample } from '@/database/asyncStorageDb';
import { useMobileCopy } from '@/i18n';
import { COLORS } from '@/theme/colors';
import { GN_ACCENTS, INK_SURFACES, TONES } from '@/theme/ink';
import { Appearing } from './Appearing';
import { look } from './look';
import { projectTrail, TRAIL } from './replayRules';

/** The margins of the page and of the card. */
const BESIDE_THE_DRAWING = 88;
/**
 * Parts of the plot inside the margins, not of the whole drawing. Each gives one horizontal and
 * one vertical line and is the key of the pair.
 */
const GRID = [0.25, 0.5, 0.75];

/**
 * A pale disc of radius 10 lies under the solid one of radius 6, whose light rim sets it off from
 * the line.
 */
function Marker({ x, y, color }: { x: number; y: number; color: string }) {
  return (
    <>
      <Circle cx={x} cy={y} fill={color} opacity={0.2} r={10} />
      <Circle cx={x} cy={y} fill={color} r={6} stroke={INK_SURFACES.text} strokeWidth={2} />
    </>
  );
}

/**
 * The hooks run before the early return, because React needs them in the same order at each
 * render. The result is kept until the samples array or the width changes, so turning the phone
 * projects the trail again.
 */
export function GpsTrailMap({ samples }: { samples: readonly LocationSample[] }) {
  const { copy } = useMobileCopy();
  const width = useWindowDimensions().width - BESIDE_THE_DRAWING;
  const trail = useMemo(() => projectTrail(samples, width), [samples, width]);
  // Counts positions and not samples: a day of 200 samples with one position still gets the
  // notice. The check also guarantees that the first and last points taken for the markers below
  // exist.
  if (trail.length < 2) {
    return (
      <View style={[layout.centre, styles.column]}>
        <Icon color={INK_SURFACES.textFaint} name="location-outline" size={32} />
        <FontScaleText style={[type.strong, type.centred]}>{copy('Date GPS insuficiente pentru traseu')}</FontScaleText>
        <FontScaleText style={[type.small, type.centred]}>
          {copy('Minim 2 puncte GPS cu coordonate valide necesare')}
        </FontScaleText>
      </View>
    );
  }
  const { height, margin } = TRAIL;
  // Maps a part of the plot to a coordinate, with the same margins as projectTrail. For the height
  // of 220 and the margin of 20, the part 0.25 gives 20 + 180 * 0.25 = 65.
  const across = (size: number, part: number) => margin + (size - 2 * margin) * part;
  const points = trail.map(({ x, y }) => `${x},${y}`).join(' ');
  const legend = [
    [copy('Start'), { ...look.dot, backgroundColor: TONES.green.base }],
    [copy('Stop'), { ...look.dot, backgroundColor: TONES.red.base }],
    [copy('Traseu parcurs'), styles.line],
  ] as const;
  // What comes later in the Svg is painted above what came before: grid, line, then markers. Where
  // a trail ends exactly at its start, the red marker therefore covers the green one.
  return (
    <Appearing delay={100} style={styles.column}>
      <View style={look.beside}>
        <Icon color={INK_SURFACES.textMuted} name="location-outline" size={16} />
        <FontScaleText style={[type.kicker, layout.grow]}>{copy('TRASEU GPS')}</FontScaleText>
        <FontScaleText style={type.small}>{`${trail.length} ${copy('puncte')}`}</FontScaleText>
      </View>
      <Svg height={height} width={width}>
        {GRID.map((part) => (
          <G key={part} opacity={0.04} stroke={GN_ACCENTS.ink} strokeWidth={1}>
            <Line x1={margin} x2={width - margin} y1={across(height, part)} y2={across(height, part)} />
            <Line x1={across(width, part)} x2={across(width, part)} y1={margin} y2={height - margin} />
          </G>
        ))}
        <G fill="none" stroke={COLORS.orange} strokeLinecap="round" strokeLinejoin="round">
          <Polyline opacity={0.8} points={points} strokeWidth={3} />
          <Polyline opacity={0.15} points={points} strokeWidth={6} />
        </G>
        <Marker {...trail[0]!} color={TONES.green.base} />
        <Marker {...trail.at(-1)!} color={TONES.red.base} />
      </Svg>
      <View style={look.wrapping}>
        {legend.map(([name, sign]) => (
          <View key={name} style={look.beside}>
            <View style={sign} />
            <FontScaleText style={type.small}>{name}</FontScaleText>
          </View>
        ))}
      </View>
    </Appearing>
  );
}

/**
 * The line of the legend repeats the colour and the thickness of 3 of the drawn trail, so the two
 * have to be changed together.
 */
const styles = StyleSheet.create({
  column: { gap: 8 },
  line: { width: 16, height: 3, borderRadius: 2, backgroundColor: COLORS.orange },
});
