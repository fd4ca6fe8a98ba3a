/*
 * Draws a round avatar: a photo when there is an address for one, otherwise initials on a disc.
 * InitialsAvatar tries three looks in a fixed order: the photo, the ringed disc, then a gradient
 * whose colours paletteIndex derives from the name. Both looks without a photo end in Initials,
 * with a font size worked out from the avatar's size, so the letters keep their proportion.
 */
import { Image, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import Svg from 'react-native-svg';
import { FONTS } from '@/theme/fonts';
import { GN_ACCENTS, INK_SURFACES, TONES, withOpacity } from '@/theme/ink';
import { shadow } from '@/theme/shadow';
import { initialsFromName } from '@/utils/initials';
import { Arc, fromTheTop } from '../Arc';
import { decorative } from '../Icon';
import { SafeLinearGradient } from '../SafeLinearGradient';
import { FontScaleText } from '../text';

export { initialsFromName };

/**
 * paletteIndex reduces by the length of this list, so adding a pair also changes the colours of
 * names that already have one.
 */
const palette = [
  [INK_SURFACES.surfaceRaised, INK_SURFACES.surface],
  [TONES.blue.tint, INK_SURFACES.surface],
] as const;

/** The same name always takes the same colours. */
export function paletteIndex(name: string | null | undefined): number {
  const text = name ?? '';
  let sum = 0;
  for (let position = 0; position < text.length; position += 1) {
    // The position counts as a weight, so the same letters in another order can differ: "Ab" gives
    // 65 + 98 * 2 = 261 and index 1, "bA" gives 98 + 65 * 2 = 228 and index 0. A missing name sums
    // to 0 and takes the first pair.
    sum = (sum + text.charCodeAt(position) * (position + 1)) % 997;
  }
  return sum % palette.length;
}

interface InitialsAvatarProps {
  name?: string | null;
  avatarUrl?: string | null;
  size?: number;
  style?: StyleProp<ViewStyle>;
  /** A full ring, unless there is progress to show. */
  ring?: boolean;
  /** From 0 to 1. */
  ringProgress?: number;
}

export function InitialsAvatar({ name, avatarUrl, size = 44, style, ring = false, ringProgress }: InitialsAvatarProps) {
  const circle = { width: size, height: size, borderRadius: size / 2 };
  // Compared with undefined because a progress of 0 must still show its empty ring. A photo wins
  // over both ring props.
  const hasRing = ring || ringProgress !== undefined;
  return (
    <View {...decorative} style={[circle, styles.shadow, style]}>
      {avatarUrl ? (
        <Image source={{ uri: avatarUrl }} style={circle} />
      ) : hasRing ? (
        <RingedInitials name={name} size={size} progress={ringProgress} />
      ) : (
        <View style={[circle, styles.clip]}>
          <SafeLinearGradient colors={palette[paletteIndex(name)]!} start={{ x: 0.2, y: 0 }} end={{ x: 0.8, y: 1 }} />
          <View style={[styles.gloss, { height: '48%', backgroundColor: withOpacity(INK_SURFACES.text, 0.25) }]} />
          <Initials name={name} fontSize={Math.round(size * 0.4)} />
        </View>
      )}
    </View>
  );
}

function RingedInitials({ name, size, progress }: { name?: string | null; size: number; progress?: number }) {
  // At size 44 the stroke is 2.5, since 44 * 0.045 is just 1.98; the share of the size takes over
  // from about 56. Half a stroke lies outside the radius, so the ring's outer edge meets the box:
  // 20.75 + 1.25 = 22.
  const strokeWidth = Math.max(2.5, size * 0.045);
  const ring = { centre: size / 2, radius: (size - strokeWidth) / 2, strokeWidth };
  const part = progress === undefined ? 1 : Math.min(1, Math.max(0, progress));
  const inset = strokeWidth + size * 0.06;
  return (
    <>
      <View
        style={[
          styles.clip,
          styles.disc,
          { top: inset, right: inset, bottom: inset, left: inset, borderRadius: size / 2 - inset },
        ]}
      >
        <View style={[styles.gloss, { height: '50%', backgroundColor: withOpacity(INK_SURFACES.text, 0.06) }]} />
        <Initials name={name} fontSize={Math.round(size * 0.36)} />
      </View>
      <Svg width={size} height={size} style={fromTheTop}>
        {progress !== undefined && <Arc {...ring} part={1} stroke={withOpacity(INK_SURFACES.text, 0.12)} />}
        <Arc {...ring} part={part} stroke={GN_ACCENTS.steelSoft} />
      </Svg>
    </>
  );
}

function Initials({ name, fontSize }: { name?: string | null; fontSize: number }) {
  return (
    <View style={styles.centre}>
      <FontScaleText allowFontScaling={false} numberOfLines={1} style={[styles.initials, { fontSize }]}>
        {initialsFromName(name)}
      </FontScaleText>
    </View>
  );
}

export default InitialsAvatar;

/**
 * The shadow and the clipping sit on different views, because on iOS a view that hides its
 * overflow cuts off its own shadow.
 */
const styles = StyleSheet.create({
  shadow: shadow(GN_ACCENTS.ink, 3, 0.18, 6, 4),
  clip: { overflow: 'hidden' },
  disc: { position: 'absolute', backgroundColor: INK_SURFACES.surfaceRaised },
  gloss: { position: 'absolute', top: 0, left: 0, right: 0 },
  centre: { ...StyleSheet.absoluteFill, alignItems: 'center', justifyContent: 'center' },
  initials: { fontFamily: FONTS.regular, letterSpacing: 0.5, color: INK_SURFACES.text },
});
