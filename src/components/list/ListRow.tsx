/*
 * Lays out one row of a list: a tile or other art at the left, a title with an optional detail,
 * and a chevron when the row can be pressed. ListRow builds the content once and then wraps it, in
 * a pressable if there is a handler and in a plain accessible view if not. Tile chooses between
 * the coloured IconBadge, which also stands by itself, and a plain dark square.
 */
import type { ReactNode } from 'react';
import { type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native';
import { FONTS } from '@/theme/fonts';
import { HAIRLINE, INK, INK_SURFACES, MUTED, TONES, type ToneName, withOpacity } from '@/theme/ink';
import { decorative, Icon, type IconName } from '../Icon';
import { LiquidPressable } from '../LiquidPressable';
import { FontScaleText } from '../text';

const TILE = 34;

interface IconBadgeProps {
  ion: IconName;
  tone?: ToneName;
  size?: number;
  iconSize?: number;
  style?: StyleProp<ViewStyle>;
}

/**
 * The icon follows the size unless it is given: 40 * 0.56 = 22.4 gives 22, and the 34 of a row's
 * tile gives 19. An undefined tone falls back to blue here, which is why ListRow and Tile can pass
 * theirs on without a default.
 */
export function IconBadge({
  ion,
  tone = 'blue',
  size = 40,
  iconSize = Math.round(size * 0.56),
  style,
}: IconBadgeProps) {
  const { tint, onTint } = TONES[tone];
  const square = { width: size, height: size, borderRadius: Math.round(size * 0.3), backgroundColor: tint };
  return (
    <View {...decorative} style={[styles.badge, square, style]}>
      <Icon name={ion} size={iconSize} color={onTint} />
    </View>
  );
}

interface ListRowProps {
  /**
   * Required also when art takes the place of the tile, though it is not drawn then.
   */
  ion: IconName;
  /** Of the tile; a dark row has a plain one. */
  tone?: ToneName;
  title: string;
  detail?: string;
  detailPlacement?: 'inline' | 'below';
  onPress?: () => void;
  isLast?: boolean;
  accessibilityLabel?: string;
  /** In place of the tile. */
  art?: ReactNode;
  dark?: boolean;
}

/**
 * The spoken label is built from title and detail, such as "Ore, 8", and is the title alone when
 * the detail is missing or empty. A label from the caller replaces both, so it has to carry the
 * detail itself.
 */
export function ListRow({
  ion,
  tone,
  title,
  detail,
  detailPlacement = 'inline',
  onPress,
  isLast = false,
  accessibilityLabel = detail ? `${title}, ${detail}` : title,
  art,
  dark = false,
}: ListRowProps) {
  // Inline, the title takes the free width and the detail keeps to one line at the right without
  // shrinking. Below, the two are stacked and the detail may wrap over as many lines as it needs.
  const isBelow = detailPlacement === 'below';
  const row = (
    <View style={[styles.row, !isLast && styles.divided]}>
      {art ? <View {...decorative}>{art}</View> : <Tile ion={ion} tone={tone} dark={dark} />}
      <View style={isBelow ? styles.column : styles.line}>
        <FontScaleText style={[styles.title, !isBelow && styles.fill]}>{title}</FontScaleText>
        {!!detail && (
          <FontScaleText numberOfLines={isBelow ? undefined : 1} style={isBelow ? styles.below : styles.inline}>
            {detail}
          </FontScaleText>
        )}
      </View>
      {!!onPress && <Icon name="chevron-forward" size={17} color={dark ? INK_SURFACES.textFaint : MUTED} />}
    </View>
  );
  // Without a handler the row is still one element to a screen reader, which reads the label
  // instead of the separate texts.
  if (!onPress) {
    return (
      <View accessible accessibilityLabel={accessibilityLabel}>
        {row}
      </View>
    );
  }
  return (
    <LiquidPressable intensity={0.6} onPress={onPress} accessibilityLabel={accessibilityLabel}>
      {row}
    </LiquidPressable>
  );
}

function Tile({ ion, tone, dark }: Pick<ListRowProps, 'ion' | 'tone' | 'dark'>) {
  if (!dark) return <IconBadge ion={ion} tone={tone} size={TILE} />;
  return (
    <View {...decorative} style={styles.darkTile}>
      <Icon name={ion} size={18} color={INK_SURFACES.text} />
    </View>
  );
}

export default ListRow;

const styles = StyleSheet.create({
  badge: {
    alignItems: 'center',
    justifyContent: 'center',
    borderWidth: 1,
    borderColor: INK_SURFACES.surfaceHair,
  },
  row: { flexDirection: 'row', alignItems: 'center', gap: 12, minHeight: 58, paddingVertical: 8 },
  divided: { borderBottomWidth: 1, borderBottomColor: HAIRLINE },
  darkTile: {
    width: TILE,
    height: TILE,
    borderRadius: 11,
    alignItems: 'center',
    justifyContent: 'center',
    backgroundColor: withOpacity(INK_SURFACES.text, 0.06),
  },
  column: { flex: 1, gap: 2 },
  line: { flex: 1, flexDirection: 'row', alignItems: 'center', gap: 12 },
  fill: { flex: 1 },
  title: { fontFamily: FONTS.semibold, fontWeight: '600', fontSize: 16.5, lineHeight: 22, color: INK },
  below: { fontFamily: FONTS.regular, fontSize: 15, lineHeight: 21, color: MUTED },
  inline: { flexShrink: 0, fontFamily: FONTS.bold, fontWeight: '700', fontSize: 16, color: MUTED },
});
