import { StyleSheet, View } from 'react-native';
import { INK_SURFACES, withOpacity } from '@/theme/ink';
import { decorative } from '../Icon';

/** A hint of streets where no map is drawn. The places are per cent from the top and from the left. */
export function StreetPattern({ rows, columns }: { rows: readonly number[]; columns: readonly number[] }) {
  return (
    <View {...decorative} style={styles.ground}>
      {rows.map((top) => (
        <View key={`row${top}`} style={[styles.street, styles.row, { top: `${top}%` }]} />
      ))}
      {columns.map((left) => (
        <View key={`column${left}`} style={[styles.street, styles.column, { left: `${left}%` }]} />
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  ground: { ...StyleSheet.absoluteFill, backgroundColor: INK_SURFACES.pageBg, overflow: 'hidden' },
  street: {
    position: 'absolute',
    backgroundColor: withOpacity(INK_SURFACES.text, 0.045),
    transform: [{ rotate: '-18deg' }],
  },
  row: { left: '-20%', width: '140%', height: 7 },
  column: { top: '-30%', height: '160%', width: 7 },
});
