/*
 * Fills its route with an empty view in the page's background colour, and nothing else.
 */
import { StyleSheet, View } from 'react-native';
import { INK_SURFACES } from '@/theme/ink';

export default function DsCatalogScreen() {
  return <View style={styles.screen} />;
}

const styles = StyleSheet.create({ screen: { flex: 1, backgroundColor: INK_SURFACES.pageBg } });
