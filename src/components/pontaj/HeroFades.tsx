/*
 * Lays two gradients in the page's background colour over a map, so that its upper and lower edges
 * blend into the page. Both are the same Fade with other opacities, heights and sides.
 */
import { StyleSheet, View, type ViewStyle } from 'react-native';
import Svg, { Rect } from 'react-native-svg';
import { INK_SURFACES, withOpacity } from '@/theme/ink';
import { LinearBlend, useGradientId } from '../gradient';

/**
 * Opacities run from top to bottom, and places, when given, needs one entry for each of them. In
 * the lower fade, 104 high, 0.86 is reached at 0.62, about 64 down.
 */
function Fade({ opacities, places, style }: { opacities: number[]; places?: number[]; style: ViewStyle }) {
  const gradient = useGradientId();
  const colors = opacities.map((opacity) => withOpacity(INK_SURFACES.pageBg, opacity));
  return (
    <View style={[styles.fade, style]}>
      <Svg width="100%" height="100%">
        <LinearBlend id={gradient} colors={colors} places={places} to={{ x: 0, y: 1 }} />
        <Rect width="100%" height="100%" fill={`url(#${gradient})`} />
      </Svg>
    </View>
  );
}

/** Lets the map run out into the page, above and below. */
export function HeroFades() {
  return (
    <>
      <Fade opacities={[0.5, 0]} style={styles.top} />
      <Fade opacities={[0, 0.86, 1]} places={[0, 0.62, 1]} style={styles.bottom} />
    </>
  );
}

/**
 * Touches pass through the fades, so they do not block what lies under them.
 */
const styles = StyleSheet.create({
  fade: { position: 'absolute', left: 0, right: 0, pointerEvents: 'none' },
  top: { top: 0, height: 64 },
  bottom: { bottom: 0, height: 104 },
});
