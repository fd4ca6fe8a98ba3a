/*
 * Lays out four tiles, each leading to another screen, with a count on those that have something
 * to count. It does not navigate by itself: a press hands the tile's route to onNavigate.
 */
import { memo } from 'react';
import { StyleSheet, useWindowDimensions, View } from 'react-native';
import { AuroraRule } from '@/components/Aurora';
import { look } from '@/components/hours/look';
import { LiquidPressable } from '@/components/LiquidPressable';
import { IconBadge } from '@/components/list/ListRow';
import { LARGE_FONT_SCALE, type } from '@/components/pageStyles';
import { FontScaleText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { GN_ACCENTS, RADII, TONES } from '@/theme/ink';

/**
 * A count of zero shows no badge and is left out of the spoken label too; a count of 60 is read as
 * the title, a comma and 60.
 */
interface HomeQuickAccessProps {
  projectsCount: number;
  tasksCount: number;
  onNavigate(route: string): void;
}

export const HomeQuickAccess = memo(({ projectsCount, tasksCount, onNavigate }: HomeQuickAccessProps) => {
  const { copy } = useMobileCopy();
  // At 40% two tiles fit in a row and a third would need 120%, so it wraps; flexGrow then
  // stretches the pair over the rest. Above the large font limit each tile takes a full row, while
  // a scale exactly at the limit still gives two.
  const flexBasis = useWindowDimensions().fontScale > LARGE_FONT_SCALE ? '100%' : '40%';
  // The route is also the React key, so no two tiles may share one. The last two have a fixed
  // count of 0 and so never carry a badge.
  const tiles = [
    { title: copy('Locații'), icon: 'location-outline', count: projectsCount, route: '/(tabs)/projects' },
    { title: copy('Lucrări'), icon: 'checkbox-outline', count: tasksCount, route: '/teren' },
    { title: copy('Ore'), icon: 'time-outline', count: 0, route: '/ore' },
    { title: copy('Contestații'), icon: 'chatbox-ellipses-outline', count: 0, route: '/contestatii' },
  ] as const;
  return (
    <View style={styles.tiles}>
      <AuroraRule />
      {tiles.map(({ title, icon, count, route }) => (
        <LiquidPressable
          key={route}
          accessibilityHint={copy('Apasă dublu pentru {{title}}', { title: title.toLowerCase() })}
          accessibilityLabel={count > 0 ? `${title}, ${count}` : title}
          intensity={0.5}
          onPress={() => onNavigate(route)}
          style={[look.card, styles.tile, { flexBasis }]}
        >
          <IconBadge ion={icon} tone="ink" />
          <FontScaleText style={type.strong}>{title}</FontScaleText>
          {count > 0 && (
            <View style={styles.badge}>
              <FontScaleText maxFontSizeMultiplier={1.4} style={[look.label, type.centred, { color: GN_ACCENTS.ink }]}>
                {count}
              </FontScaleText>
            </View>
          )}
        </LiquidPressable>
      ))}
    </View>
  );
});

/**
 * The badge lies outside the flow, so its coming and going does not move the icon or title. It
 * starts at a width of 24 and grows with the digits.
 */
const styles = StyleSheet.create({
  tiles: { flexDirection: 'row', flexWrap: 'wrap', gap: 12 },
  tile: { flexGrow: 1, padding: 14, gap: 10, borderRadius: 22 },
  badge: {
    position: 'absolute',
    top: 14,
    right: 14,
    minWidth: 24,
    paddingHorizontal: 7,
    paddingVertical: 2,
    borderRadius: RADII.pill,
    backgroundColor: TONES.amber.base,
  },
});
