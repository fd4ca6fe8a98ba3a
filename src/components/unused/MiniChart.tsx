/*
 * Turns a list of numbers into a small line chart with a fading fill. One path serves twice:
 * closed along the bottom for the fill, and open for the stroke.
 */
import { StyleSheet, View } from 'react-native';
import Svg, { Defs, LinearGradient, Path, Stop } from 'react-native-svg';
import { useGradientId } from '../gradient';
import { decorative } from '../Icon';

/** The line through the values in a drawing of 100 by 100: the largest value stands 20 below its top. */
export function chartLine(values: readonly number[]): string {
  // The 1 keeps the divisor above zero for values that are all zero. It also means that values
  // below 1 do not fill the height: a largest value of 0.5 is drawn at 60, not at 20.
  const largest = Math.max(...values, 1);
  // SVG counts downwards, hence the subtraction: 0, 5, 10 become "M0 100L50 60L100 20". A single
  // value would divide 0 by 0, so at least two are needed.
  const points = values.map((value, place) => {
    const x = (place / (values.length - 1)) * 100;
    return `${x} ${100 - (value / largest) * 80}`;
  });
  return `M${points.join('L')}`;
}

/** A faint line along the bottom of whatever it is laid into. */
export function MiniChart({ data, color, height = 40 }: { data: readonly number[]; color: string; height?: number }) {
  const gradient = useGradientId();
  // This guards chartLine against too few values, and stands after the hook so that the hook runs
  // on every render.
  if (data.length < 2) return null;
  const line = chartLine(data);
  return (
    <View {...decorative} style={[styles.chart, { height }]}>
      <Svg width="100%" height="100%" viewBox="0 0 100 100" preserveAspectRatio="none">
        <Defs>
          <LinearGradient id={gradient} x1={0} y1={0} x2={0} y2={1}>
            <Stop offset={0} stopColor={color} stopOpacity={0.4} />
            <Stop offset={1} stopColor={color} stopOpacity={0} />
          </LinearGradient>
        </Defs>
        <Path d={`${line}L100 100L0 100Z`} fill={`url(#${gradient})`} />
        <Path d={line} fill="none" stroke={color} strokeWidth={3} />
      </Svg>
    </View>
  );
}

export default MiniChart;

const styles = StyleSheet.create({
  chart: { position: 'absolute', right: 0, bottom: 0, left: 0, opacity: 0.3, pointerEvents: 'none' },
});
