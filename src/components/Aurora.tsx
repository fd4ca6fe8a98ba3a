/*
 * Draws three independent pieces in the ink theme: a fading hairline, a bordered surface around
 * other content, and a round badge of initials. They share a style sheet but no state, and each
 * can be used without the others.
 */
import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import Svg, { Rect } from 'react-native-svg';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, RADII } from '@/theme/ink';
import { initialsFromName } from '@/utils/initials';
import { LinearBlend, useGradientId } from './gradient';
import { decorative } from './Icon';
import { FontScaleText } from './text';

/** A hairline that fades in and out along its length. */
export function AuroraRule() {
  // The Rect finds its blend through this id, so the definition and the fill must use the same
  // one.
  const gradient = useGradientId();
  // Colours and places pair up by position: clear at both ends, limeSoft at 35% and steelSoft at
  // 65% of the width. A colour added to one list needs its place in the other.
  return (
    <View {...decorative} pointerEvents="none" style={styles.rule}>
      <Svg width="100%" height={1}>
        <LinearBlend
          id={gradient}
          colors={[GN_ACCENTS.clear, GN_ACCENTS.limeSoft, GN_ACCENTS.steelSoft, GN_ACCENTS.clear]}
          places={[0, 0.35, 0.65, 1]}
        />
        <Rect width="100%" height={1} fill={`url(#${gradient})`} />
      </Svg>
    </View>
  );
}

interface AuroraSurfaceProps {
  children?: ReactNode;
  style?: StyleProp<ViewStyle>;
  radius?: number;
}

/**
 * The caller's style comes last, so a borderRadius in it wins over radius.
 */
export function AuroraSurface({ children, style, radius = RADII.card }: AuroraSurfaceProps) {
  return <View style={[styles.surface, { borderRadius: radius }, style]}>{children}</View>;
}

/** A person's initials; the name itself stands beside it. */
export function AuroraIdentity({ name, size = 44 }: { name: string; size?: number }) {
  // Everything follows from size: 44 gives a corner radius of 22 and letters of 15.84. Font
  // scaling is off because the circle does not grow with the phone's font.
  return (
    <View {...decorative} style={[styles.identity, { width: size, height: size, borderRadius: size / 2 }]}>
      <FontScaleText allowFontScaling={false} style={[styles.initials, { fontSize: size * 0.36 }]}>
        {initialsFromName(name)}
      </FontScaleText>
    </View>
  );
}

const styles = StyleSheet.create({
  rule: { width: '100%', height: 1 },
  surface: {
    backgroundColor: INK_SURFACES.surface,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
    borderCurve: 'continuous',
  },
  identity: {
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: INK_SURFACES.surfaceRaised,
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
  },
  initials: { fontFamily: FONTS.semibold, fontWeight: '600', color: INK_SURFACES.text },
});
