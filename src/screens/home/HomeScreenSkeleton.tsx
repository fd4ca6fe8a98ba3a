/*
 * Draws the home screen as empty raised blocks: two header lines, four card shapes and a row of
 * four tiles. It takes no props and reads no data, only the top inset shared through HomeHeader,
 * so it can be shown before anything has loaded.
 */
import { StatusBar, StyleSheet, View } from 'react-native';
import { look } from '@/components/hours/look';
import { layout } from '@/components/pageStyles';
import { INK_SURFACES, RADII } from '@/theme/ink';
import { useHomeTopInset } from './HomeHeader';

/**
 * Each entry becomes a [card, height] pair in the order written here, top to bottom; the name
 * serves only as the React key.
 */
const CARD_HEIGHTS = Object.entries({ hero: 150, updates: 64, salary: 150, rhythm: 150 });
/**
 * Only the count and the uniqueness of these names matter: each is a key for one tile of equal
 * width.
 */
const TILES = ['sites', 'tasks', 'hours', 'disputes'];

export function HomeScreenSkeleton() {
  return (
    <View style={[layout.page, { paddingTop: useHomeTopInset() }]} testID="home-skeleton">
      <StatusBar barStyle="light-content" />
      <View style={look.column}>
        <View style={styles.header}>
          <View style={[styles.block, { width: 120, height: 12 }]} />
          <View style={[styles.block, { width: 200, height: 26 }]} />
        </View>
        {CARD_HEIGHTS.map(([card, height]) => (
          <View key={card} style={[styles.block, { height }]} />
        ))}
        <View style={layout.row}>
          {TILES.map((tile) => (
            <View key={tile} style={[styles.block, layout.grow, { height: 72 }]} />
          ))}
        </View>
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  header: { gap: 34, paddingTop: 28, paddingBottom: 16, paddingHorizontal: 4 },
  block: { borderRadius: RADII.card, backgroundColor: INK_SURFACES.surfaceRaised },
});
