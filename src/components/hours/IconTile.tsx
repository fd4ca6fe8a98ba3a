/*
 * Draws an icon in the middle of a rounded, tinted square. Corner and icon scale with the size: 42
 * gives a radius of 14 and an icon of 20.
 */
import { StyleSheet, View } from 'react-native';
import { TONES, type ToneName } from '@/theme/ink';
import { Icon, type IconName } from '../Icon';

/** The icon at the head of a row. */
export function IconTile({ name, tone = 'ink', size = 42 }: { name: IconName; tone?: ToneName; size?: number }) {
  return (
    <View
      style={[styles.tile, { width: size, height: size, borderRadius: size / 3, backgroundColor: TONES[tone].tint }]}
    >
      <Icon name={name} size={Math.round(size * 0.48)} color={TONES[tone].base} />
    </View>
  );
}

const styles = StyleSheet.create({
  tile: { alignItems: 'center', justifyContent: 'center' },
});
